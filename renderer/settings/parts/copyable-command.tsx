/*
 * Shows a text in code type beside a button that copies it, and confirms the copy by changing the
 * button's icon and label.
 */
import { t } from '../../i18n/translate.ts'
import { useCopied } from '../../ui/behavior/use-copied.ts'
import { CheckIcon, CopyIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import './copyable-command.css'
import '../texts.ts'

/** A command or an address with a copy button. */
export function CopyableCommand({
  command,
  copyLabel = t('codingAgents.copyCommand'),
}: {
  command: string
  copyLabel?: string
}) {
  const { copiedId, copy } = useCopied()
  // Comparing with the text itself, not a plain flag, drops the check mark when `command` changes
  // after a copy.
  const copied = copiedId === command
  return (
    <span className="settings-command coding-agent-command">
      <code>{command}</code>
      <IconButton
        size="sm"
        label={copied ? t('codingAgents.copied') : copyLabel}
        onClick={() => copy(command)}
      >
        {copied ? <CheckIcon size="sm" /> : <CopyIcon size="sm" />}
      </IconButton>
    </span>
  )
}
