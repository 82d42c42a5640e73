/*
 * Shows code as plain preformatted text with a button that copies it. With a title, the button
 * sits in a header row; without one, it gets a class of its own and the block is marked as bare.
 */
import type { ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { useCopied } from '../behavior/use-copied.ts'
import { CheckIcon, CopyIcon } from '../icons/icon-set.tsx'
import { IconButton } from './button.tsx'
import { classes } from './classes.ts'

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
  const { copiedId, copy } = useCopied()
  // The text itself serves as the id, so the check mark goes away as soon as the code changes.
  const copied = copiedId === text
  return (
    <IconButton
      size="sm"
      className={className}
      label={t(copied ? 'common.copied' : 'common.copy')}
      onClick={() => copy(text)}
    >
      {copied ? <CheckIcon size="sm" /> : <CopyIcon size="sm" />}
    </IconButton>
  )
}
