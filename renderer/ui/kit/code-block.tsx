import { useEffect, useState, type ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { CheckIcon, CopyIcon } from '../icons/icon-set.tsx'
import { IconButton } from './button.tsx'
import { classes } from './classes.ts'

const COPIED_TIME = 1400

export function CodeBlock({ code, title }: { code: string; title?: ReactNode }) {
  return (
    <div className={classes('ui-code-block', !title && 'ui-code-block-bare')}>
      {title ? (
        <div className="ui-code-block-head">
          {title}
          <CopyButton text={code} />
        </div>
      ) : (
        <CopyButton text={code} className="ui-code-block-copy" />
      )}
      <pre>{code}</pre>
    </div>
  )
}

function CopyButton({ text, className }: { text: string; className?: string }) {
  const [copied, setCopied] = useState(false)
  useEffect(() => {
    if (!copied) return
    const timer = setTimeout(() => setCopied(false), COPIED_TIME)
    return () => clearTimeout(timer)
  }, [copied])

  const copy = async () => {
    try {
      await navigator.clipboard.writeText(text)
      setCopied(true)
    } catch {
      // Without access to the clipboard the text can still be selected.
    }
  }
  return (
    <IconButton
      size="sm"
      className={className}
      label={t(copied ? 'common.copied' : 'common.copy')}
      onClick={copy}
    >
      {copied ? <CheckIcon size="sm" /> : <CopyIcon size="sm" />}
    </IconButton>
  )
}
