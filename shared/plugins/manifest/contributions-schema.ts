import Type, { type TProperties, type TSchema } from 'typebox'
import {
  MAX_CAPTURE_FRAME,
  PLUGIN_GAME_USE_INPUT,
  PLUGIN_GAME_USE_OPERATIONS,
} from '#shared/game/playtest.ts'
import {
  PREVIEW_FILTER_COLOR_SPACES,
  PREVIEW_FILTER_MAX_COEFFICIENT,
  type PreviewColorFilter,
} from '#shared/preview/preview-filter.ts'
import {
  GAMEPAD_BUTTONS,
  GAMEPAD_STICKS,
  KEY_CODE_PATTERN,
  STICK_DIRECTIONS,
} from '#shared/preview/preview-input.ts'
import { PLUGIN_HOOKS, PLUGIN_INSTRUCTIONS_MAX_CHARS } from '../host/plugin-hooks.ts'
import { Agent, McpServer, Provider } from './connections-schema.ts'
import { ASSET_SOURCE_MEDIA, CANVAS_NODE_MAX_INPUTS, CANVAS_NODE_MEDIA, PLUGIN_SLOTS } from './index.ts'
import {
  CamelId,
  Characters,
  Fields,
  Flag,
  Folder,
  HttpsUrl,
  Icon,
  Integer,
  List,
  Params,
  Picture,
  ProjectPath,
  RelativePath,
  SchemaPath,
  Slug,
  SnakeId,
  Table,
  Text,
  TimeoutSeconds,
  UniqueList,
  When,
} from './value-kinds.ts'

const { Optional } = Type

const ProjectType = Item({
  description: Optional(Text(500)),
  icon: Optional(Icon),
  cover: Optional(Picture),
  /** What a new project starts with; without it, native code creates the project. */
  template: Optional(Folder),
  /** A folder that has all these files is a project of this type. */
  recognize: Optional(Fields({ files: UniqueList(ProjectPath, 10) })),
  preview: Type.Enum(['web', 'web-build', 'native']),
  playtest: Optional(Type.Literal('web')),
  /** What the agent may do with a "native" game, besides opening and closing it. */
  gameUse: Optional(
    Fields({
      operations: UniqueList(Type.Enum(PLUGIN_GAME_USE_OPERATIONS)),
      input: Optional(UniqueList(Type.Enum(PLUGIN_GAME_USE_INPUT))),
      maxFrame: Optional(Integer(1, MAX_CAPTURE_FRAME)),
    }),
  ),
  /** The command runs before each prompt; while it says "not ready", the prompt waits and the panel opens. */
  ready: Optional(Fields({ command: Slug, panel: Slug })),
  panels: Optional(UniqueList(Text(100))),
})
export type ManifestProjectType = Type.Static<typeof ProjectType>

const Tool = Fields({
  name: SnakeId,
  description: Text(1000),
  input: SchemaPath,
  output: Optional(SchemaPath),
  timeoutSeconds: TimeoutSeconds,
  /** The panel whose page answers, instead of native code. */
  panel: Optional(Slug),
})
export type ManifestTool = Type.Static<typeof Tool>

const CommandRun = Type.Union([
  /** With `insert` the prompt goes into the composer instead of being sent. */
  Fields({ prompt: Text(4000), skill: Optional(Slug), insert: Flag }),
  Fields({ tool: SnakeId, input: Optional(Type.Unknown()) }),
  Fields({ openPanel: Slug, state: Optional(Type.Unknown()) }),
  Fields({ openSettings: Type.Literal(true) }),
  Fields({ url: HttpsUrl }),
  Fields({
    native: CamelId,
    input: Optional(SchemaPath),
    timeoutSeconds: TimeoutSeconds,
    /** False lets the command run during a turn, and keeps no undo step. */
    changesFiles: Flag,
    /** The command is given the folder of a fresh web build. */
    build: Optional(Type.Literal('web')),
  }),
])

const Command = Item({
  icon: Optional(Icon),
  slash: Optional(Slug),
  run: CommandRun,
  slots: Optional(List(Fields({ slot: Type.Enum(PLUGIN_SLOTS), when: Optional(When) }), 10)),
})
export type ManifestCommand = Type.Static<typeof Command>

const SettingsRow = Type.Union([
  Fields({ field: CamelId }),
  Fields({ title: Text(), description: Optional(Text(500)), action: Fields({ command: Slug }) }),
  Fields({ widget: Type.Enum(['status', 'accounts', 'quota']) }),
])
export type ManifestSettingsRow = Type.Static<typeof SettingsRow>

const Settings = Fields({
  section: Optional(Type.Enum(['agents', 'providers'])),
  groups: List(Fields({ title: Optional(Text()), rows: List(SettingsRow, 30) }), 10),
})

