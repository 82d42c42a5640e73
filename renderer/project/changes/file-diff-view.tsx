import { useMemo } from 'react'
import { lineDiff } from '#shared/core/line-diff.ts'
import type { FileSide } from '#shared/history/api.ts'
import { t } from '../../i18n/translate.ts'
import type { FileView } from '../commands/file-changes.ts'
import { DiffHunks } from './diff-hunks.tsx'
import './texts.ts'

interface FileDiffViewProps {
  view: Omit<FileView, 'path'>
  maxLines?: number
  /** What is said of a text without changes. */
  unchangedLabel?: string
}

/** One file before and after. */
export function FileDiffView({ view, maxLines = 2000, unchangedLabel }: FileDiffViewProps) {
  const { before, after } = view
  const isBinary = before?.binary || after?.binary
  const { hunks, clipped } = useMemo(
    () => clip(isBinary ? [] : lineDiff(contentOf(before), contentOf(after)), maxLines),
    [isBinary, before, after, maxLines],
  )
  if (isBinary) return <p className="changes-note">{t('checkpoints.binary')}</p>

  const truncated = before?.truncated || after?.truncated
  if (hunks.length === 0) {
    const isEmptyFile = !before || !after
    return (
      <p className="changes-note">
        {isEmptyFile
          ? t('checkpoints.emptyFile')
          : truncated
            ? t('checkpoints.samePart')
            : (unchangedLabel ?? t('checkpoints.sameLines'))}
      </p>
    )
  }
  return (
    <>
      <DiffHunks hunks={hunks} />
      {(truncated || clipped) && (
        <p className="changes-note">{t(clipped ? 'checkpoints.diffTruncated' : 'checkpoints.truncated')}</p>
      )}
    </>
  )
}

function contentOf(side: FileSide) {
  return side && !side.binary ? side.content : ''
}

function clip<Row>(hunks: readonly Row[][], maxLines: number) {
  let total = 0
  const kept = hunks.flatMap((hunk) => {
    const room = Math.max(0, maxLines - total)
    total += hunk.length
    return room > 0 ? [hunk.slice(0, room)] : []
  })
  return { hunks: kept, clipped: total > maxLines }
}
