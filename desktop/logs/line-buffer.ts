/*
 * Turns chunks that may break anywhere, even within a UTF-8 character, into one call for each
 * line. `write` holds back the text after the last newline until a later chunk completes it, and
 * `flush` gives out what is left at the end.
 */
import { StringDecoder } from 'node:string_decoder'
import { MAX_LOG_INPUT_LENGTH, OMITTED_LOG_TEXT } from '#shared/core/redaction/log-redaction.ts'

/** Splits a stream of text or bytes into lines. An endless line is dropped, not buffered. */
export class LineBuffer {
  #line: (text: string) => void
  #decoder = new StringDecoder('utf8')
  #unfinished = ''
  #isDiscarding = false

  constructor(line: (text: string) => void) {
    this.#line = line
  }

  write(chunk: string | Uint8Array) {
    let text = typeof chunk === 'string' ? chunk : this.#decoder.write(chunk)
    if (this.#isDiscarding) {
      const end = text.indexOf('\n')
      if (end === -1) return
      this.#isDiscarding = false
      text = text.slice(end + 1)
    }
    const lines = (this.#unfinished + text).split('\n')
    this.#unfinished = lines.pop()!
    for (const line of lines) this.#line(bounded(line.replace(/\r$/, '')))
    if (this.#unfinished.length <= MAX_LOG_INPUT_LENGTH) return
    // The marker goes out now and the rest of the line is skipped up to its newline, so one
    // endless line gives one marker, however many chunks it spans.
    this.#unfinished = ''
    this.#isDiscarding = true
    this.#line(OMITTED_LOG_TEXT)
  }

  flush() {
    const text = this.#unfinished + this.#decoder.end()
    if (text && !this.#isDiscarding) this.#line(bounded(text))
    this.#unfinished = ''
    this.#isDiscarding = false
  }
}

function bounded(line: string) {
  return line.length > MAX_LOG_INPUT_LENGTH ? OMITTED_LOG_TEXT : line
}
