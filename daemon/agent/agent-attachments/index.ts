/*
 * Stores uploaded files in batches inside the project's workspace and hands them back to messages.
 * An upload is received into the batch's `.staging` folder, checked against the limits, moved to
 * `files` and described by a JSON file in `metadata`. A message later names the attachment by its
 * two ids; it must be resolved first, and the resolved form feeds the prompt, the conversation and
 * the claim. Moves, counting, clean-up and claims run in one queue for each workspace, which
 * guards the cached usage. A batch without a claim goes when a new batch arrives more than a day
 * after its last upload.
 */
import { randomUUID } from 'node:crypto'
import { lstat, mkdir, readFile, rm, utimes, writeFile } from 'node:fs/promises'
import { dirname, join, posix } from 'node:path'
import type { Readable } from 'node:stream'
import Type from 'typebox'
import type { UploadedAttachment } from '#shared/agent/api.ts'
import { ATTACHMENT_ID } from '#shared/agent/turn-request.ts'
import { ATTACHMENT_KINDS, type ConversationAttachment, type PromptImage } from '#shared/agent/turns.ts'
import {
  MAX_ATTACHMENT_BATCH_BYTES,
  MAX_ATTACHMENT_BYTES,
  MAX_ATTACHMENT_FILES,
} from '#shared/core/file-transfer.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { countText, sizeText } from '#shared/core/limit-text.ts'
import { AGENT_ATTACHMENTS_DIRECTORY } from '#shared/projects/project-layout.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { replaceFile } from '../../core/files/atomic-file.ts'
import { realFolders } from '../../core/files/contained-path.ts'
import { readFileStart } from '../../core/files/file-start.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { localAttachmentsBlock } from '../messages/local-attachments.ts'
import { isPromptImageMediaType, isSentAsImage } from '../messages/message-content.ts'
import { AgentAttachmentError } from './attachment-error.ts'
import { detectAttachment, sniffContentType } from './attachment-type.ts'
import { attachmentUsage, removeUnclaimedBatches, type AttachmentUsage } from './attachment-usage.ts'
import { receiveFile, START_BYTES } from './received-file.ts'

const MAX_PROJECT_BYTES = 10 * 1024 * 1024 * 1024
const MAX_RELATIVE_PATH = 1000
/**
 * `removeUnclaimedBatches` looks for this same name, so the two must change together.
 */
const CLAIMED = '.claimed'

const AttachmentMetadata = Type.Object({
  version: Type.Literal(1),
  id: Type.String(),
  batchId: Type.String(),
  name: Type.String(),
  relativePath: Type.String(),
  size: Type.Integer({ minimum: 1, maximum: MAX_ATTACHMENT_BYTES }),
  mediaType: Type.Optional(Type.String({ minLength: 1 })),
  kind: Type.Enum([...ATTACHMENT_KINDS]),
})
type AttachmentMetadata = Type.Static<typeof AttachmentMetadata>
const checkMetadata = jsonCheck(AttachmentMetadata)

export interface ResolvedAttachment extends UploadedAttachment {
  absolutePath: string
}

interface Upload {
  batchId: string
  name: string
  /** The file's path in an attached folder. */
  relativePath?: string
  contents: Buffer | Readable
}

/** Files that a person attaches to messages, kept in the project's workspace where the agent can read them. */
export class AgentAttachmentStore {
  /** Keyed by workspace. Only the quota check and the move are serialized; uploads are received in parallel. */
  #changes = new KeyedQueue()
  /**
   * Totals by workspace, read and changed only inside the queue. They save a walk over the disk
   * for each further file of a batch.
   */
  #usage = new Map<string, AttachmentUsage>()

  async store(project: ProjectRecord, upload: Upload): Promise<UploadedAttachment> {
    const { batchId, contents } = upload
    if (!isAttachmentId(batchId)) throw new AgentAttachmentError('Invalid attachment batch')
    // NFC gives an accented letter one spelling, so the same name encoded in two ways counts as a
    // duplicate.
    const relativePath = safeRelativePath((upload.relativePath ?? upload.name).normalize('NFC'))
    // A linked folder in a foreign project could make the clean-up delete files anywhere on this computer.
    if (!(await realFolders(project.workspacePath, posix.join(AGENT_ATTACHMENTS_DIRECTORY, batchId))))
      throw new AgentAttachmentError(
        `The project's folder ${AGENT_ATTACHMENTS_DIRECTORY} is a link. Replace it by a folder to attach files.`,
        409,
      )
    const id = randomUUID()
    const batch = batchFolder(project, batchId)
    // Named by the new id, so parallel uploads to one batch don't collide.
    const received = join(batch, '.staging', `${id}.tmp`)
    try {
      const { size, start } = await receiveFile(contents, received)
      const { kind, mediaType } = detectAttachment(relativePath, start)
      const name = posix.basename(relativePath)
      const metadata: AttachmentMetadata = {
        version: 1,
        id,
        batchId,
        name,
        relativePath,
        size,
        ...(mediaType && { mediaType }),
        kind,
      }
      // The `await` matters: without it `finally` would delete the received file while the move is
      // still waiting in the queue.
      return await this.#changes.run(project.workspacePath, () => this.#accept(project, received, metadata))
    } finally {
      // After a successful move nothing is left here, and `force` ignores that; after a failure
      // this removes the partial file.
      await rm(received, { force: true })
    }
  }

