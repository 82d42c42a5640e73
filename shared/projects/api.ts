/*
 * Describes the routes for projects, their files, appearance and settings, and for project types
 * and examples. The schemas state what a JSON body or a query may hold, with limits on length and
 * range, and the static type of each is derived from it under the same name. ProjectsApi then ties
 * these types to a method and path, together with the answer. It has no run-time part, so adding
 * an entry describes a route but doesn't serve it.
 */
import Type from 'typebox'
import type { LocaleQuery } from '#shared/core/api.ts'
import {
  PLUGIN_PREVIEW_DEVICE_PATTERN,
  PREVIEW_VIEWPORTS,
  PROJECT_PACKAGE_MANAGERS,
  PROJECT_TYPE_IDS,
} from '#shared/core/contracts.ts'
import type { Bytes } from '#shared/core/route-content.ts'
import { ModelRef } from '#shared/models/model-ref-schema.ts'
import { PREVIEW_MODES } from '#shared/preview/preview-settings.ts'
import { EXAMPLE_ID_PATTERN, type ExampleSummary } from './examples.ts'
import type { ActivitySnapshot } from './project-activity.ts'
import { PROJECT_ICONS, PROJECT_TONES } from './project-appearance.ts'
import { MAX_ASSET_NAME_LENGTH } from './project-assets.ts'
import type { ProjectRecord } from './project-record.ts'
import type { ProjectTypeOption } from './project-types.ts'
import type { WorkspaceFile, WorkspaceFileContent } from './workspace-files.ts'
import type { WorkspaceGitChanges, WorkspaceGitFile } from './workspace-git.ts'

/**
 * Passed to the object schemas below, so that a request with a property they don't name is
 * invalid.
 */
const closed = { additionalProperties: false }
/**
 * Both limits are included. A minimum of 1 refuses an empty text but lets one of spaces through.
 */
const text = (minLength: number, maxLength: number) => Type.String({ minLength, maxLength })

/**
 * Every field is optional, so an empty object is valid. The schema also doesn't rule out
 * combinations, such as an example together with a workspace path; which field wins isn't settled
 * here.
 */
export const NewProject = Type.Object(
  {
    name: Type.Optional(Type.String({ maxLength: 200 })),
    type: Type.Optional(Type.Enum([...PROJECT_TYPE_IDS])),
    exampleId: Type.Optional(Type.String({ maxLength: 80, pattern: EXAMPLE_ID_PATTERN })),
    /** An existing folder, which may already be a project's. */
    workspacePath: Type.Optional(text(1, 4096)),
    pluginId: Type.Optional(text(1, 512)),
    /** A plugin's type, "publisher/name:type". */
    projectType: Type.Optional(text(1, 512)),
  },
  closed,
)
/**
 * TypeScript keeps types and values apart, so the schema and its type can share a name and one
 * import brings both.
 */
export type NewProject = Type.Static<typeof NewProject>

export const ProjectFolder = Type.Object({ workspacePath: Type.String({ minLength: 1 }) }, closed)
export type ProjectFolder = Type.Static<typeof ProjectFolder>

/**
 * Renaming needs a name of at least one character, whereas NewProject may leave it out.
 */
export const ProjectName = Type.Object({ name: text(1, 200) }, closed)
export type ProjectName = Type.Static<typeof ProjectName>

/**
 * Each field can be sent alone. The tone is an index that starts at 0, hence the maximum of one
 * less than PROJECT_TONES: a count of 8 would allow 0 to 7. The cover accepts a single word here,
 * since pictures go through the cover route as bytes.
 */
export const AppearanceUpdate = Type.Object(
  {
    icon: Type.Optional(Type.Enum([...PROJECT_ICONS])),
    tone: Type.Optional(Type.Integer({ minimum: 0, maximum: PROJECT_TONES - 1 })),
    cover: Type.Optional(Type.Literal('template')),
  },
  closed,
)
export type AppearanceUpdate = Type.Static<typeof AppearanceUpdate>

/**
 * Directory, script, path and viewport are required, and the rest may be left out. The limits of
 * the preview fields repeat those in preview-settings.ts, such as 20 arguments of 500 characters
 * and ports from 1024 to 65535, so a change belongs in both places. This schema doesn't know two
 * rules that validatePreviewSettings has: that commands and arguments hold no line breaks, and
 * that the mode "command" needs a command.
 */
export const RunSettings = Type.Object(
  {
    startupDirectory: text(1, 1000),
    startupScript: text(1, 200),
    packageManager: Type.Optional(Type.Enum([...PROJECT_PACKAGE_MANAGERS])),
    previewPath: Type.String({ maxLength: 1000 }),
    previewViewport: Type.Union([
      Type.Enum([...PREVIEW_VIEWPORTS]),
      Type.String({ maxLength: 200, pattern: PLUGIN_PREVIEW_DEVICE_PATTERN }),
    ]),
    webPreviewEnabled: Type.Optional(Type.Boolean()),
    previewAutoStart: Type.Optional(Type.Boolean()),
    previewMode: Type.Optional(Type.Enum([...PREVIEW_MODES])),
    previewCommand: Type.Optional(Type.String({ maxLength: 2000 })),
    previewArguments: Type.Optional(Type.Array(Type.String({ maxLength: 500 }), { maxItems: 20 })),
    previewPort: Type.Optional(Type.Integer({ minimum: 1024, maximum: 65_535 })),
    previewIdleMinutes: Type.Optional(Type.Integer({ minimum: 0, maximum: 60 })),
  },
  closed,
)
export type RunSettings = Type.Static<typeof RunSettings>

