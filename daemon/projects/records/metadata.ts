import { isAbsolute, join } from 'node:path'
import Type, { type TSchema } from 'typebox'
import {
  isPreviewViewport,
  MEDIA_MODEL_USAGES,
  PROJECT_PACKAGE_MANAGERS,
  PROJECT_TYPE_IDS,
} from '#shared/core/contracts.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { definedOnly } from '#shared/core/record.ts'
import { ModelRef } from '#shared/models/model-ref-schema.ts'
import {
  previewSettings,
  validPreviewSettings,
  type PreviewSettings,
} from '#shared/preview/preview-settings.ts'
import { parseProjectAppearance } from '#shared/projects/project-appearance.ts'
import type { LocalFields, PortableSettings, ProjectRecord } from '#shared/projects/project-record.ts'
import { StoredPublication } from '#shared/publish/published-game.ts'
import {
  isValidStartupDirectory,
  normalizePreviewPath,
  normalizeStartupDirectory,
  normalizeStartupScript,
} from '../startup-folder.ts'

/** Everything that is stored of a project, here or in its folder. */
export interface ProjectMetadata extends PortableSettings, LocalFields {
  version: 1
  /** Only of a project whose workspace lies outside the application's storage. */
  workspacePath?: string
}

export const PluginProjectType = Type.Object({
  id: Type.String(),
  plugin: Type.String(),
  preview: Type.Enum(['web', 'web-build', 'native']),
})

export const MediaModelDefaults = Type.Partial(
  Type.Object(
    {
      image: ModelRef,
      video: ModelRef,
      '3d': ModelRef,
      speech: ModelRef,
      'sound-effect': ModelRef,
      music: ModelRef,
    } satisfies Record<(typeof MEDIA_MODEL_USAGES)[number], typeof ModelRef>,
    { additionalProperties: false },
  ),
)
export const MediaUsageList = Type.Array(Type.Enum([...MEDIA_MODEL_USAGES]), { uniqueItems: true })

/** What `project.json` tells beside the settings. Reading it, writing it and the keys that it knows follow from this. */
const LOCAL_FIELDS = {
  nameSource: Type.Optional(Type.Enum(['default', 'ai', 'manual'])),
  updatedAt: Type.Optional(Type.Unknown()),
  workspacePath: Type.Optional(Type.String()),
  publication: Type.Optional(StoredPublication),
  type: Type.Optional(Type.Enum([...PROJECT_TYPE_IDS, 'plugin'])),
  pluginType: Type.Optional(PluginProjectType),
  origin: Type.Optional(Type.Enum(['opened', 'imported'])),
  engagedAt: Type.Optional(Type.String()),
  startChangedBy: Type.Optional(Type.String()),
} satisfies Record<Exclude<keyof ProjectMetadata, 'version' | 'id' | keyof PortableSettings>, TSchema>
export const LOCAL_KEYS = Object.keys(LOCAL_FIELDS) as (keyof typeof LOCAL_FIELDS)[]

/** The local fields alone. */
export function localFields<Source extends object>(source: Source): Partial<Source> {
  return Object.fromEntries(Object.entries(source).filter(([key]) => key in LOCAL_FIELDS)) as Partial<Source>
}

const StoredMetadata = Type.Object({
  version: Type.Literal(1),
  id: Type.String(),
  name: Type.String({ pattern: '\\S' }),
  ...LOCAL_FIELDS,
  webPreviewEnabled: Type.Optional(Type.Boolean()),
  startupDirectory: Type.Optional(Type.String()),
  startupScript: Type.Optional(Type.String()),
  packageManager: Type.Optional(Type.Enum([...PROJECT_PACKAGE_MANAGERS])),
  previewPath: Type.Optional(Type.String()),
  previewViewport: Type.Optional(Type.String()),
  mediaModelDefaults: Type.Optional(MediaModelDefaults),
  mediaGenerationOff: Type.Optional(MediaUsageList),
  appearance: Type.Optional(Type.Unknown()),
})
type StoredMetadata = Type.Static<typeof StoredMetadata>

const checkStored = jsonCheck(StoredMetadata)

const NORMALIZED_KEYS = [
  'updatedAt',
  'type',
  'startupDirectory',
  'startupScript',
  'packageManager',
  'previewPath',
  'previewViewport',
  'workspacePath',
] as const

export class InvalidMetadataError extends Error {
  constructor() {
    super('Invalid project metadata')
  }
}

/** A field that is forgotten here would be gone after a restart. */
type EveryField = PreviewSettings & {
  [Key in keyof Required<Omit<ProjectMetadata, keyof PreviewSettings>>]: ProjectMetadata[Key]
}

