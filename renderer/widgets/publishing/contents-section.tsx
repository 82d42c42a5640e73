import { PUBLISH_ARTIFACT_MAX_BYTES } from '#shared/publish/publish-v1.ts'
import type { PublishContents, SizedPath } from '#shared/publish/published-game.ts'
import { getPublishContents } from '../../client/requests/publishing.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { Disclosure } from '../../ui/kit/folding.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import { formatFileSize } from '../media/assets/asset.ts'
import './texts.ts'

/** How large the game is against the limit. Hidden when that can't be read. */
export function PublishContentsSection({ projectId }: { projectId: string }) {
  const { data, error } = useRead(['publish-contents', projectId], (signal) =>
    getPublishContents(projectId, signal),
  )
  if (error) return null
  if (data?.source === 'pending') return <p className="publish-note">{t('publish.contentsPending')}</p>
  return (
    <div className="publish-section">
      <div className="publish-row">
        <span className="ui-field-label">{t('publish.contents')}</span>
        <span className="publish-row-end" role="status">
          {data
            ? t('publish.contentsSize', { count: data.files, size: formatFileSize(data.bytes) })
            : t('publish.contentsLoading')}
        </span>
      </div>
      {data && <PublishContentsSummary contents={data} />}
    </div>
  )
}

function PublishContentsSummary({ contents }: { contents: PublishContents }) {
  const { source, bytes, files, largest, folders, leftOut } = contents
  const isOverLimit = bytes > PUBLISH_ARTIFACT_MAX_BYTES
  const shownBytes = Math.min(bytes, PUBLISH_ARTIFACT_MAX_BYTES)
  return (
    <>
      <span
        role="meter"
        className={`ui-progress ui-progress-${isOverLimit ? 'danger' : 'ink'} publish-meter`}
        aria-label={t('publish.contents')}
        aria-valuemin={0}
        aria-valuemax={PUBLISH_ARTIFACT_MAX_BYTES}
        aria-valuenow={shownBytes}
        aria-valuetext={formatFileSize(bytes)}
      >
        <span style={{ width: `${(shownBytes / PUBLISH_ARTIFACT_MAX_BYTES) * 100}%` }} />
      </span>
      {source === 'build' && <p className="publish-note">{t('publish.contentsFromBuild')}</p>}
      {isOverLimit && (
        <Alert tone="warning">
          {t('publish.contentsOverLimit', { limit: formatFileSize(PUBLISH_ARTIFACT_MAX_BYTES) })}
        </Alert>
      )}
      {leftOut && (
        <p className="publish-note">{t('publish.contentsLeftOut', { files: leftOut.join(', ') })}</p>
      )}
      {files > 0 && (
        <Disclosure summary={t('publish.contentsLargest')}>
          <SizeList entries={largest} />
          <h3 className="publish-sizes-heading">{t('publish.contentsFolders')}</h3>
          <SizeList entries={folders} />
        </Disclosure>
      )}
      {largest.some(({ path }) => /\.(?:png|jpe?g|webp|avif|mp4|mov)$/i.test(path)) && (
        <p className="publish-note">{t('publish.contentsOptimized')}</p>
      )}
    </>
  )
}

function SizeList({ entries }: { entries: SizedPath[] }) {
  return (
    <ul className="publish-sizes">
      {entries.map(({ path, bytes }) => (
        <li key={path}>
          <span title={path}>{path}</span>
          {formatFileSize(bytes)}
        </li>
      ))}
    </ul>
  )
}