/** By media usage. A usage that is left out follows the application's choice. */
export const GenerationModels = Type.Record(Type.String(), Type.Union([ModelRef, Type.Literal('off')]))
/**
 * The schema accepts any text as a usage, so a misspelt one passes here. "off" is a choice of its
 * own and differs from leaving the usage out.
 */
export type GenerationModels = Type.Static<typeof GenerationModels>

/** "auto": the cover is a picture of the running game. */
export type CoverMode = 'auto' | 'custom'

/** Names one file or asset of a workspace. */
export const PathQuery = Type.Object({ path: text(1, 1000) }, closed)
export type PathQuery = Type.Static<typeof PathQuery>

/**
 * The name and its folder travel separately, and the answer returns the joined path. Without a
 * parent, the schema still accepts the entry.
 */
export const NewEntry = Type.Object(
  {
    parent: Type.Optional(Type.String({ maxLength: 1000 })),
    name: text(1, 200),
    kind: Type.Enum(['file', 'folder']),
  },
  closed,
)
export type NewEntry = Type.Static<typeof NewEntry>

/**
 * Serves the renaming of both files and assets. The query says which entry is meant and this body
 * holds just its new name, so the answer has to return the path that results.
 */
export const EntryName = Type.Object({ name: text(1, MAX_ASSET_NAME_LENGTH) }, closed)
export type EntryName = Type.Static<typeof EntryName>

/** `null` goes back to the application's own folder. */
export const LocationUpdate = Type.Object({ location: Type.Union([text(1, 4096), Type.Null()]) }, closed)
/**
 * The property itself is required: an empty object is invalid, and going back to the default takes
 * an explicit null.
 */
export type LocationUpdate = Type.Static<typeof LocationUpdate>

export interface ProjectLocation {
  /** Where new projects go; absent while that is the application's own folder. */
  location?: string
  storage: string
}

/**
 * Extends the record, so code that expects a plain project can take the answer of a duplication
 * unchanged.
 */
export interface DuplicatedProject extends ProjectRecord {
  /** Names what the service's account may not read, and the copy therefore lacks. */
  leftOut?: string
}

/**
 * An entry without a body, query or answer has none, as with {} for deleting a cover. Files are
 * named in the query, not in the path, so their slashes don't interfere with the route's segments.
 * Some fixed paths also fit a pattern: GET /projects/activity looks like GET /projects/:projectId
 * with the id "activity", so matching has to prefer the fixed one. Bytes stands where the content
 * isn't JSON, as for covers, logos and exports.
 */
export interface ProjectsApi {
  'GET /projects': { answer: ProjectRecord[] }
  'POST /projects': { body: NewProject; answer: ProjectRecord }
  'GET /projects/activity': { answer: ActivitySnapshot }
  'POST /projects/folder-type': { body: ProjectFolder; answer: { type?: string } }
  'POST /projects/import': { query: { name?: string }; body: Bytes; answer: ProjectRecord }

  'GET /projects/:projectId': { answer: ProjectRecord }
  'PATCH /projects/:projectId': { body: ProjectName; answer: ProjectRecord }
  /** With `keep` the files stay, and the answer says where they were moved. */
  'DELETE /projects/:projectId': { query: { keep?: '1' }; answer: { movedTo?: string } | undefined }
  'POST /projects/:projectId/duplicate': { answer: DuplicatedProject }
  'POST /projects/:projectId/export': { answer: Bytes }
  'PUT /projects/:projectId/settings/run': { body: RunSettings; answer: ProjectRecord }
  'PUT /projects/:projectId/settings/generation-models': { body: GenerationModels; answer: ProjectRecord }

  'PUT /projects/:projectId/appearance': { body: AppearanceUpdate; answer: ProjectRecord }
  'GET /projects/:projectId/cover': { answer: Bytes }
  'PUT /projects/:projectId/cover': { query: { source?: CoverMode }; body: Bytes }
  'DELETE /projects/:projectId/cover': {}
  'GET /projects/:projectId/cover/state': { answer: { mode: CoverMode } }
  'PUT /projects/:projectId/cover/state': { body: { mode: CoverMode } }
  'GET /projects/:projectId/logo': { answer: Bytes }
  'PUT /projects/:projectId/logo': { body: Bytes; answer: ProjectRecord }
  'DELETE /projects/:projectId/logo': { answer: ProjectRecord }

  'GET /projects/:projectId/files': { query: { directory?: string }; answer: WorkspaceFile[] }
  'POST /projects/:projectId/files': { body: NewEntry; answer: { path: string } }
  'PATCH /projects/:projectId/files': { query: PathQuery; body: EntryName; answer: { path: string } }
  'DELETE /projects/:projectId/files': { query: PathQuery }
  'GET /projects/:projectId/files/location': { query: PathQuery; answer: { path: string } }
  'GET /projects/:projectId/files/content': { query: PathQuery; answer: WorkspaceFileContent }
  'GET /projects/:projectId/files/raw': { query: PathQuery & { thumbnail?: 'tile' }; answer: Bytes }
  'PATCH /projects/:projectId/assets': { query: PathQuery; body: EntryName; answer: { path: string } }
  'DELETE /projects/:projectId/assets': { query: PathQuery }
  'GET /projects/:projectId/git/changes': { answer: WorkspaceGitChanges }
  'GET /projects/:projectId/git/file': { query: PathQuery; answer: WorkspaceGitFile }

  'GET /settings/project-location': { answer: ProjectLocation }
  'PUT /settings/project-location': { body: LocationUpdate; answer: ProjectLocation }
  'GET /project-types': { query: LocaleQuery; answer: ProjectTypeOption[] }
  'GET /examples': { answer: ExampleSummary[] }
  'POST /examples/:exampleId/play': { answer: { url: string } }
  'GET /examples/:exampleId/cover': { answer: Bytes }
}
