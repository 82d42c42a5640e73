import { accessSync, closeSync, constants, lstatSync, openSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { PROJECT_SETTINGS_FILE } from '#shared/projects/project-layout.ts'
import { compressArchiveFile } from '../../core/files/archive-compression.ts'
import { isDenied, isMissing } from '../../core/files/if-missing.ts'
import { changedFile, ZipWriter } from '../../core/files/zip-writer.ts'
import { isStopped, serveThread, type StopFlag } from '../../core/threads.ts'
import { readOwnBuildFolders } from '../workspace/own-build-folders.ts'
import type { ArchiveLimits } from './archive-error.ts'
import { projectArchiveExclusion } from './archive-paths.ts'

interface PackRequest {
  workspace: string
  /** The text of the archive's settings file. */
  settings: string
  /** Files of the data folder that are exported although their folder isn't. */
  extraFiles: string[]
  archive: string
  limits: ArchiveLimits
  stop: StopFlag
}

class TooLarge extends Error {}
class Stopped extends Error {}

const SETTINGS_FILE_MODE = 0o100664
const byName = new Intl.Collator().compare

/** Returns the folders and files that this account may not read. */
async function pack(request: PackRequest): Promise<string[]> {
  const { workspace, settings, extraFiles, archive, limits, stop } = request
  const leftOut: string[] = []
  const isExcluded = projectArchiveExclusion(await readOwnBuildFolders(workspace))
  const paths = listFiles({ workspace, isExcluded, leftOut }).filter((path) => path !== PROJECT_SETTINGS_FILE)
  paths.push(...extraFiles)
  if (paths.length + 1 > limits.maxEntries) throw new TooLarge()

  const statusOf = (path: string) => {
    const status = lstatSync(join(workspace, path), { throwIfNoEntry: false })
    if (!status) throw changedFile(path)
    return status
  }
  let total = Buffer.byteLength(settings)
  for (const path of paths) {
    total += statusOf(path).size
    if (total > limits.maxBytes) throw new TooLarge()
  }

  const output = openSync(archive, 'wx', 0o600)
  try {
    const zip = new ZipWriter(output, (length) => {
      if (length > limits.maxBytes) throw new TooLarge()
      if (isStopped(stop)) throw new Stopped()
    })
    zip.addText({ path: PROJECT_SETTINGS_FILE, mode: SETTINGS_FILE_MODE, compress: true }, settings)
    for (const path of paths) {
      const { size, mode } = statusOf(path) // again, since the game may have written its log meanwhile
      zip.addFile({ path, mode, compress: compressArchiveFile(path) }, join(workspace, path), size)
    }
    zip.end()
  } finally {
    closeSync(output)
  }
  return leftOut
}

interface Listing {
  workspace: string
  isExcluded: (path: string) => boolean
  /** Gets what this account may not read. */
  leftOut: string[]
}

/** The regular files to export, sorted by name within each folder. Links are neither followed nor included. */
function listFiles(listing: Listing, folder = ''): string[] {
  const { workspace, isExcluded, leftOut } = listing
  const entries = readdirSync(join(workspace, folder), { withFileTypes: true })
  return entries
    .sort((a, b) => byName(a.name, b.name))
    .flatMap((entry) => {
      const path = folder ? `${folder}/${entry.name}` : entry.name
      if (isExcluded(path)) return []
      try {
        if (entry.isDirectory()) return listFiles(listing, path)
        if (!entry.isFile()) return []
        accessSync(join(workspace, path), constants.R_OK)
      } catch (error) {
        if (isDenied(error)) leftOut.push(path)
        else if (!isMissing(error)) throw error // it may have gone meanwhile
        return []
      }
      return [path]
    })
}

const work = {
  /** Packs a project's folder into a new file. */
  async pack(request: PackRequest): Promise<{ leftOut: string[] } | 'too-large' | 'stopped'> {
    try {
      return { leftOut: await pack(request) }
    } catch (error) {
      if (error instanceof TooLarge) return 'too-large'
      if (error instanceof Stopped) return 'stopped'
      throw error
    }
  },
}

export type PackWork = typeof work

serveThread(work)
