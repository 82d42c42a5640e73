import Type from 'typebox'
import {
  PLUGIN_PREVIEW_DEVICE_PATTERN,
  PREVIEW_VIEWPORTS,
  PROJECT_PACKAGE_MANAGERS,
  PROJECT_TYPE_IDS,
} from '#shared/core/contracts.ts'
import { EXAMPLE_ID_PATTERN } from '#shared/projects/examples.ts'
import { PROJECT_ICONS, PROJECT_TONES } from '#shared/projects/project-appearance.ts'
import { MAX_ASSET_NAME_LENGTH } from '#shared/projects/project-assets.ts'

// Members that a closed schema doesn't list are dropped from the request.
const closed = { additionalProperties: false }
const text = (minLength: number, maxLength: number) => Type.String({ minLength, maxLength })

export const projectParams = Type.Object({ projectId: Type.String() })

export const createProjectSchema = Type.Object(
  {
    name: Type.Optional(Type.String({ maxLength: 200 })),
    type: Type.Optional(Type.Enum([...PROJECT_TYPE_IDS])),
    exampleId: Type.Optional(Type.String({ maxLength: 80, pattern: EXAMPLE_ID_PATTERN })),
    workspacePath: Type.Optional(text(1, 4096)),
    pluginId: Type.Optional(text(1, 512)),
    projectType: Type.Optional(text(1, 512)),
  },
  closed,
)

export const renameProjectSchema = Type.Object({ name: text(1, 200) }, closed)

export const projectAppearanceSchema = Type.Object(
  {
    icon: Type.Optional(Type.Enum([...PROJECT_ICONS])),
    tone: Type.Optional(Type.Integer({ minimum: 0, maximum: PROJECT_TONES - 1 })),
    cover: Type.Optional(Type.Literal('template')),
  },
  closed,
)

export const runSettingsSchema = Type.Object(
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
    previewMode: Type.Optional(Type.Enum(['auto', 'script', 'static', 'command'])),
    previewCommand: Type.Optional(Type.String({ maxLength: 2000 })),
    previewArguments: Type.Optional(Type.Array(Type.String({ maxLength: 500 }), { maxItems: 20 })),
    previewPort: Type.Optional(Type.Integer({ minimum: 1024, maximum: 65_535 })),
    previewIdleMinutes: Type.Optional(Type.Integer({ minimum: 0, maximum: 60 })),
  },
  closed,
)

/** Names one file or asset of a workspace. */
export const assetPathQuerySchema = Type.Object({ path: text(1, 1000) }, closed)

export const renameAssetSchema = {
  querystring: assetPathQuerySchema,
  body: Type.Object({ name: text(1, MAX_ASSET_NAME_LENGTH) }, closed),
}
