import { memo, useEffect, useMemo, useState, type CSSProperties, type KeyboardEvent } from 'react'
import { Highlighter, type CodePiece } from '../../../ui/code/highlight.ts'
import { CodePieces } from '../../../ui/code/highlighted-code.tsx'
import { highlightLanguageOf } from './file-kinds.ts'

const BLOCK_LINES = 40
/** A block with more pieces is minified code. It stays plain: its spans would freeze the page. */
const MAX_BLOCK_PIECES = 4000

/**
 * A text with line numbers, plain at first and coloured when its worker answers. All of the text is in the document, so
 * it can be selected and copied; it is cut into blocks, and only those near the screen are laid out and coloured.
 */
export function CodeHighlightView({ path, content }: { path: string; content: string }) {
  const { blocks, lineCount } = useMemo(() => splitIntoBlocks(content), [content])
  const pieces = useBlockPieces(blocks, highlightLanguageOf(path))
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex, jsx-a11y/no-static-element-interactions -- it scrolls by keyboard
    <div className="code-text" tabIndex={0} onKeyDown={selectOnlyCode}>
      <pre style={{ '--gutter-digits': String(lineCount).length } as CSSProperties}>
        {blocks.map((text, at) => (
          <CodeBlock
            key={at}
            text={text}
            pieces={pieces?.[at]}
            firstLine={at * BLOCK_LINES + 1}
            lines={Math.min(BLOCK_LINES, lineCount - at * BLOCK_LINES)}
          />
        ))}
      </pre>
    </div>
  )
}

interface CodeBlockProps {
  text: string
  pieces: CodePiece[] | undefined
  firstLine: number
  lines: number
}

const CodeBlock = memo(function CodeBlock({ text, pieces, firstLine, lines }: CodeBlockProps) {
  const [wasSeen, setSeen] = useState(false)
  const [watch] = useState(() => (block: HTMLElement | null) => {
    block?.addEventListener('contentvisibilityautostatechange', (event) => {
      if (!(event as ContentVisibilityAutoStateChangeEvent).skipped) setSeen(true)
    })
  })
  const numbers = Array.from({ length: lines }, (_, at) => firstLine + at).join('\n')
  return (
    <code ref={watch} data-numbers={numbers} style={{ height: `${lines}lh` }}>
      {wasSeen && pieces && pieces.length <= MAX_BLOCK_PIECES ? <CodePieces pieces={pieces} /> : text}
    </code>
  )
})

/** Joined, the blocks are the content without its final line break. */
function splitIntoBlocks(content: string) {
  const lines = content.replace(/\r?\n$/, '').split('\n')
  const blocks: string[] = []
  for (let at = 0; at < lines.length; at += BLOCK_LINES) {
    const end = at + BLOCK_LINES
    blocks.push(lines.slice(at, end).join('\n') + (end < lines.length ? '\n' : ''))
  }
  return { blocks, lineCount: lines.length }
}

/** Each text has a worker of its own, so that a slow file never holds up the chat's colours. */
function useBlockPieces(blocks: string[], language: string | undefined) {
  const [colored, setColored] = useState<{ blocks: string[]; pieces: CodePiece[][] }>()
  useEffect(() => {
    if (!language || !blocks[0]) return
    const highlighter = new Highlighter()
    const leave = new AbortController()
    void highlighter.highlight(blocks.join(''), language, leave.signal).then((pieces) => {
      highlighter.close()
      if (pieces) setColored({ blocks, pieces: piecesByBlock(pieces, blocks) })
    })
    return () => {
      leave.abort()
      highlighter.close()
    }
  }, [blocks, language])
  return colored?.blocks === blocks ? colored.pieces : undefined
}

/** A piece that crosses the end of a block, such as a long comment, is cut there. */
function piecesByBlock(pieces: CodePiece[], blocks: string[]): CodePiece[][] {
  let next = 0
  let carried: CodePiece | undefined
  return blocks.map(({ length }) => {
    const own: CodePiece[] = []
    for (let room = length; room > 0 && (carried || next < pieces.length);) {
      const piece = carried ?? pieces[next++]!
      const [text, kind] = piece
      carried = text.length > room ? [text.slice(room), kind] : undefined
      own.push(carried ? [text.slice(0, room), kind] : piece)
      room -= text.length
    }
    return own
  })
}

function selectOnlyCode(event: KeyboardEvent<HTMLElement>) {
  if (event.key !== 'a' || !(event.ctrlKey || event.metaKey)) return
  event.preventDefault()
  getSelection()!.selectAllChildren(event.currentTarget)
}
