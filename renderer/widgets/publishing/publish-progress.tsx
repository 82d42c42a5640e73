import type { PublishUpload } from '#shared/publish/published-game.ts'
import { cancelPublishing, getPublishState } from '../../client/requests/publishing.ts'
import { useAction } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { ProgressBar } from '../../ui/kit/waiting.tsx'
import { formatFileSize } from '../media/assets/asset.ts'
import './texts.ts'

const POLL_INTERVAL = 500

/** What the service says of a publication that is under way. */
export function usePublishProgress(projectId: string, isPublishing: boolean) {
  const read = useRead(['publish-state', projectId], (signal) => getPublishState(projectId, signal), {
    enabled: isPublishing,
    interval: POLL_INTERVAL,
  })
  const cancelling = useAction()
  const state = isPublishing ? read.data : undefined
  return {
    upload: state?.upload,
    /** Absent while there is nothing to cancel, as during the sign-in. */
    cancel: state?.publishing ? () => void cancelling.run(() => cancelPublishing(projectId)) : undefined,
    isCancelling: cancelling.busy,
    error: cancelling.error,
  }
}

export function UploadProgress({ sent, total }: PublishUpload) {
  const text = t('publish.uploading', { sent: formatFileSize(sent), total: formatFileSize(total) })
  return (
    <span className="publish-upload">
      {text}
      <ProgressBar value={sent / total} label={text} />
    </span>
  )
}
