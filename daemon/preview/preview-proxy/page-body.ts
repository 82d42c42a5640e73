import type { IncomingMessage } from 'node:http'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import { MAX_PREVIEW_DIAGNOSTIC_LENGTH } from '#shared/preview/preview-diagnostics.ts'

/** The largest answer that is held in memory to be read or changed. */
const MAX_HTML_BYTES = 2 * 1024 * 1024

/** Buffers a response up to the limit. The rest of a larger one is left in the stream. */
export async function readBody(answer: IncomingMessage): Promise<{ start: Buffer; isWhole: boolean }> {
  const chunks: Buffer[] = []
  let length = 0
  for await (const chunk of answer.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    chunks.push(chunk)
    length += chunk.length
    if (length > MAX_HTML_BYTES) return { start: Buffer.concat(chunks), isWhole: false }
  }
  return { start: Buffer.concat(chunks), isWhole: true }
}

/** Puts the bridge in front of the game's own scripts. */
export function insertBridge(body: Buffer, source: string): Buffer {
  // One character for each byte, so that a page keeps its encoding.
  const html = body.toString('latin1')
  const nonce = /<script\s(?:[^<>]*?\s)?nonce=("[^"]*"|'[^']*')/i.exec(html)?.[1]
  const tag = `<script ${nonce ? `nonce=${nonce} ` : ''}src="${source}"></script>`
  // Anything before the doctype would put the page into quirks mode.
  const place = /<head(?:\s[^<>]*)?>/i.exec(html) ?? /^\s*<!doctype[^>]*>/i.exec(html)
  const index = place ? place.index + place[0].length : 0
  return Buffer.from(html.slice(0, index) + tag + html.slice(index), 'latin1')
}

/** What a development server says about a module or page that it couldn't build. */
export function compilationMessage(body: Buffer, address: string): string {
  const text = body.toString()
  const embedded = /const error = (\{.*\})/.exec(text)?.[1]
  const error = parsedError(embedded ?? text)
  if (!error)
    return `The preview could not compile ${address}. Check the preview's error details and project code.`
  return [error.message, error.frame].filter(Boolean).join('\n\n').slice(0, MAX_PREVIEW_DIAGNOSTIC_LENGTH)
}

function parsedError(text: string) {
  const value = parseJson(text)
  if (!isRecord(value) || typeof value.message !== 'string') return undefined
  return { message: value.message, frame: typeof value.frame === 'string' ? value.frame : undefined }
}