  /** Finds an attachment that a message names, and makes sure that it is still the file that was uploaded. */
  async resolve(
    project: ProjectRecord,
    { id, batchId }: { id: string; batchId: string },
  ): Promise<ResolvedAttachment> {
    // Both ids become parts of a path, so they are checked before use.
    if (!isAttachmentId(id) || !isAttachmentId(batchId))
      throw new AgentAttachmentError('Invalid attachment reference')
    const batch = batchFolder(project, batchId)
    const metadata = await readMetadata(metadataPath(batch, id))
    // The metadata must agree with the place it was found in, and its path must still pass the
    // upload rules, as it is joined to the batch folder next.
    if (metadata.id !== id || metadata.batchId !== batchId || !isSoundPath(metadata)) throw invalidStored()

    const absolutePath = join(batch, 'files', metadata.relativePath)
    // `lstat` doesn't follow links, so a link put in place of the file fails the `isFile` check.
    const status = await lstat(absolutePath).catch((error: unknown) => {
      if (isMissing(error)) throw new AgentAttachmentError('Attachment content is no longer available', 404)
      throw error
    })
    if (!status.isFile() || status.size !== metadata.size) throw invalidStored()
    // Size alone misses an image replaced by another file of equal length, so for types that can
    // be sent to the model the first 16 bytes are compared too.
    if (
      isPromptImageMediaType(metadata.mediaType) &&
      (metadata.kind !== 'image' ||
        sniffContentType(await readFileStart(absolutePath, START_BYTES)) !== metadata.mediaType)
    )
      throw invalidStored()
    return { ...publicAttachment(metadata), absolutePath }
  }

  /** An image that the model can see directly, or `undefined`. */
  async promptImage(attachment: ResolvedAttachment): Promise<PromptImage | undefined> {
    if (!isSentAsImage(attachment)) return undefined
    const { mediaType, relativePath, absolutePath } = attachment
    const content = await readFile(absolutePath)
    // Sniffs the very bytes that will be sent, since the file may have changed after `resolve`.
    if (sniffContentType(content) !== mediaType) return undefined
    return {
      name: relativePath,
      mediaType,
      data: content.toString('base64'),
    }
  }

  /** Tells the agent of the files; the person sees only their names. */
  promptContext(attachments: readonly ResolvedAttachment[]): string {
    if (attachments.length === 0) return ''
    const files = attachments.map((attachment) => ({
      ...conversationAttachment(attachment),
      path: posix.join(AGENT_ATTACHMENTS_DIRECTORY, attachment.batchId, 'files', attachment.relativePath),
    }))
    return localAttachmentsBlock(files)
  }

  conversationAttachments(attachments: readonly ResolvedAttachment[]): ConversationAttachment[] {
    return attachments.map(conversationAttachment)
  }

