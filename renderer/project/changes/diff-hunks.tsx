import { Fragment, memo } from 'react'
import type { DiffLine } from '#shared/agent/turns.ts'
import './changes.css'

const SIGNS = { same: ' ', added: '+', removed: '-' }

/** Changed lines with those around them. */
export const DiffHunks = memo(function DiffHunks({ hunks }: { hunks: readonly (readonly DiffLine[])[] }) {
  return (
    <div className="diff">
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
