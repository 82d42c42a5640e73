import { useRef, useState } from 'react'
import { t } from '../../i18n/translate.ts'
import { HighlightedCode } from '../code/highlighted-code.tsx'
import { CheckIcon, CopyIcon } from '../icons/icon-set.tsx'
import { IconButton } from '../kit/button.tsx'
import './texts.ts'

export function MarkdownCodeBlock({ text, language }: { text: string; language?: string }) {
  const label = language ? (CODE_LANGUAGE_LABELS.get(language.toLowerCase()) ?? language) : t('markdown.code')
  return (
    <div className="ui-code-block markdown-code-block">
      <div className="ui-code-block-head">
        {label}
        <CopyCode text={text} />
      </div>
      <pre>
        <HighlightedCode code={text} language={language?.toLowerCase()} />
      </pre>
    </div>
  )
}

/** Shows the result of the last copy, as long as the block still holds the copied text. */
function CopyCode({ text }: { text: string }) {
  const presses = useRef(0)
  const [result, setResult] = useState<{ text: string; copied: boolean }>()
  const copy = async () => {
    const press = ++presses.current
    setResult(undefined)
    const copied = await navigator.clipboard.writeText(text).then(
      () => true,
      () => false,
    )
    if (press === presses.current) setResult({ text, copied })
  }
  const shown = result?.text === text ? result : undefined
  const label = !shown ? 'common.copy' : shown.copied ? 'common.copied' : 'common.copyFailed'
  return (
    <IconButton size="sm" label={t(label)} onClick={copy}>
      {shown?.copied ? <CheckIcon size="sm" /> : <CopyIcon size="sm" />}
    </IconButton>
  )
}

const CODE_LANGUAGE_LABELS = new Map(
  Object.entries({
    Bash: 'bash',
    C: 'c',
    'C++': 'cpp',
    'C#': 'cs csharp',
    CSS: 'css',
    Diff: 'diff',
    GDScript: 'gdscript',
    GLSL: 'glsl',
    Go: 'go',
    HTML: 'html',
    Java: 'java',
    JavaScript: 'javascript js',
    JSON: 'json',
    JSX: 'jsx',
    Kotlin: 'kotlin',
    Lua: 'lua',
    Markdown: 'markdown md',
    PHP: 'php',
    Python: 'py python',
    Ruby: 'rb ruby',
    Rust: 'rs rust',
    Shell: 'sh shell',
    SQL: 'sql',
    Swift: 'swift',
    TOML: 'toml',
    TypeScript: 'ts typescript',
    TSX: 'tsx',
    XML: 'xml',
    YAML: 'yaml yml',
    Zsh: 'zsh',
  }).flatMap(([label, tags]) => tags.split(' ').map((tag) => [tag, label])),
)