  /** Keeps the batches of a message that was sent; others are removed after a day. */
  async claim(project: ProjectRecord, attachments: readonly ResolvedAttachment[]): Promise<void> {
    const batches = new Set(attachments.map(({ batchId }) => batchFolder(project, batchId)))
    if (batches.size === 0) return
    const now = new Date().toISOString()
    // Queued so that a clean-up can't check for the marker and delete the batch while it is being
    // written.
    await this.#changes.run(project.workspacePath, () =>
      Promise.all([...batches].map((batch) => writeFile(join(batch, CLAIMED), now))),
    )
  }

  /**
   * Checks the limits, moves the file, writes its metadata and only then raises the totals. It
   * must run inside the queue, or two uploads could pass the same check and exceed a limit
   * together.
   */
  async #accept(
    project: ProjectRecord,
    received: string,
    metadata: AttachmentMetadata,
  ): Promise<UploadedAttachment> {
    const { id, batchId, relativePath, size } = metadata
    const batch = batchFolder(project, batchId)
    const usage = await this.#knownUsage(project, batchId)
    const target = join(batch, 'files', relativePath)
    if (await entryStatus(target))
      throw new AgentAttachmentError(`The folder contains duplicate file “${relativePath}”`)
    const used = usage.batches.get(batchId) ?? { bytes: 0, files: 0 }
    // With a limit of 1,000, a batch of 999 takes one more and a batch of 1,000 takes none.
    if (used.files >= MAX_ATTACHMENT_FILES)
      throw new AgentAttachmentError(`Attach at most ${countText(MAX_ATTACHMENT_FILES)} files at a time`, 413)
    if (used.bytes + size > MAX_ATTACHMENT_BATCH_BYTES)
      throw new AgentAttachmentError(
        `Attached files cannot exceed ${sizeText(MAX_ATTACHMENT_BATCH_BYTES)} in total`,
        413,
      )
    if (usage.projectBytes + size > MAX_PROJECT_BYTES)
      throw new AgentAttachmentError('Project attachments cannot exceed 10 GB', 413)

    await Promise.all(
      [dirname(target), join(batch, 'metadata')].map((folder) => mkdir(folder, { recursive: true })),
    )
    await replaceFile(received, target)
    try {
      await writeFile(metadataPath(batch, id), JSON.stringify(metadata), { flag: 'wx' })
      const now = new Date()
      // Writing in subfolders doesn't renew the batch folder's own time.
      await utimes(batch, now, now) // the age of an unclaimed batch counts from here
    } catch (error) {
      // A file without metadata could not be resolved, yet would take up its path and count
      // towards the limits.
      await rm(target, { force: true })
      throw error
    }
    usage.projectBytes += size
    usage.batches.set(batchId, { bytes: used.bytes + size, files: used.files + 1 })
    return publicAttachment(metadata)
  }

  /** A new batch triggers the clean-up and a recount. */
  async #knownUsage({ workspacePath }: ProjectRecord, batchId: string): Promise<AttachmentUsage> {
    const known = this.#usage.get(workspacePath)
    if (known?.batches.has(batchId)) return known
    const folder = join(workspacePath, AGENT_ATTACHMENTS_DIRECTORY)
    // Clean-up comes before the count, so removed batches don't weigh on the project's total.
    await removeUnclaimedBatches(folder, batchId)
    const usage = await attachmentUsage(folder)
    this.#usage.set(workspacePath, usage)
    return usage
  }
}

/** Folders that are generated, hidden from the agent or secret. */
const REFUSED_PARTS = new Set(['', '.', '..', '.git', 'node_modules', 'dist', 'build', 'out', '.env'])

/**
 * Turns backslashes into slashes and drops leading ones, then refuses the path if any part is on
 * the list: `\art\hero.png` becomes `art/hero.png`, while `a//b.txt` fails for its empty part and
 * `a/../b.txt` for the dots. Parts must match whole, so `distance` passes though `dist` doesn't.
 */
function safeRelativePath(value: string): string {
  const path = value.replaceAll('\\', '/').replace(/^\/+/, '')
  const refused = path.split('/').some((part) => REFUSED_PARTS.has(part) || part.startsWith('.env.'))
  if (refused || path.length > MAX_RELATIVE_PATH) throw new AgentAttachmentError('Invalid attachment path')
  return path
}

function isSoundPath({ relativePath, name }: AttachmentMetadata) {
  try {
    // A stored path must already be in its final form: `/a.txt` would pass the rules once its
    // slash is cut, but the result differs from what was stored.
    return safeRelativePath(relativePath) === relativePath && posix.basename(relativePath) === name
  } catch {
    return false
  }
}

async function readMetadata(path: string): Promise<AttachmentMetadata> {
  let stored: unknown
  try {
    // A missing file and broken JSON both end as 404; JSON of the wrong shape is a 500 below.
    stored = JSON.parse(await readFile(path, 'utf8'))
  } catch {
    throw new AgentAttachmentError('Attachment is no longer available', 404)
  }
  const { value } = checkMetadata(stored)
  if (!value) throw invalidStored()
  return value
}

function invalidStored() {
  return new AgentAttachmentError('Invalid stored attachment', 500)
}

function isAttachmentId(value: string) {
  return ATTACHMENT_ID.test(value)
}

function batchFolder({ workspacePath }: ProjectRecord, batchId: string) {
  return join(workspacePath, AGENT_ATTACHMENTS_DIRECTORY, batchId)
}

function metadataPath(batch: string, id: string) {
  return join(batch, 'metadata', `${id}.json`)
}

function publicAttachment(attachment: UploadedAttachment): UploadedAttachment {
  const { id, batchId } = attachment
  return { id, batchId, ...conversationAttachment(attachment) }
}

/**
 * Copies field by field, so ids, the version and the absolute path stay out. `mediaType` is left
 * off when there is none, not set to `undefined`.
 */
function conversationAttachment({
  name,
  relativePath,
  size,
  kind,
  mediaType,
}: ConversationAttachment): ConversationAttachment {
  return { name, relativePath, size, kind, ...(mediaType && { mediaType }) }
}
