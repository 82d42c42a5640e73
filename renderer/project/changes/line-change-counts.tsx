import type { LineCounts } from '#shared/core/line-diff.ts'
import { t } from '../../i18n/translate.ts'
import { classes } from '../../ui/kit/classes.ts'
import './changes.css'
import './texts.ts'

export function LineChangeCounts({ lines: { added, removed } }: { lines: LineCounts }) {
  return (
    <span className="line-changes" role="img" aria-label={t('checkpoints.lineCounts', { added, removed })}>
      <ins className={classes(added === 0 && 'is-zero')} aria-hidden>
        +{added}
      </ins>
      <del className={classes(removed === 0 && 'is-zero')} aria-hidden>
        −{removed}
      </del>
    </span>
  )
}
