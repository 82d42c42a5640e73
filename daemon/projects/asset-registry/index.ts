import { randomUUID } from 'node:crypto'
import { basename, extname, join } from 'node:path'
import { Compile, type Validator } from 'typebox/compile'
import { isRecord } from '#shared/core/record.ts'
import {
  MAX_ASSET_NAME_LENGTH,
  PROJECT_ASSETS_SCHEMA,
  type ProjectAsset,
  type ProjectAssets,
} from '#shared/projects/project-assets.ts'
import { ASSET_METADATA_FILE, PROJECT_DATA_DIRECTORY } from '#shared/projects/project-layout.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { readProjectText } from '../../core/files/bounded-read.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import { makeRealFolder } from '../../core/files/real-folder.ts'
import { isUnder } from '../../core/files/slash-path.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { ProjectAssetError } from '../errors.ts'
import { migrateRecords } from './migration.ts'
import { parseOldRecords } from './old-records.ts'

export type AssetMap = ProjectAssets['assets']

/** The registry can't be read; its file is left as it is. */
class RegistryProblem extends ProjectAssetError {
  constructor(message: string) {
    super(message, 409)
  }
}

const MAX_ISSUES = 8
const MAX_EXTENSION_LENGTH = 20
/** Reads wait too: the first read of an older file migrates it. */
const locks = new KeyedQueue()
let validator: Validator | undefined

/** The records of a project's media. A file that can't be read fails with 409 and is never replaced. */
export function readProjectAssets(workspace: string): Promise<ProjectAssets> {
  return locks.run(workspace, () => load(workspace))
}

/** Applies a change to the records and saves them. Does nothing and returns `undefined` when they can't be read. */
export function updateProjectAssets<T>(
  workspace: string,
  change: (assets: AssetMap) => T,
): Promise<T | undefined> {
  return locks.run(workspace, async () => {
    const registry = await load(workspace).catch((error) => {
      if (error instanceof RegistryProblem) return undefined
      throw error
    })
    return registry && save(workspace, registry, change)
  })
}

/** Records a media file under its id: a new one, or that of the record which its path already has. */
export function registerProjectAsset(workspace: string, asset: ProjectAsset) {
  return locks.run(workspace, async () => save(workspace, await load(workspace), register(asset)))
}

/** As `registerProjectAsset`, but leaves the file unrecorded when the registry can't be read. */
export function registerProjectAssetIfReadable(workspace: string, asset: ProjectAsset) {
  return updateProjectAssets(workspace, register(asset))
}

/** Updates the records after a file or folder moved. Returns false when none referred to it. */
export async function renameProjectAssets(workspace: string, from: string, to: string): Promise<boolean> {
  const renamed = await updateProjectAssets(workspace, (assets) => {
    const moved = Object.values(assets).filter(({ path }) => isUnder(path, from))
    if (moved.length === 0) return false

    for (const [id, asset] of Object.entries(assets))
      if (isUnder(asset.path, to) && !moved.includes(asset)) delete assets[id]
    for (const asset of moved) {
      if (asset.path === from && asset.name === basename(from)) asset.name = fitName(basename(to))
      asset.path = to + asset.path.slice(from.length)
    }
    return true
  })
  return renamed ?? false
}

/** Forgets the records at or under a path. */
export async function removeProjectAssets(
  workspace: string,
  path: string,
): Promise<{ ids: string[]; previews: string[] }> {
  const removed = await updateProjectAssets(workspace, (assets) => {
    const entries = Object.entries(assets).filter(([, asset]) => isUnder(asset.path, path))
    for (const [id] of entries) delete assets[id]
    return {
      ids: entries.map(([id]) => id),
      previews: entries.flatMap(([, { preview }]) => preview ?? []),
    }
  })
  return removed ?? { ids: [], previews: [] }
}

/** Gives a record the id that its file has in another project. Returns false when that is taken. */
export async function adoptAssetId(workspace: string, id: string, wanted: string): Promise<boolean> {
  const adopted = await updateProjectAssets(workspace, (assets) => {
    if (Object.hasOwn(assets, wanted)) return false
    assets[wanted] = assets[id]!
    delete assets[id]
    return true
  })
  return adopted ?? false
}

