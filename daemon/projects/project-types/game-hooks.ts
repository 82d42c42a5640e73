import { isRecord } from '#shared/core/record.ts'
import type { ManifestProjectType } from '#shared/plugins/manifest/contributions-schema.ts'
import { WEB_BUILD_TIMEOUT_MS } from './plugin-types.ts'
import { contributionOf, type TypePlugins } from './plugins.ts'

/** A game that runs outside the application, through the plugin of its type. */
export interface ProjectGameUse {
  /** The project's type, "publisher/name:type". */
  provider: string
  version: string
  /** What the agent may do with the game. */
  spec: GameUseSpec
}

export type GameUseSpec = NonNullable<ManifestProjectType['gameUse']>
export type ProjectGameHooks = ReturnType<typeof projectGameHooks>

/** Recording frames may take as long as a build. */
const CAPTURE_FRAME_TIMEOUT_MS = WEB_BUILD_TIMEOUT_MS

export async function projectGameUse(
  folder: string,
  services: TypePlugins,
): Promise<ProjectGameUse | undefined> {
  await services.ready
  const resolved = await services.resolve(folder).catch(() => undefined)
  if (!resolved?.ok || !resolved.file || !resolved.typeReady) return undefined
  const { type: provider } = resolved.file
  const plugin = resolved.plugins.find(({ providesType }) => providesType)?.entry
  const type = contributionOf(plugin, provider)
  if (!plugin || type?.preview !== 'native' || !type.gameUse) return undefined
  return { provider, version: plugin.version, spec: type.gameUse }
}

/** How a running game is reached, for as long as its plugin stays the same. */
export function projectGameHooks(
  folder: string,
  services: TypePlugins,
  { provider, version }: Pick<ProjectGameUse, 'provider' | 'version'>,
) {
  const { native } = services
  return {
    call(input: unknown, signal: AbortSignal): Promise<unknown> {
      const isCapture = isRecord(input) && input.operation === 'captureFrame'
      const timeoutMs = isCapture ? CAPTURE_FRAME_TIMEOUT_MS : undefined
      return native.projectTypeHook(provider, 'gameUse', { folder, input, signal, timeoutMs })
    },
    generation: () => native.hostGeneration(folder),
    hold: () => native.holdHost(folder),
    /** `undefined` once the plugin was replaced by another version, which has sessions of its own. */
    async current(): Promise<GameUseSpec | undefined> {
      const now = await projectGameUse(folder, services)
      return now?.provider === provider && now.version === version ? now.spec : undefined
    },
  }
}
