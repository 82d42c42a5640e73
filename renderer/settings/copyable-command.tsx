import { useEffect, useRef, useState } from 'react'
import { t } from '../i18n/translate.ts'
import { CheckIcon, CopyIcon } from '../ui/icons/icon-set.tsx'
import { IconButton } from '../ui/kit/button.tsx'
import './copyable-command.css'
import './texts.ts'

const COPIED_FOR = 1500

/** A command or an address, to be taken elsewhere. */
export function CopyableCommand({
  command,
  copyLabel = t('codingAgents.copyCommand'),
}: {
  command: string
  copyLabel?: string
}) {
  const [copied, setCopied] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const copy = async () => {
    await navigator.clipboard.writeText(command)
    if (copied) return
    setCopied(true)
    timer.current = setTimeout(() => setCopied(false), COPIED_FOR)
  }
  return (
    <span className="settings-command coding-agent-command">
      <code>{command}</code>
      <IconButton
        size="sm"
        label={copied ? t('codingAgents.copied') : copyLabel}
        // A refused copy changes nothing: the text can still be selected.
        onClick={() => void copy().catch(() => {})}
      >
        {copied ? <CheckIcon size="sm" /> : <CopyIcon size="sm" />}
      </IconButton>
    </span>
  )
}
