/*
 * Does the packing work on a worker thread, so its synchronous file calls don't block the main
 * one. Each job lists the publishable files first, then returns their names, copies them or zips
 * them.
 */
import { closeSync, mkdirSync, openSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { PLUGIN_ARCHIVE_MAX_BYTES, PLUGIN_ARCHIVE_MAX_ENTRIES } from '#shared/plugins/plugin-package.ts'
import { READ_NO_LINK } from '../../../core/files/read-no-link.ts'
import { zipBuffers } from '../../../core/files/zip-buffers.ts'
import { serveThread } from '../../../core/threads.ts'
import { listFiles, type PublishedFile } from './list-files.ts'
import { PluginPackError } from './package-tree.ts'

/** A ZIP entry's time has no zone and yazl writes the local one, so this gives the same bytes everywhere. */
const ENTRY_TIME = { mtime: new Date(2026, 0, 1), forceDosTimestamp: true }

const work = {
  list: async (root: string) => (await listFiles(root)).map(({ name }) => name),

  async stage({ root, target }: { root: string; target: string }) {
    const files = await listFiles(root, PLUGIN_ARCHIVE_MAX_ENTRIES)
    // Summed from the listed sizes before the target is created, so a refusal leaves no folder
    // behind.
    if (files.reduce((sum, { size }) => sum + size, 0) > PLUGIN_ARCHIVE_MAX_BYTES)
      throw new PluginPackError('package is too large')
    mkdirSync(target, { recursive: true })
    for (const file of files) {
      const path = join(target, file.name)
      mkdirSync(dirname(path), { recursive: true })
      // Only executability survives: 0o700 becomes 0o755, and 0o600 becomes 0o644.
      writeFileSync(path, read(file), { mode: file.isExecutable ? 0o755 : 0o644 })
    }
  },

  async pack(root: string): Promise<{ archive: Uint8Array; files: string[] }> {
    const files = await listFiles(root)
    // Holds every file's bytes in memory at once. The leading 0o100000 in the modes marks a
    // regular file.
    const entries = files.map((file) => ({
      name: file.name,
      bytes: read(file),
      mode: file.isExecutable ? 0o100755 : 0o100644,
      ...ENTRY_TIME,
    }))
    return { archive: await zipBuffers(entries), files: files.map(({ name }) => name) }
  },
}
export type PackWork = typeof work

function read({ realPath }: PublishedFile) {
  const file = openSync(realPath, READ_NO_LINK)
  try {
    return readFileSync(file)
  } finally {
    // Reading through a descriptor doesn't close it, even when the read throws.
    closeSync(file)
  }
}

serveThread(work)
