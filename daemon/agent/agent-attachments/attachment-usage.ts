/*
 * Measures the attachment batches in a project's folder and clears out stale ones. Each direct
 * subfolder is one batch, and both jobs list batches the same way. Nothing is remembered between
 * calls: the figures come from the disk each time, and the returned object is the caller's to
 * update.
 */
import type { Dirent } from 'node:fs'
import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { ifMissing } from '../../core/files/if-missing.ts'

const UNCLAIMED_ATTACHMENT_TTL_MS = 24 * 60 * 60 * 1000

export interface AttachmentUsage {
  projectBytes: number
  batches: Map<string, { bytes: number; files: number }>
}

/** Counts the files of every batch in a project's attachments folder. */
export async function attachmentUsage(folder: string): Promise<AttachmentUsage> {
  const usage: AttachmentUsage = { projectBytes: 0, batches: new Map() }
  for (const batch of await batchesOf(folder)) {
    // Metadata, staging files and the claim marker lie outside `files`, so they don't count.
    const entries = await entriesOf(join(folder, batch, 'files'), { recursive: true })
    const files = entries.filter((entry) => entry.isFile())
    const sizes = await Promise.all(
      files.map(async ({ parentPath, name }) => (await stat(join(parentPath, name))).size),
    )
    const bytes = sizes.reduce((sum, size) => sum + size, 0)
    usage.batches.set(batch, { bytes, files: files.length })
    usage.projectBytes += bytes
  }
  return usage
}

/** Removes batches whose message was never sent. */
export async function removeUnclaimedBatches(folder: string, spared: string): Promise<void> {
  for (const batch of await batchesOf(folder)) {
    const path = join(folder, batch)
    const names = (await entriesOf(path)).map(({ name }) => name)
    // `spared` is the batch being filled, which may have no marker yet.
    if (batch === spared || names.includes('.claimed')) continue
    const { mtimeMs } = await stat(path)
    if (Date.now() - mtimeMs > UNCLAIMED_ATTACHMENT_TTL_MS) await rm(path, { recursive: true, force: true })
  }
}

async function batchesOf(folder: string): Promise<string[]> {
  const entries = await entriesOf(folder)
  // A symbolic link isn't a directory here, so a linked folder is neither counted nor removed.
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)
}

async function entriesOf(folder: string, options?: { recursive: boolean }): Promise<Dirent[]> {
  return readdir(folder, { withFileTypes: true, ...options }).catch(ifMissing([]))
}
