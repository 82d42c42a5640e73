import { memo, useEffect, useMemo, useState, type CSSProperties, type KeyboardEvent } from 'react'
import { Highlighter, type Highlighting } from '../../../ui/code/highlight.ts'
import { CodePieces } from '../../../ui/code/highlighted-code.tsx'
import { highlightLanguageOf } from './file-kinds.ts'

const BLOCK_LINES = 40
/** A longer block is minified code or data. It stays plain: its spans would freeze the page. */
const MAX_COLORED_BLOCK = 20_000
const SEGMENT_LENGTH = 1000
const SEGMENT = new RegExp(`[^\\n]{1,${SEGMENT_LENGTH}}|\\n+`, 'gu')

/**
 * A text with line numbers, plain at first and coloured when its worker answers. All of the text is in the document, so
 * it can be selected and copied; it is cut into blocks, and only those near the screen are laid out and coloured.
 */
export function CodeHighlightView({ path, content }: { path: string; content: string }) {
  const code = useMemo(() => content.replace(/\r?\n$/, ''), [content])
  const blocks = useMemo(() => splitIntoBlocks(code), [code])
  const highlighting = useHighlighting(code, highlightLanguageOf(path))
  const { firstLine, lines } = blocks.at(-1)!
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex, jsx-a11y/no-static-element-interactions -- it scrolls by keyboard
    <div className="code-text" tabIndex={0} onKeyDown={selectOnlyCode}>
      <pre style={{ '--gutter-digits': String(firstLine + lines - 1).length } as CSSProperties}>
        {blocks.map((block) => (
          <CodeBlock key={block.firstLine} {...block} highlighting={highlighting} />
        ))}
      </pre>
    </div>
  )
}

interface Block {
  text: string
  /** Where the text begins in the file. */
  offset: number
  firstLine: number
  lines: number
}

const CodeBlock = memo(function CodeBlock(props: Block & { highlighting: Highlighting | undefined }) {
  const { text, offset, firstLine, lines, highlighting } = props
  const [wasSeen, setSeen] = useState(false)
  const [watch] = useState(() => (block: HTMLElement | null) => {
    block?.addEventListener('contentvisibilityautostatechange', (event) => {
      if (!(event as ContentVisibilityAutoStateChangeEvent).skipped) setSeen(true)
    })
  })
  const numbers = Array.from({ length: lines }, (_, at) => firstLine + at).join('\n')
  return (
    <code ref={watch} data-numbers={numbers} style={{ height: `${lines}lh` }}>
      {text.length > MAX_COLORED_BLOCK ? (
        <LongLines text={text} />
      ) : wasSeen && highlighting ? (
        <CodePieces {...{ highlighting, text, offset }} />
      ) : (
        text
      )}
    </code>
  )
})

/** Cuts very long lines into segments, which like blocks are laid out only near the screen. */
function LongLines({ text }: { text: string }) {
  return text.match(SEGMENT)!.map((part, at) =>
    part.length < SEGMENT_LENGTH ? (
      part
    ) : (
      <span key={at} className="code-segment" style={{ containIntrinsicWidth: `auto ${SEGMENT_LENGTH}ch` }}>
        {part}
      </span>
    ),
  )
}

function splitIntoBlocks(code: string): Block[] {
  const lines = code.split('\n')
  const blocks: Block[] = []
  for (let at = 0, offset = 0; at < lines.length; at += BLOCK_LINES) {
    const own = lines.slice(at, at + BLOCK_LINES)
    const text = own.join('\n') + (at + BLOCK_LINES < lines.length ? '\n' : '')
    blocks.push({ text, offset, firstLine: at + 1, lines: own.length })
    offset += text.length
  }
  return blocks
}

/** Each text has a worker of its own, so that a slow file never holds up the chat's colours. */
function useHighlighting(code: string, language: string | undefined) {
  const [colored, setColored] = useState<{ code: string; highlighting: Highlighting }>()
  useEffect(() => {
    if (!language || !code) return
    const highlighter = new Highlighter()
    const leave = new AbortController()
    void highlighter.highlight(code, language, leave.signal).then((highlighting) => {
      highlighter.close()
      if (highlighting) setColored({ code, highlighting })
    })
    return () => {
      leave.abort()
      highlighter.close()
    }
  }, [code, language])
  return colored?.code === code ? colored.highlighting : undefined
}

function selectOnlyCode(event: KeyboardEvent<HTMLElement>) {
  if (event.key !== 'a' || !(event.ctrlKey || event.metaKey)) return
  event.preventDefault()
  getSelection()!.selectAllChildren(event.currentTarget)
}