/** Validates and normalizes stored metadata. `changed` says that the stored form differs. */
export function parseMetadata(
  value: object,
  id: string,
  fallbackUpdatedAt: string,
): { metadata: ProjectMetadata; changed: boolean } {
  const stored = checkStored(value).value
  const preview = { ...value }
  if (!stored || stored.id !== id || !isValid(stored) || !validPreviewSettings(preview))
    throw new InvalidMetadataError()

  const type = stored.type ?? 'web-game'
  const appearance = parseProjectAppearance(stored.appearance ?? {})
  const { mediaModelDefaults, mediaGenerationOff, pluginType } = stored
  const metadata: EveryField = {
    version: 1,
    id,
    name: stored.name.trim(),
    nameSource: stored.nameSource,
    type,
    pluginType: pluginType && { id: pluginType.id, plugin: pluginType.plugin, preview: pluginType.preview },
    webPreviewEnabled: type === 'general' ? (stored.webPreviewEnabled ?? false) : undefined,
    updatedAt: isDate(stored.updatedAt) ? stored.updatedAt : fallbackUpdatedAt,
    workspacePath: stored.workspacePath,
    ...previewSettings(preview),
    startupDirectory: normalizeStartupDirectory(stored.startupDirectory),
    startupScript: unlessDefault('dev', normalizeStartupScript(stored.startupScript)),
    packageManager: stored.packageManager,
    previewPath: unlessDefault('/', normalizePreviewPath(stored.previewPath)),
    previewViewport: unlessDefault('fit', stored.previewViewport),
    mediaModelDefaults,
    mediaGenerationOff: mediaGenerationOff?.length ? mediaGenerationOff : undefined,
    publication: stored.publication,
    appearance: appearance && Object.keys(appearance).length > 0 ? appearance : undefined,
    origin: stored.origin,
    engagedAt: stored.engagedAt,
    startChangedBy: stored.startChangedBy,
  }
  return {
    metadata: definedOnly(metadata),
    changed: NORMALIZED_KEYS.some((key) => stored[key] !== metadata[key]),
  }
}

/** The checks that the schema can't express. */
function isValid(stored: StoredMetadata) {
  const { pluginType, startupDirectory, startupScript, previewPath, previewViewport } = stored
  const { workspacePath, appearance, engagedAt } = stored
  return (
    (!pluginType || pluginType.id.startsWith(`${pluginType.plugin}:`)) &&
    (startupDirectory === undefined || isValidStartupDirectory(startupDirectory)) &&
    (startupScript === undefined || normalizeStartupScript(startupScript) !== undefined) &&
    (previewPath === undefined || normalizePreviewPath(previewPath) !== undefined) &&
    (previewViewport === undefined || isPreviewViewport(previewViewport)) &&
    (workspacePath === undefined || isAbsolute(workspacePath)) &&
    (appearance === undefined || parseProjectAppearance(appearance) !== undefined) &&
    (engagedAt === undefined || isDate(engagedAt))
  )
}

export function isDate(value: unknown): value is string {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value))
}

/** A setting as it is stored: its default is left out. */
export function unlessDefault(initial: string, value: string | undefined): string | undefined {
  return value === initial ? undefined : value
}

export function metadataFor(record: ProjectRecord): ProjectMetadata {
  const { workspaceLocation, workspacePath } = record
  return { version: 1, ...storedFields(record), ...(workspaceLocation === 'external' && { workspacePath }) }
}

/** Updates a record in place, since others hold references to it. Fields that the metadata lacks are deleted. */
export function applyMetadata(record: ProjectRecord, metadata: ProjectMetadata) {
  const { version: _version, workspacePath: _workspacePath, ...fields } = metadata
  const nameSource = fields.nameSource ?? record.nameSource
  const webPreviewEnabled = fields.type === 'general' ? (fields.webPreviewEnabled ?? false) : undefined
  for (const key of Object.keys(storedFields(record))) Reflect.deleteProperty(record, key)
  Object.assign(record, definedOnly({ ...fields, nameSource, webPreviewEnabled }))
}

/** A record without its runtime-only fields. */
function storedFields({
  workspacePath: _workspacePath,
  storagePath: _storagePath,
  workspaceLocation: _workspaceLocation,
  workspaceAvailable: _workspaceAvailable,
  preview: _preview,
  ...fields
}: ProjectRecord): PortableSettings & LocalFields {
  return fields
}

export function managedWorkspace(storagePath: string): string {
  return join(storagePath, 'workspace')
}

export function workspaceOf({ workspacePath }: ProjectMetadata, storagePath: string): string {
  return workspacePath ?? managedWorkspace(storagePath)
}

interface RecordState {
  storagePath: string
  /** Whether the workspace can start a preview. */
  runnable: boolean
  workspaceAvailable: boolean
}

export function projectState(
  metadata: ProjectMetadata,
  { storagePath, runnable, workspaceAvailable }: RecordState,
): ProjectRecord {
  const { version: _, ...fields } = metadata
  return {
    ...fields,
    workspacePath: workspaceOf(metadata, storagePath),
    storagePath,
    workspaceLocation: metadata.workspacePath === undefined ? 'managed' : 'external',
    workspaceAvailable,
    preview: { status: runnable ? 'stopped' : 'waiting' },
  }
}
