import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { ifMissing } from '../../core/files/if-missing.ts'

/** File names with their texts, unchecked. */
export type SdkFiles = Record<string, unknown>

export interface SdkResources {
  sdk: SdkFiles
  /** By adapter id. */
  games: Record<string, SdkFiles>
}

const GUIDES = {
  MULTIPLAYER_WORKSPACE_GUIDE: 'multiplayer.md',
  SDK_WORKSPACE_GUIDE: 'sdk.md',
  CLOUD_SAVES_GUIDE: 'saves.md',
}
const PACKAGE = new URL('../../../packages/game-sdk/', import.meta.url)
const PACKAGED_RESOURCES = new URL('../../../dist/multiplayer-sdk/resources.json', import.meta.url)

let loading: Promise<SdkResources> | undefined

/** The files that a game carries. They come with a packaged application, and are otherwise built once from source. */
export function multiplayerSdkResources(): Promise<SdkResources> {
  loading ??= loadResources().catch((error: unknown) => {
    loading = undefined
    throw error
  })
  return loading
}

/** The agent's guide for a game with rooms, or for one without. */
export async function workspaceGuide(first: 'MULTIPLAYER_WORKSPACE_GUIDE' | 'SDK_WORKSPACE_GUIDE') {
  const files = [GUIDES[first], GUIDES.CLOUD_SAVES_GUIDE].map((name) => new URL(`guides/${name}`, PACKAGE))
  return (await Promise.all(files.map((file) => readFile(file, 'utf8')))).join('\n')
}

async function loadResources() {
  const text = (await readFile(PACKAGED_RESOURCES, 'utf8').catch(ifMissing(undefined))) ?? (await build())
  return JSON.parse(text) as SdkResources
}

/** In a process of its own: the service shouldn't keep the bundler in memory. */
async function build() {
  const script = fileURLToPath(new URL('build.ts', PACKAGE))
  const options = { env: { ELECTRON_RUN_AS_NODE: '1' }, maxBuffer: 16 * 1024 * 1024, windowsHide: true }
  return (await promisify(execFile)(process.execPath, [script], options)).stdout
}