export function projectAssetAt(
  assets: AssetMap,
  path: string,
): { id: string; asset: ProjectAsset } | undefined {
  const found = Object.entries(assets).find(([, asset]) => asset.path === path)
  return found && { id: found[0], asset: found[1] }
}

function register(record: ProjectAsset) {
  return (assets: AssetMap) => {
    const existing = projectAssetAt(assets, record.path)
    const id = existing?.id ?? randomUUID()
    const name = existing?.asset.name ?? fitName(record.name)
    const asset = { ...existing?.asset, ...record, name }
    assets[id] = asset
    return { id, asset }
  }
}

/** A name that is too long keeps its extension and as much of its start as fits. */
export function fitName(name: string): string {
  const characters = Array.from(name)
  if (characters.length <= MAX_ASSET_NAME_LENGTH) return name
  const extension = Array.from(extname(name)).slice(0, MAX_EXTENSION_LENGTH)
  return [...characters.slice(0, MAX_ASSET_NAME_LENGTH - extension.length), ...extension].join('')
}

async function load(workspace: string): Promise<ProjectAssets> {
  const file = join(workspace, ASSET_METADATA_FILE)
  const text = await readProjectText(file).catch((error) => {
    if (isMissing(error)) return undefined
    throw new RegistryProblem(`${file} can't be read: ${error.message}`)
  })
  const value = text === undefined ? undefined : parse(file, text)
  if (isRecord(value) && value.version === 2) {
    const issues = problems(value)
    if (issues.length > 0) throw new RegistryProblem(`${file}: ${issues.slice(0, MAX_ISSUES).join('; ')}`)
    return value as ProjectAssets
  }

  return moveOldRecords(workspace, file, value)
}

async function moveOldRecords(workspace: string, file: string, value: unknown): Promise<ProjectAssets> {
  const old = parseOldRecords(value)
  if (value !== undefined && !old)
    throw new RegistryProblem(
      `${file} is from another version of Brivalto or damaged, so it is left as it is.`,
    )

  const unmoved = `canvas/assets.json can't be moved into ${file}`
  const { assets, finish } = await migrateRecords(workspace, old).catch((error: Error) => {
    throw new RegistryProblem(`${unmoved}: ${error.message}. Both files are left as they are.`)
  })
  const registry: ProjectAssets = { version: 2, assets }
  if (problems(registry).length > 0) throw new RegistryProblem(`${unmoved}. Both files are left as they are.`)
  if (finish) {
    await write(workspace, registry)
    await finish()
  }
  return registry
}

function parse(file: string, text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new RegistryProblem(`${file}: invalid JSON`)
  }
}

function problems(registry: unknown): string[] {
  validator ??= Compile(PROJECT_ASSETS_SCHEMA)
  if (validator.Check(registry)) return []
  return validator.Errors(registry).map(({ instancePath, message }) => `${instancePath || '/'}: ${message}`)
}

async function save<T>(
  workspace: string,
  registry: ProjectAssets,
  change: (assets: AssetMap) => T,
): Promise<T> {
  const before = JSON.stringify(registry)
  const result = change(registry.assets)
  if (JSON.stringify(registry) === before) return result

  const [problem] = problems(registry)
  if (problem) {
    const file = join(workspace, ASSET_METADATA_FILE)
    throw new ProjectAssetError(`${file} can't take this change, so it isn't saved: ${problem}`, 409)
  }
  await write(workspace, registry)
  return result
}

async function write(workspace: string, registry: ProjectAssets) {
  const folder = join(workspace, PROJECT_DATA_DIRECTORY)
  if (!(await makeRealFolder(folder))) throw new Error(`Unsafe asset metadata path: ${folder}`)
  const text = `${JSON.stringify(registry, null, 2)}\n`
  await writeFileAtomic(join(workspace, ASSET_METADATA_FILE), text, { mode: 0o666 })
}
