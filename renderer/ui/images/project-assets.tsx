/*
 * Lets components find a project's asset by id or by path. `projectAssetLookupMap` builds the map
 * by id, the provider derives the map by path from it, and `useAssetLookup` turns a reference into
 * the project and file to load.
 */
import { createContext, use, useMemo, type ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import './texts.ts'

/** Where an asset's file is, or why it can't be shown. */
interface AssetLookupEntry {
  projectId: string
  path: string
  name: string
  revision: number
  size?: number
  error?: string
}
type AssetLookupMap = ReadonlyMap<string, AssetLookupEntry>

interface Asset {
  id: string
  path: string
  name: string
  createdAt: string
  size?: number
}
interface UnavailableAsset {
  id: string
  path: string
  name: string
  status: string
}

interface AssetLookup {
  byId: AssetLookupMap
  byPath: AssetLookupMap
}
/**
 * Without a provider both maps are empty, so paths pass through unchanged and asset ids find
 * nothing.
 */
const AssetLookupContext = createContext<AssetLookup>({ byId: new Map(), byPath: new Map() })

/** A project's assets by id. An "unavailable" entry wins over an available one. */
export function projectAssetLookupMap(
  projectId: string,
  assets: readonly Asset[],
  unavailable: readonly UnavailableAsset[] = [],
): AssetLookupMap {
  const available = assets.map(({ id, path, name, createdAt, size }) => ({
    id,
    entry: { projectId, path, name, revision: Date.parse(createdAt), size },
  }))
  const missing = unavailable.map(({ id, path, name, status }) => ({
    id,
    entry: {
      projectId,
      path,
      name,
      revision: 0,
      error: t(status === 'missing' ? 'assets.fileMissing' : 'assets.fileUnavailable', { path }),
    },
  }))
  // The later entry wins for a repeated id, so `missing` has to come last.
  return new Map([...available, ...missing].map(({ id, entry }) => [id, entry]))
}

export function AssetLookupProvider({ assets, children }: { assets: AssetLookupMap; children: ReactNode }) {
  // Rebuilt only for a new map object, so changing `assets` in place would leave `byPath` stale.
  const lookup = useMemo(() => {
    const byPath = new Map([...assets.values()].map((entry) => [pathKey(entry.projectId, entry.path), entry]))
    return { byId: assets, byPath }
  }, [assets])
  return <AssetLookupContext value={lookup}>{children}</AssetLookupContext>
}

export function useAssetLookupById(): AssetLookupMap {
  return use(AssetLookupContext).byId
}

/** The file to load. An asset id that nobody knows has no project, so that nothing loads. */
export function useAssetLookup(projectId: string | undefined, path: string, assetId?: string) {
  const { byId, byPath } = use(AssetLookupContext)
  // A given id decides alone: if it is unknown, the path isn't tried.
  const local = assetId ? byId.get(assetId) : projectId ? byPath.get(pathKey(projectId, path)) : undefined
  if (local) return { projectId: local.projectId, filePath: local.path, local }
  return { projectId: assetId ? undefined : projectId, filePath: path, local }
}

function pathKey(projectId: string, path: string) {
  // JSON keeps the two parts apart: plain joining with a slash would make 'a' + 'b/c' equal 'a/b'
  // + 'c'.
  return JSON.stringify([projectId, path])
}
