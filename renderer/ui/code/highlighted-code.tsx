import { memo, useEffect, useState } from 'react'
import { codePieces, Highlighter, type Highlighting } from './highlight.ts'
import './highlighted-code.css'

/** Streaming code is highlighted once it has been unchanged for this long. */
const REST_TIME = 200

const highlighter = new Highlighter()

interface HighlightedCodeProps {
  code: string
  language: string | undefined
}

/** Highlighted code. Text that isn't highlighted yet is shown plain. */
export function HighlightedCode({ code, language }: HighlightedCodeProps) {
  const [colored, setColored] = useState<{ code: string; language: string; highlighting: Highlighting }>()
  useEffect(() => {
    if (!language) return
    const leave = new AbortController()
    const timer = setTimeout(async () => {
      const highlighting = await highlighter.highlight(code, language, leave.signal)
      if (!leave.signal.aborted && highlighting) setColored({ code, language, highlighting })
    }, REST_TIME)
    return () => {
      leave.abort()
      clearTimeout(timer)
    }
  }, [code, language])

  const known =
    colored && colored.language === language && code.startsWith(colored.code) ? colored : undefined
  return (
    <code>
      {known && <CodePieces highlighting={known.highlighting} text={known.code} />}
      {code.slice(known?.code.length ?? 0)}
    </code>
  )
}

interface CodePiecesProps {
  highlighting: Highlighting
  text: string
  /** Where the text begins in the highlighted code. */
  offset?: number
}

export const CodePieces = memo(function CodePieces({ highlighting, text: code, offset }: CodePiecesProps) {
  return codePieces(highlighting, code, offset).map(([text, kind], at) =>
    kind ? (
      <span key={at} className={`code-${kind}`}>
        {text}
      </span>
    ) : (
      text
    ),
  )
})
