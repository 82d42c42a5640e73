import { PUBLISH_ARTIFACT_MAX_BYTES } from '#shared/publish/publish-v1.ts'
import type { PublishContents, SizedPath } from '#shared/publish/published-game.ts'
import { getPublishContents } from '../../client/requests/publishing.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { Disclosure } from '../../ui/kit/folding.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import { formatFileSize } from '../media/assets/asset.ts'
import { PATH_ROUTES_PROMPT } from './build-fix.ts'
import './texts.ts'

interface PublishContentsProps {
  projectId: string
  disabled: boolean
  onAskAgent?: (text: string) => void
}

/** How large the game is against the limit, and what keeps it from being played. Hidden when that can't be read. */
export function PublishContentsSection({ projectId, disabled, onAskAgent }: PublishContentsProps) {
  const { data, error } = useRead(['publish-contents', projectId], (signal) =>
    getPublishContents(projectId, signal),
  )
  if (error) return null
  const limits = data?.hasPathRoutes && (
    <div className="publish-warning">
      <Alert tone="warning">
        {t('publish.pathRoutes')}
        {onAskAgent && (
          <Button size="sm" disabled={disabled} onClick={() => onAskAgent(PATH_ROUTES_PROMPT)}>
            {t('publish.askAgent')}
          </Button>
        )}
      </Alert>
    </div>
  )
  if (data?.source === 'pending')
    return (
      <>
        <p className="publish-note">{t('publish.contentsPending')}</p>
        {limits}
      </>
    )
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
      {limits}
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
