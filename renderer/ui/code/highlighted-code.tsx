import { memo, useEffect, useState } from 'react'
import { Highlighter, type CodePiece } from './highlight.ts'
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
  const [colored, setColored] = useState<{ code: string; language: string; pieces: CodePiece[] }>()
  useEffect(() => {
    if (!language) return
    const leave = new AbortController()
    const timer = setTimeout(async () => {
      const pieces = await highlighter.highlight(code, language, leave.signal)
      if (!leave.signal.aborted && pieces) setColored({ code, language, pieces })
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
      {known && <CodePieces pieces={known.pieces} />}
      {code.slice(known?.code.length ?? 0)}
    </code>
  )
}

export const CodePieces = memo(function CodePieces({ pieces }: { pieces: CodePiece[] }) {
  return pieces.map(([text, kind], at) =>
    kind ? (
      <span key={at} className={`code-${kind}`}>
        {text}
      </span>
    ) : (
      text
    ),
  )
})
