import Type from 'typebox'
import type { Bytes } from '#shared/core/route-content.ts'

/** What a change is shown as in a project's plugin changes. */
export interface PluginAction {
  /** A plugin's id, a draft's, or "brivalto/tuning". */
  plugin: string
  /** The kind of operation, such as "files:write" or "command:export". */
  action: string
  title: string
  /** Whoever made the change follows it already, so open editors are not reloaded. */
  inPlace?: boolean
}

/** One undoable change that a plugin made to a project's files outside a turn. */
export interface PluginChangeEntry extends PluginAction {
  id: string
  /** The snapshots around the change. */
  before: string
  after: string
  changed: string[]
  at: string
  /** The operation's error message, when it failed after changing files. */
  failed?: string
  /** Recorded after an interruption, so `changed` may include other edits. */
  late?: true
  undone?: true
}

export interface ListedPluginChange extends PluginChangeEntry {
  /** The change's file history was cleared, so it can't be undone. */
  cleared?: true
  /** The change was made, but which files it touched isn't known yet. */
  unrecorded?: true
}

export interface PluginFileEntry {
  /** From the page's root, with "/" between names. */
  path: string
  kind: 'file' | 'folder'
  size?: number
  modified: string
  /** The content type of a known media extension. */
  mediaType?: string
}

export interface PluginFileListing {
  entries: PluginFileEntry[]
  truncated: boolean
}

const closed = { additionalProperties: false }
const Path = Type.String({ minLength: 1, maxLength: 1000 })

/** `path` is optional here because the routes refuse a missing one with a sentence of their own. */
export const PluginFileQuery = Type.Object({ path: Type.Optional(Type.String()) })
export const PluginListQuery = Type.Object({
  path: Type.Optional(Type.String()),
  recursive: Type.Optional(Type.String()),
})
export const PluginFolderBody = Type.Object({ path: Path }, closed)
export const PluginMoveBody = Type.Object({ from: Path, to: Path }, closed)
export const PluginStorageParams = Type.Object({ key: Type.String({ pattern: '^[A-Za-z0-9._-]{1,100}$' }) })
export const PluginStorageBody = Type.Object({ value: Type.Unknown() })

/** What plugins keep and change in a project. File requests name their panel in the header `x-plugin-panel`. */
export interface PluginFilesApi {
  /** `recursive` is on when it is "true". */
  'GET /projects/:projectId/plugin-files/:publisher/:name': {
    query: Type.Static<typeof PluginListQuery>
    answer: PluginFileListing
  }
  'GET /projects/:projectId/plugin-files/:publisher/:name/content': { query: { path: string }; answer: Bytes }
  /** This and the next two answer with the normalised path. */
  'PUT /projects/:projectId/plugin-files/:publisher/:name/content': {
    query: { path: string }
    body: Bytes
    answer: { value: string }
  }
  'POST /projects/:projectId/plugin-files/:publisher/:name/folder': {
    body: Type.Static<typeof PluginFolderBody>
    answer: { value: string }
  }
  'POST /projects/:projectId/plugin-files/:publisher/:name/move': {
    body: Type.Static<typeof PluginMoveBody>
    answer: { value: string }
  }
  'DELETE /projects/:projectId/plugin-files/:publisher/:name': {
    query: { path: string }
    answer: { value: null }
  }

  /** `null` stands for a key that isn't set, both ways. */
  'GET /projects/:projectId/plugin-storage/:publisher/:name/:key': { answer: { value: unknown } }
  'PUT /projects/:projectId/plugin-storage/:publisher/:name/:key': {
    body: Type.Static<typeof PluginStorageBody>
  }

  /** Newest first. */
  'GET /projects/:projectId/plugin-changes': { answer: ListedPluginChange[] }
  /** A 409 carries `conflicts` when files of the change were changed again. */
  'POST /projects/:projectId/plugin-changes/:changeId/undo': { answer: PluginChangeEntry }

  /** Copies the installed plugin into the project; `path` is the copy's folder there. */
  'POST /projects/:projectId/plugins/:publisher/:name/fork': { answer: { path: string; version: string } }
  'DELETE /projects/:projectId/plugins/:publisher/:name/fork': object
}
