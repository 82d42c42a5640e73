import Type from 'typebox'
import { MODEL3D_OPERATIONS } from '#shared/media/model3d/model3d-operations.ts'

const PROJECT_ASSET_ID_PATTERN = '^[a-zA-Z0-9_-]{1,120}$'
const MAX_PROJECT_ASSETS = 10_000
export const MAX_ASSET_NAME_LENGTH = 200

export const ASSET_ORIGINS = ['generated', 'uploaded', 'workspace', 'builtin', 'unknown'] as const
export const ASSET_PURPOSES = ['asset', 'reference'] as const
export const ASSET_PREVIEW_PATTERN = '^\\.brivalto/asset-previews/[a-zA-Z0-9][a-zA-Z0-9._-]*\\.(png|jpg)$'
export const FORWARD_AXES = ['+X', '+Z'] as const

const closed = { additionalProperties: false }

export const ProjectModel3D = Type.Object(
  {
    triangles: Type.Optional(Type.Integer({ minimum: 0 })),
    textured: Type.Optional(Type.Boolean()),
    rigged: Type.Optional(Type.Boolean()),
    animations: Type.Optional(Type.Array(Type.String())),
    forwardAxis: Type.Optional(Type.Enum([...FORWARD_AXES])),
    provider: Type.Optional(Type.String()),
    operation: Type.Optional(Type.Enum([...MODEL3D_OPERATIONS])),
  },
  closed,
)
export type ProjectModel3D = Type.Static<typeof ProjectModel3D>

/** What is known of one media file of a project. */
export const ProjectAsset = Type.Object(
  {
    name: Type.String({ minLength: 1, maxLength: MAX_ASSET_NAME_LENGTH }),
    /** From the workspace's root, with "/" and without "..". */
    path: Type.String({
      minLength: 1,
      maxLength: 1000,
      pattern: '^(?!/)(?!(?:.*/)?\\.\\.(?:/|$))[^\\\\]*$',
    }),
    description: Type.Optional(Type.String({ maxLength: 2000 })),
    prompt: Type.Optional(Type.String()),
    origin: Type.Optional(Type.Enum([...ASSET_ORIGINS])),
    purpose: Type.Optional(Type.Enum([...ASSET_PURPOSES])),
    preview: Type.Optional(Type.String({ pattern: ASSET_PREVIEW_PATTERN })),
    /**
     * The result of an asset source that the file was added from, so that it is added only once; or the path of a
     * message's file, of which an older board's asset became a copy.
     */
    source: Type.Optional(Type.String({ minLength: 1 })),
    audio: Type.Optional(Type.Record(Type.String(), Type.Unknown())),
    model3d: Type.Optional(ProjectModel3D),
  },
  closed,
)
export type ProjectAsset = Type.Static<typeof ProjectAsset>

/** The asset registry: every media file's record under the id by which the Canvas and the agent name it. */
export const PROJECT_ASSETS_SCHEMA = Type.Object(
  {
    version: Type.Literal(2),
    assets: Type.Unsafe<Record<string, ProjectAsset>>({
      type: 'object',
      maxProperties: MAX_PROJECT_ASSETS,
      patternProperties: { [PROJECT_ASSET_ID_PATTERN]: ProjectAsset },
      additionalProperties: false,
    }),
  },
  closed,
)
export type ProjectAssets = Type.Static<typeof PROJECT_ASSETS_SCHEMA>
