/*
 * Collects the package.json of an install folder and those of its workspace members. Patterns come
 * from pnpm-workspace.yaml or else from the `workspaces` of the folder's own manifest; they are
 * cleaned up, expanded with `glob`, and each match is checked by its real path before it is read.
 * Nothing is cached or written.
 */
import { glob, realpath } from 'node:fs/promises'
import { dirname, isAbsolute, join, matchesGlob, relative } from 'node:path'
import { isRecord } from '#shared/core/record.ts'
import { readProjectText } from '../../core/files/bounded-read.ts'
import { isInside } from '../../core/files/contained-path.ts'
import { ifMissing, isMissing } from '../../core/files/if-missing.ts'

export interface Manifest {
  /** From the install folder; "" for the folder itself. */
  path: string
  content: Record<string, unknown>
}

/**
 * Matches whole names, apart from the leading dot: `dist` is skipped, `distribution` isn't.
 */
const UNUSED_FOLDER = /^\.|^(?:node_modules|dist|build)$/

/** The package.json of a folder and of every package that its workspaces name, in the order of their paths. */
export async function readManifests(folder: string): Promise<Manifest[]> {
  const pnpm = await readProjectText(join(folder, 'pnpm-workspace.yaml')).catch(ifMissing(undefined))
  // A missing package.json counts as empty only beside a pnpm-workspace.yaml. Otherwise, and for
  // broken JSON, the caller gets the error.
  const own: Record<string, unknown> = await readManifest(join(folder, 'package.json')).catch((error) => {
    if (isMissing(error) && pnpm !== undefined) return {}
    throw error
  })
  // Few projects have such a file, so its parser is loaded with the first.
  const declared: unknown = pnpm === undefined ? undefined : (await import('yaml')).parse(pnpm)
  // The list of pnpm comes first. `workspaces` may be an array or an object with a `packages`
  // array.
  const patterns =
    packageList(declared) ?? (Array.isArray(own.workspaces) ? own.workspaces : packageList(own.workspaces))
  const names = (patterns ?? []).filter((item) => typeof item === 'string')
  const members = await findMembers(folder, names)
  return [{ path: '', content: own }, ...members]
}

function packageList(value: unknown): unknown[] | undefined {
  return isRecord(value) && Array.isArray(value.packages) ? value.packages : undefined
}

async function findMembers(folder: string, patterns: string[]): Promise<Manifest[]> {
  const trimmed = patterns.map((pattern) => pattern.replace(/\/$/, '').replace(/^(!?)\.\//, '$1'))
  const excluded = trimmed.filter((pattern) => pattern.startsWith('!')).map((pattern) => pattern.slice(1))
  const included = trimmed.filter(
    (pattern) => !pattern.startsWith('!') && !isAbsolute(pattern) && !pattern.split(/[\\/]/).includes('..'),
  )
  if (included.length === 0) return []

  const found = glob(
    included.map((pattern) => `${pattern}/package.json`),
    { cwd: folder, exclude: isUnused },
  )
  const root = await realpath(folder)
  const members = new Map<string, Manifest>()
  for await (const match of found) {
    const isExcluded = excluded.some(
      (pattern) => matchesGlob(match, pattern) || matchesGlob(match, `${pattern}/**`),
    )
    if (isExcluded || isUnused(match)) continue
    const real = await realpath(join(folder, match)).catch(ifMissing(undefined))
    // Links are resolved first, so a member that leads out of the folder, or back to the folder
    // itself, is dropped.
    if (real === undefined || !isInside(real, root) || dirname(real) === root) continue
    const content = await readManifest(real).catch(ifMissing(undefined))
    const path = relative(root, dirname(real))
    // Keyed by real path, so a package found by two patterns or through a link is listed once.
    if (content) members.set(path, { path, content })
  }
  return [...members.values()].sort((a, b) => (a.path < b.path ? -1 : 1))
}

function isUnused(path: string) {
  return path.split(/[\\/]/).some((name) => UNUSED_FOLDER.test(name))
}

async function readManifest(path: string): Promise<Record<string, unknown>> {
  const manifest: unknown = JSON.parse(await readProjectText(path))
  if (!isRecord(manifest)) throw new Error(`${path} is not a JSON object`)
  return manifest
}
