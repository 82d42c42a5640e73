import type { ToolId } from '#shared/core/contracts.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { ProjectModel3D } from '#shared/projects/project-assets.ts'
import type { AudioCompanion } from './audio/audio.ts'

export interface ToolRunFile {
  /** Inside the run's folder. */
  name: string
  mediaType: string
  /** The name to save it under in a project. */
  title?: string
  /** Only in audio runs. */
  role?: 'audio' | 'metadata'
  model3d?: ProjectModel3D
  audio?: AudioCompanion
  /** The project asset that it was saved as. */
  assetId?: string
}

/** What one plugin changed of an image request before it was generated. */
export interface PluginChange {
  plugin: string
  version: string
  fields: string[]
}

/** A finished media generation. Its prompts and `pluginChanges` are present when plugins changed the request. */
export interface ToolRun {
  id: string
  toolId: ToolId
  model?: ModelRef
  createdAt: string
  files: ToolRunFile[]
  /** Says what the provider didn't add to a result that is usable without it. */
  missing?: string
  prompt?: string
  requestedPrompt?: string
  pluginChanges?: PluginChange[]
}

/** The file that is saved into a project. An audio run also lists its companion. */
export function runOutput({ files }: ToolRun): ToolRunFile | undefined {
  return files.find(({ role }) => role === 'audio') ?? files[0]
}
