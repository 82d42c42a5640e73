import type { MediaModelUsage, ProjectPackageManager, ProjectTypeId } from '#shared/core/contracts.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { PreviewSettings } from '#shared/preview/preview-settings.ts'
import type { PreviewState } from '#shared/preview/preview-state.ts'
import type { PublicationRecord } from '#shared/publish/publish-v1.ts'
import type { ProjectAppearance } from './project-appearance.ts'

/** "plugin" is the workspace of a plugin being made. */
export type ProjectType = ProjectTypeId | 'plugin'

/** The project type that a plugin provides. */
export interface PluginProjectType {
  /** "publisher/name:type", as the project file names it. */
  id: string
  plugin: string
  /** "web-build": the plugin builds the web version that the preview serves. "native": no web preview. */
  preview: 'web' | 'web-build' | 'native'
}

export type MediaModelDefaults = Partial<Record<MediaModelUsage, ModelRef>>

/** The settings that travel with the project's folder. A setting that has its default is absent. */
export interface PortableSettings extends PreviewSettings {
  name: string
  /** On every "general" project, and on no other type. */
  webPreviewEnabled?: boolean
  /** Where the preview starts, from the workspace; absent for the workspace itself. */
  startupDirectory?: string
  /** The package script that starts the preview; absent for "dev". */
  startupScript?: string
  packageManager?: ProjectPackageManager
  /** The route that the preview opens; absent for "/". */
  previewPath?: string
  /** A built-in or a plugin's device; absent for "fit". */
  previewViewport?: string
  mediaModelDefaults?: MediaModelDefaults
  /** Kinds of media that the agent doesn't generate in this project. */
  mediaGenerationOff?: MediaModelUsage[]
  appearance?: ProjectAppearance
}

/** What only this installation knows of a project. */
export interface LocalFields {
  id: string
  nameSource?: 'default' | 'ai' | 'manual'
  type: ProjectType
  pluginType?: PluginProjectType
  /** Last use or change, as ISO text: the order of the project list. */
  updatedAt: string
  publication?: PublicationRecord
  /** Absent for a project made in the application. */
  origin?: 'opened' | 'imported'
  /** The first Play or message in a project that has an `origin`. */
  engagedAt?: string
  /** The plugin whose page changed what runs when the game starts, until the person's next Play or message. */
  startChangedBy?: string
}

/** A project as the service holds it in memory and serves it. Only `preview` may be replaced by others. */
export interface ProjectRecord extends PortableSettings, LocalFields {
  workspacePath: string
  /** The project's folder in the data directory. */
  storagePath: string
  /** "managed": the workspace lies in the project's storage folder. */
  workspaceLocation: 'managed' | 'external'
  workspaceAvailable: boolean
  preview: PreviewState
}
