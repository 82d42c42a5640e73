import { memo, useEffect, useState } from 'react'
import { highlightCode, type CodePiece } from './highlight.ts'
import './highlighted-code.css'

/** Code that still grows is coloured when it rests. */
const REST_TIME = 200

interface HighlightedCodeProps {
  code: string
  language: string | undefined
}

/** Code in colour. What has no colour yet stands there plain. */
export function HighlightedCode({ code, language }: HighlightedCodeProps) {
  const [colored, setColored] = useState<{ code: string; language: string; pieces: CodePiece[] }>()
  useEffect(() => {
    if (!language) return
    let current = true
    const timer = setTimeout(async () => {
      const pieces = await highlightCode(code, language)
      if (current && pieces) setColored({ code, language, pieces })
    }, REST_TIME)
    return () => {
      current = false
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

const CodePieces = memo(function CodePieces({ pieces }: { pieces: CodePiece[] }) {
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
