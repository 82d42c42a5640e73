import Type from 'typebox'
import { PLUGIN_ID_MAX_LENGTH, PLUGIN_ID_PATTERN, SLUG_SOURCE } from '../plugin-id.ts'
import { PLUGIN_VERSION_MAX_LENGTH, VERSION_RANGE_PATTERN } from '../plugin-version.ts'
import { Contributes } from './contributions-schema.ts'
import {
  PLUGIN_CATEGORIES,
  PLUGIN_DISPLAY_NAME_MAX,
  PLUGIN_KEYWORD_MAX_LENGTH,
  PLUGIN_KEYWORDS_MAX,
  PLUGIN_SCREENSHOTS_MAX,
} from './index.ts'
import {
  Fields,
  Flag,
  Folder,
  HexColor,
  HttpsUrl,
  Icon,
  Integer,
  List,
  Picture,
  ProgramName,
  PROJECT_PATH_SOURCE,
  RelativePath,
  SETTING_NAME,
  Table,
  Text,
  UniqueList,
} from './value-kinds.ts'

const { Optional } = Type

const VersionRange = Type.String({ pattern: VERSION_RANGE_PATTERN })

/** "project": on only where a project turns it on. `files`: also on by itself where the project has one of them. */
const Activation = Type.Union([
  Type.Literal('project'),
  Fields({
    files: UniqueList(
      Type.String({
        pattern: String.raw`^(?:\*\.[A-Za-z0-9]{1,20}|${PROJECT_PATH_SOURCE})$`,
        maxLength: 200,
      }),
      10,
    ),
  }),
])

/** A built-in type, or "publisher/name:type". */
const ProjectTypeId = Type.String({
  pattern: `^(?:${SLUG_SOURCE}/${SLUG_SOURCE}:)?${SLUG_SOURCE}$`,
  maxLength: 200,
})

/** What the plugin asks the person for. */
const Capabilities = Fields({
  /** True exactly when there is a native entry point. */
  native: Flag,
  'project.selection': Flag,
  'project.files': Optional(Type.Enum(['read', 'write'])),
  composer: Flag,
  'project.history': Flag,
  'project.usage': Flag,
  agent: Flag,
  /** Native code plays the project's game. */
  game: Flag,
  /** Native code reaches every conversation, and stays active. */
  sessions: Flag,
  models: Flag,
  media: Flag,
  library: Flag,
  /** Hosts; one without a port covers all its ports. */
  network: Optional(UniqueList(Type.String({ pattern: '^[a-z0-9.-]+(?::[0-9]+)?$', maxLength: 253 }), 30)),
  /** Native code and MCP servers receive the values of secret fields. */
  secrets: Flag,
  processes: Optional(UniqueList(ProgramName, 30)),
})
export type PluginCapabilities = Type.Static<typeof Capabilities>

const Pages = Fields({
  /** The major version of the page components. */
  major: Optional(Integer(1, 999)),
  /** Allows a major that is still in preview. */
  preview: Flag,
  /** Folders of the project whose modules the pages may import. */
  projectModules: Optional(UniqueList(Folder, 10)),
  accent: Optional(Type.Union([HexColor, Fields({ light: Optional(HexColor), dark: Optional(HexColor) })])),
})

const ConfigurationField = Fields({
  type: Type.Enum(['text', 'secret', 'path', 'boolean', 'select', 'json']),
  title: Text(),
  description: Optional(Text(500)),
  required: Flag,
  default: Optional(Type.Union([Type.String(), Type.Boolean()])),
  options: Optional(UniqueList(Type.String({ minLength: 1 }))),
})
export type PluginConfigurationField = Type.Static<typeof ConfigurationField>

export const PluginManifestV2Schema = Fields({
  $schema: Optional(Type.String()),
  id: Type.String({ pattern: PLUGIN_ID_PATTERN, maxLength: PLUGIN_ID_MAX_LENGTH }),
  version: Type.String({ minLength: 5, maxLength: PLUGIN_VERSION_MAX_LENGTH }),
  engines: Fields({ 'brivalto-api': VersionRange }),
  displayName: Text(PLUGIN_DISPLAY_NAME_MAX),
  description: Text(300),
  longDescription: Optional(Text(2000)),
  /** Prompts to try the plugin with. */
  examples: Optional(List(Text(300), 5)),
  beta: Flag,
  icon: Optional(Icon),
  activation: Optional(Activation),
  /** Left out, the plugin suits every type of project. */
  appliesTo: Optional(UniqueList(ProjectTypeId, 20)),
  screenshots: Optional(
    UniqueList(Fields({ path: Picture, caption: Optional(Text(120)) }), PLUGIN_SCREENSHOTS_MAX),
  ),
  categories: Optional(UniqueList(Type.Enum(PLUGIN_CATEGORIES), 3)),
  keywords: Optional(UniqueList(Text(PLUGIN_KEYWORD_MAX_LENGTH), PLUGIN_KEYWORDS_MAX)),
  links: Optional(Fields({ homepage: Optional(HttpsUrl), sponsor: Optional(HttpsUrl) })),
  entrypoints: Optional(Fields({ native: Optional(RelativePath('js', 'mjs')) })),
  capabilities: Optional(Capabilities),
  /** What the plugin leaves in a project; uninstalling lists these and keeps them. */
  projectFiles: Optional(UniqueList(RelativePath(), 20)),
  ui: Optional(Pages),
  /** A field may be named "constructor": look it up with `ownEntry`. */
  configuration: Optional(Table(SETTING_NAME, ConfigurationField)),
  contributes: Optional(Contributes),
})
export type PluginManifest = Type.Static<typeof PluginManifestV2Schema>