const ThemeColors = Optional(Table('^--[a-z0-9-]{1,40}$', Text(100)))
const Theme = Item({ dark: ThemeColors, light: ThemeColors })
export type ManifestTheme = Type.Static<typeof Theme>

const Panel = Item({
  icon: Optional(Icon),
  area: Type.Enum(['left', 'center', 'right', 'bottom']),
  entry: RelativePath('html'),
  when: Optional(When),
  /** Left out, the panel joins the layout the first time it is offered. */
  opens: Optional(Type.Literal('onRequest')),
})
export type ManifestPanel = Type.Static<typeof Panel>

const PreviewDevice = Item({ width: Integer(240, 4096), height: Integer(240, 4096) })

const PreviewFilter = Item({
  /** Where the coefficients come from. */
  source: Text(300),
  colorSpace: Type.Enum(PREVIEW_FILTER_COLOR_SPACES),
  matrix: Type.Unsafe<PreviewColorFilter['matrix']>(List(Triple(PREVIEW_FILTER_MAX_COEFFICIENT), 3, 3)),
  offset: Optional(Triple(1)),
})

const KeyCode = Type.String({ pattern: KEY_CODE_PATTERN })
const InputMap = Item({
  buttons: Optional(SomeOf(GAMEPAD_BUTTONS, KeyCode)),
  sticks: Optional(SomeOf(GAMEPAD_STICKS, SomeOf(STICK_DIRECTIONS, KeyCode))),
  deadZone: Optional(Type.Number({ minimum: 0.1, maximum: 0.9 })),
})

const CanvasMedia = Type.Enum(CANVAS_NODE_MEDIA)
const CanvasInput = Fields({
  id: CamelId,
  title: Text(),
  accepts: CanvasMedia,
  multiple: Flag,
  optional: Flag,
})
const CanvasNode = Item({
  description: Optional(Text(500)),
  inputs: Optional(List(CanvasInput, CANVAS_NODE_MAX_INPUTS, 0)),
  params: Optional(Params),
  output: CanvasMedia,
  run: Fields({ native: CamelId, timeoutSeconds: TimeoutSeconds }),
})
export type ManifestCanvasNode = Type.Static<typeof CanvasNode>

const AssetSource = Fields({
  id: Slug,
  title: Text(60),
  description: Optional(Text(500)),
  media: UniqueList(Type.Enum(ASSET_SOURCE_MEDIA)),
  /** `search` and `fetch` name native handlers. */
  search: CamelId,
  fetch: CamelId,
  timeoutSeconds: TimeoutSeconds,
  /** How long a browse is shown again without asking the plugin; 10 minutes when left out. */
  cacheSeconds: Optional(Integer(0, 86_400)),
  collections: Optional(List(Fields({ id: Slug, title: Text(40) }), 12, 2)),
})
export type ManifestAssetSource = Type.Static<typeof AssetSource>

const BrowserShortcut = Fields({ id: Slug, title: Text(60), url: HttpsUrl })

export const Contributes = Fields({
  projectTypes: Items(ProjectType),
  /** Holds one folder per Skill. */
  skills: Optional(Folder),
  /** Added to the agent's instructions exactly as written. */
  instructions: Optional(
    Characters(PLUGIN_INSTRUCTIONS_MAX_CHARS, { minLength: 1, pattern: String.raw`\S` }),
  ),
  tools: Items(Tool),
  commands: Items(Command),
  settings: Optional(Settings),
  themes: Items(Theme),
  providers: Items(Provider),
  agents: Items(Agent),
  panels: Items(Panel),
  mcpServers: Items(McpServer),
  previewDevices: Items(PreviewDevice),
  previewFilters: Items(PreviewFilter),
  inputMaps: Items(InputMap),
  hooks: Optional(UniqueList(Type.Enum(PLUGIN_HOOKS))),
  canvasNodes: Items(CanvasNode),
  assetSources: Items(AssetSource),
  browserShortcuts: Items(BrowserShortcut),
})
export type PluginContributes = Type.Static<typeof Contributes>

function Item<Properties extends TProperties>(properties: Properties) {
  return Fields({ id: Slug, title: Text(), ...properties })
}

function Items<Schema extends TSchema>(item: Schema) {
  return Optional(List(item, 50))
}

function Triple(limit: number) {
  return Type.Unsafe<[number, number, number]>(List(Type.Number({ minimum: -limit, maximum: limit }), 3, 3))
}

/** An object that may have any of the keys, and no other. */
function SomeOf<Key extends string, Value extends TSchema>(keys: readonly Key[], value: Value) {
  return Type.Unsafe<Partial<Record<Key, Type.Static<Value>>>>(
    Fields(Object.fromEntries(keys.map((key) => [key, Optional(value)]))),
  )
}
