import type { PublishContents, SizedPath } from '#shared/publish/published-game.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import { PublishError } from '../errors.ts'
import { gameAddresses, measureGameFiles, leftOutOf } from './archive.ts'
import {
  assertBuildable,
  builtOutput,
  hasPage,
  isPlayedAsItIs,
  readPackageJson,
  sourceFolder,
  type GameProject,
} from './game-build.ts'
import { isOnThisComputer, readGameManifest } from './game-manifest.ts'
import { hasPathRoutes } from './path-routes.ts'

export const PUBLISH_CONTENTS_LISTED = 8
const PENDING: PublishContents = { source: 'pending', bytes: 0, files: 0, folders: [], largest: [] }

/** What publishing would pack, from a static game's files or the last build. It runs no build. */
export async function publishContents(project: GameProject): Promise<PublishContents> {
  assertBuildable(project)
  try {
    const root = await sourceFolder(project)
    const manifest = await readPackageJson(root)
    if (isPlayedAsItIs(manifest, project))
      return (await hasPage(root)) ? await summarize(root, root) : PENDING
    const output = await builtOutput(root)
    const contents = output ? await summarize(root, output) : PENDING
    return (await hasPathRoutes(root, manifest)) ? { ...contents, hasPathRoutes: true } : contents
  } catch (error) {
    if (error instanceof PublishError || isMissing(error)) return PENDING
    throw error
  }
}

async function summarize(source: string, folder: string): Promise<PublishContents> {
  const isBuilt = source !== folder
  const [files, leftOut, { rootAddress, opensFromFolder }, sdk] = await Promise.all([
    measureGameFiles(folder),
    leftOutOf(folder),
    gameAddresses({ folder, isBuilt, isExport: true }),
    readGameManifest(folder, isBuilt).catch(() => undefined), // the build says what is wrong with it
  ])
  const groups = Map.groupBy(files, ({ path }) => path.replace(/\/.*/s, '/'))
  const folders = [...groups].map(([path, members]) => ({ path, bytes: totalBytes(members) }))
  return {
    source: isBuilt ? 'build' : 'files',
    bytes: totalBytes(files),
    files: files.length,
    folders: largest(folders),
    largest: largest(files),
    ...(leftOut.length > 0 && { leftOut: leftOut.slice(0, PUBLISH_CONTENTS_LISTED) }),
    ...(rootAddress && { rootAddress }),
    ...(opensFromFolder && !rootAddress && { opensFromFolder }),
    ...(isOnThisComputer(sdk?.manifest?.multiplayer) && { hasLocalRooms: true }),
  }
}

function totalBytes(files: SizedPath[]) {
  return files.reduce((sum, { bytes }) => sum + bytes, 0)
}

function largest(entries: SizedPath[]) {
  return entries
    .toSorted((a, b) => b.bytes - a.bytes || a.path.localeCompare(b.path))
    .slice(0, PUBLISH_CONTENTS_LISTED)
}
