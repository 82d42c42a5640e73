import type { PluginProjectType, ProjectType } from './project-record.ts'

/** A type that a new project can have. */
export interface ProjectTypeOption {
  /** "general", or "publisher/name:type" of a plugin. */
  id: string
  title: string
  description?: string
  preview?: PluginProjectType['preview']
  plugin?: { id: string; version: string; icon?: string; revision: string }
  /** The type has a picture. */
  cover?: true
  /** What fills a new project: files of the plugin, or its code. */
  creates: 'template' | 'hook'
  /** What the plugin asks for and wasn't allowed yet. */
  asks?: string[]
}

/** The type as a project's record keeps it. */
export interface ProjectKind {
  kind: ProjectType
  pluginType?: PluginProjectType
}
