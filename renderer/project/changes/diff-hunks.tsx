import { Fragment, memo } from 'react'
import type { DiffLine } from '#shared/core/line-diff.ts'
import { t } from '../../i18n/translate.ts'
import './changes.css'
import './texts.ts'

const SIGNS = { same: ' ', added: '+', removed: '-' }

/** Changed lines with those around them. */
export const DiffHunks = memo(function DiffHunks({ hunks }: { hunks: readonly (readonly DiffLine[])[] }) {
  return (
    // The keyboard scrolls it, too.
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
    <div className="diff" role="group" aria-label={t('checkpoints.diff')} tabIndex={0}>
      {hunks.map((hunk, at) => (
        <Fragment key={at}>
          {at > 0 && <hr />}
          {hunk.map(({ kind, text, before, after }, row) => (
            <div key={row} className={`diff-row is-${kind}`}>
              <span className="diff-number">{before}</span>
              <span className="diff-number">{after}</span>
              <span className="diff-sign">{SIGNS[kind]}</span>
              <span className="diff-text">{text}</span>
            </div>
          ))}
        </Fragment>
      ))}
    </div>
  )
})
