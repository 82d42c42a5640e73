import type { UploadedAttachment } from '#shared/agent/api.ts'
import { uploadAttachment } from '../../../client/requests/conversations.ts'
import type { AttachmentDraft } from './attachment-drafts.ts'

const UPLOADS_AT_ONCE = 4

/** Uploads the files of one message. When one fails, the rest finish before the error is thrown. */
export async function uploadAttachments(
  projectId: string,
  batchId: string,
  drafts: readonly AttachmentDraft[],
): Promise<UploadedAttachment[]> {
  const uploaded: UploadedAttachment[] = []
  const waiting = drafts.entries()
  const uploadInTurn = async () => {
    for (const [at, { file, relativePath }] of waiting) {
      uploaded[at] = await uploadAttachment(projectId, batchId, file, relativePath)
    }
  }
  const lanes = await Promise.allSettled(
    Array.from({ length: Math.min(UPLOADS_AT_ONCE, drafts.length) }, uploadInTurn),
  )
  const failed = lanes.find((lane) => lane.status === 'rejected')
  if (failed) throw failed.reason
  return uploaded
}
