import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import type { ConflictChoice } from '../commands/file-changes.ts'
import type { Conflict } from './turn-changes-views.tsx'
import './texts.ts'

interface ConflictPanelProps {
  conflict: Conflict
  disabled: boolean
  submitting: boolean
  apply: (choice: ConflictChoice, paths?: readonly string[]) => void
  cancel: () => void
}

/** Asks what happens to files that were changed since, or that an undo would lose. */
export function ConflictPanel({ conflict, disabled, submitting, apply, cancel }: ConflictPanelProps) {
  const { direction, paths, expected, blocked, titles, renewed } = conflict
  const onlyCopies = blocked ? [] : conflict.onlyCopies
  const changed = paths.filter((path) => !onlyCopies.includes(path))
  const isReapply = direction === 'reapply'
  const intro = blocked ? 'blockedIntro' : isReapply ? 'reapplyConflicts' : 'conflictsIntro'
  const hint = blocked ? 'blockedHint' : changed.length === 0 ? 'onlyCopiesHint' : 'conflictsHint'
  return (
    <div
      ref={bringIntoView}
      className="turn-conflict"
      role="group"
      aria-label={t(isReapply ? 'checkpoints.reapply' : 'checkpoints.undoChanges')}
    >
      {renewed && <p>{t('checkpoints.renewed')}</p>}
      {changed.length > 0 && <Paths intro={t(`checkpoints.${intro}`)} paths={changed} titles={titles} />}
      {onlyCopies.length > 0 && (
        <Paths intro={t('checkpoints.onlyCopies')} paths={onlyCopies} titles={titles} />
      )}
      <p>{t(`checkpoints.${hint}`)}</p>
      <footer>
        {blocked ? (
          <Button size="sm" variant="primary" disabled={disabled} onClick={() => apply('keep')}>
            {t(isReapply ? 'checkpoints.reapplyRest' : 'checkpoints.undoRest')}
          </Button>
        ) : (
          <>
            <Button size="sm" variant="primary" disabled={disabled} onClick={() => apply('keep')}>
              {t('checkpoints.keep')}
            </Button>
            <Button size="sm" disabled={disabled} onClick={() => apply('overwrite', expected)}>
              {t(changed.length === 0 ? 'common.delete' : 'checkpoints.overwrite')}
            </Button>
          </>
        )}
        <Button size="sm" variant="ghost" disabled={submitting} onClick={cancel}>
          {t('common.cancel')}
        </Button>
      </footer>
    </div>
  )
}

/** The pressed button may stand just above the composer. */
function bringIntoView(panel: HTMLElement | null) {
  panel?.scrollIntoView({ block: 'nearest' })
}

function Paths({ intro, paths, titles }: { intro: string; paths: string[]; titles: Conflict['titles'] }) {
  return (
    <>
      <p>{intro}</p>
      <ul>
        {paths.map((path) => (
          <li key={path} title={path}>
            {titles.get(path) ?? path}
          </li>
        ))}
      </ul>
    </>
  )
}
