import Type from 'typebox'
import { CUSTOM_MODEL_APIS } from '#shared/core/contracts.ts'
import { ProviderMedia } from './media-schema.ts'
import {
  CamelId,
  Characters,
  Fields,
  Flag,
  Folder,
  HttpsUrl,
  Icon,
  List,
  ProgramName,
  Slug,
  Table,
  Text,
  TimeoutSeconds,
  UniqueList,
} from './value-kinds.ts'

// The contributions that reach something outside the package.

const { Optional } = Type
const VARIABLE_NAME = '^[A-Za-z_][A-Za-z0-9_]{0,63}$'

/** Offers chat (`api` and `baseUrl`), media, or both. */
export const Provider = Fields({
  id: Slug,
  title: Text(),
  icon: Optional(Icon),
  api: Optional(Type.Enum(CUSTOM_MODEL_APIS)),
  baseUrl: Optional(HttpsUrl),
  /** The secret configuration field that holds the key. */
  apiKey: Optional(CamelId),
  models: Optional(List(Fields({ id: Text(), title: Optional(Text()) }), 200)),
  discoverModels: Flag,
  media: Optional(ProviderMedia),
})
export type ManifestProvider = Type.Static<typeof Provider>

/** An outside coding agent that speaks the Agent Client Protocol on its standard input and output. */
export const Agent = Fields({
  id: Slug,
  title: Text(),
  icon: Optional(Icon),
  command: ProgramName,
  args: Optional(List(Text(), 20, 0)),
  installUrl: Optional(HttpsUrl),
  loginCommand: Optional(Text(300)),
  /** How it starts without its own tools and instructions, to answer outside a conversation. */
  sealed: Optional(
    Fields({
      args: Optional(List(Text(2000), 20, 0)),
      env: Optional(Table(VARIABLE_NAME, Characters(4000), 20)),
    }),
  ),
})

/** May name settings as "${config.name}". */
const Template = Characters(2000)

const serverFields = {
  id: Slug,
  title: Text(),
  /** The tools that agents may use; the server's others stay hidden. */
  tools: UniqueList(Type.String({ pattern: '^[A-Za-z0-9_.-]{1,100}$' }), 100),
  timeoutSeconds: TimeoutSeconds,
  /** `setup` and `docs` are for the person, and take no part in starting the server. */
  setup: Optional(Text(1000)),
  docs: Optional(HttpsUrl),
}

const ProcessServer = Fields({
  ...serverFields,
  command: ProgramName,
  args: Optional(List(Template, 50, 0)),
  env: Optional(Table(VARIABLE_NAME, Template)),
  cwd: Optional(Folder),
})
export type ManifestProcessServer = Type.Static<typeof ProcessServer>

const HttpServer = Fields({
  ...serverFields,
  url: Template,
  headers: Optional(Table('^[A-Za-z0-9-]{1,64}$', Template)),
})
export type ManifestHttpServer = Type.Static<typeof HttpServer>

export const McpServer = Type.Union([ProcessServer, HttpServer])
export type ManifestMcpServer = Type.Static<typeof McpServer>
