import Type from 'typebox'
import { Compile, type Validator } from 'typebox/compile'
import { SKILL_NAME_MAX_LENGTH, SKILL_NAME_PATTERN } from '#shared/skills/skill-files.ts'
import { PROJECT_FILE_NAME } from './project-layout.ts'

export { PROJECT_FILE_NAME }
export const PROJECT_FILE_SCHEMA_URL = 'https://brivalto.example/schema/project-1.json'

/** The types that need no plugin. */
export const CORE_PROJECT_TYPES = ['general'] as const

const WORDS = '[a-z0-9]+(?:-[a-z0-9]+)*'
const PLUGIN_ID = `${WORDS}/${WORDS}`
const SKILL_NAME = `(?=^.{1,${SKILL_NAME_MAX_LENGTH}}$)${SKILL_NAME_PATTERN}`

/** Keys that this version doesn't know are kept; `plugins` and `skills` have only valid names. */
export const ProjectFileSchema = Type.Object({
  $schema: Type.Optional(Type.String()),
  type: Type.String({ pattern: `^(?:${CORE_PROJECT_TYPES.join('|')}|${PLUGIN_ID}:${WORDS})$` }),
  plugins: Type.Optional(
    Type.Unsafe<Record<string, boolean | string>>({
      type: 'object',
      patternProperties: {
        [`^${PLUGIN_ID}$`]: { type: ['boolean', 'string'], minLength: 5, maxLength: 256 },
      },
      additionalProperties: false,
    }),
  ),
  skills: Type.Optional(
    Type.Unsafe<Record<string, boolean>>({
      type: 'object',
      patternProperties: { [SKILL_NAME]: { type: 'boolean' } },
      additionalProperties: false,
    }),
  ),
})
export type ProjectFile = Type.Static<typeof ProjectFileSchema> & { [key: string]: unknown }

export type ProjectFileResult = { ok: true; file: ProjectFile } | { ok: false; issues: string[] }

let validator: Validator | undefined

export function validateProjectFile(value: unknown): ProjectFileResult {
  validator ??= Compile(ProjectFileSchema)
  if (!validator.Check(value)) {
    // A forbidden key is reported by the object that holds it, and again for its own value.
    const errors = validator.Errors(value).filter(({ keyword }) => keyword !== 'boolean')
    return { ok: false, issues: errors.map((error) => `${error.instancePath || '/'} ${error.message}`) }
  }

  const file = value as ProjectFile
  const owner = projectTypePlugin(file.type)
  const plugins = Object.entries(file.plugins ?? {})
  const issues = plugins
    .filter(([, state]) => typeof state === 'string' && !EXACT_VERSION.test(state))
    .map(([id]) => `/plugins/${id} must be an exact version, true or false`)
  if (owner && !file.plugins?.[owner]) issues.push(`/plugins must enable ${owner}, which provides the type`)
  if (issues.length > 0) return { ok: false, issues }

  const hasOldVersions = plugins.some(([id, state]) => id !== owner && typeof state === 'string')
  return { ok: true, file: hasOldVersions ? { ...file, plugins: switches(plugins, owner) } : file }
}

/** The plugin that provides a project type, or `undefined` for a type of the application. */
export function projectTypePlugin(type: string): string | undefined {
  const colon = type.lastIndexOf(':')
  return colon === -1 ? undefined : type.slice(0, colon)
}

/** Older releases wrote a version for every plugin that was on; only the type's own plugin still needs one. */
function switches(plugins: [string, boolean | string][], owner: string | undefined) {
  return Object.fromEntries(plugins.map(([id, state]) => [id, id === owner ? state : state !== false]))
}

const NUMBER = '(?:0|[1-9]\\d*)'
const PRERELEASE = `(?:${NUMBER}|\\d*[a-zA-Z-][0-9a-zA-Z-]*)`
const BUILD = '[0-9a-zA-Z-]+'
const EXACT_VERSION = new RegExp(
  `^${NUMBER}\\.${NUMBER}\\.${NUMBER}(?:-${PRERELEASE}(?:\\.${PRERELEASE})*)?(?:\\+${BUILD}(?:\\.${BUILD})*)?$`,
)
