import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import type { ManifestProjectType } from '#shared/plugins/manifest/contributions-schema.ts'
import type { PluginProjectType } from '#shared/projects/project-record.ts'

// What project types use of the plugins: their packages, what the person allowed them, and their code.

/** A type of project as a plugin's manifest describes it. */
export interface TypeContribution {
  /** Within the plugin. */
  id: string
  title: string
  description?: string
  cover?: string
  /** A folder of the package that a new project begins with. */
  template?: string
  /** Files that every project of this type has. */
  recognize?: { files: string[] }
  preview: PluginProjectType['preview']
  /** What the agent may do with a game that runs outside the application. */
  gameUse?: ManifestProjectType['gameUse']
}

export interface TypePlugin {
  id: string
  version: string
  /** The package's folder. */
  root: string
  digest: string
  manifest: {
    displayName?: string
    icon?: string
    entrypoints?: { native?: string }
    contributes?: { projectTypes?: TypeContribution[] }
  }
}

interface HookCall {
  folder: string
  input?: unknown
  signal?: AbortSignal
  onProgress?: (message: string) => void
  timeoutMs?: number
}

export interface TypePlugins {
  /** Resolves once the installed plugins are known. */
  ready: Promise<unknown>
  index: {
    /** By id, the newest version of each first. */
    entries(): readonly TypePlugin[]
    get(id: string, version?: string): TypePlugin | undefined
  }
  isEnabled(id: string): boolean
  /** What the plugin asks for and the person hasn't allowed. */
  missingGrants(plugin: TypePlugin): string[]
  localize(plugin: TypePlugin, text: string, locale: InterfaceLocale): string
  /** Writes a new project's file with its type and plugins, and grants those plugins what they ask for. */
  createProjectPlugins(project: {
    folder: string
    type: string
    plugins: Record<string, string>
  }): Promise<unknown>
  /** The copy that a project brings along. */
  carried(folder: string, id: string): Promise<TypePlugin | undefined>
  resolve(folder: string): Promise<ResolvedPlugins>
  /** Announces that the folder's plugins have changed. */
  changed(folder: string): void
  native: {
    projectTypeHook(
      type: string,
      hook: 'createProject' | 'buildWeb' | 'gameUse',
      call: HookCall,
    ): Promise<unknown>
    /** Changes whenever the project's plugin host restarts. */
    hostGeneration(folder: string): Promise<number | undefined>
    /** Keeps the project's host running until the result is called. */
    holdHost(folder: string): Promise<(() => void) | undefined>
  }
}

export interface ResolvedPlugin {
  id: string
  providesType?: boolean
  status: string
  entry?: TypePlugin
}

type ResolvedPlugins =
  | { ok: false }
  | { ok: true; file?: { type: string }; typeReady: boolean; plugins: ResolvedPlugin[] }

/** A plugin's own type by the name that a project file gives it, "publisher/name:type". */
export function contributionOf(plugin: TypePlugin | undefined, type: string): TypeContribution | undefined {
  return plugin?.manifest.contributes?.projectTypes?.find(({ id }) => `${plugin.id}:${id}` === type)
}
