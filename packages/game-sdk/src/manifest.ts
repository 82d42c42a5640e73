/** `manifest.json`, which a game loads beside its page. Each entry turns one service on. */
export interface GameManifest {
  version?: number
  multiplayer?: MultiplayerManifestConfig
  account?: GameAccountConfig
  cloud?: CloudConfig
}

/** Where players sign in. */
export interface GameAccountConfig {
  issuer: string
}

/** Where saves and leaderboards live. */
export interface CloudConfig {
  serverUrl: string
  gameId: string
}

export type RoomMode = 'turn-based' | 'realtime'

/** A deployment: the settings that all rooms of a game share. It never changes once registered. */
export interface MultiplayerManifestConfig {
  enabled: true
  mode: RoomMode
  gameId: string
  deploymentId: string
  protocolVersion: 1
  serverUrl: string
  authPolicy: 'anonymous'
  roomPolicy: 'drop-in' | 'invite-or-public'
  maxClients: number
  reconnectSeconds: number
  /** Built-in rules, or "host", "lockstep" or "owner". */
  adapterId: string
  /** Lockstep and owner rooms only. */
  tickMs?: number
}

export interface AddressOptions {
  /** Accepts plain HTTP on a loopback host. Every other address must use HTTPS. */
  allowLocalhost?: boolean
}

export const HOST_ADAPTER_ID = 'host'
export const LOCKSTEP_ADAPTER_ID = 'lockstep'
export const OWNER_ADAPTER_ID = 'owner'
export const MULTIPLAYER_MAX_CLIENTS = 16
export const MIN_TICK_MS = 20
export const MAX_TICK_MS = 1000

const ID = { type: 'string', pattern: '^[A-Za-z0-9_][A-Za-z0-9_.:-]{0,127}$' }

interface FieldSchema {
  type: string
  enum?: unknown[]
  pattern?: string
  minimum?: number
  maximum?: number
}

const FIELDS: Record<keyof MultiplayerManifestConfig, FieldSchema> = {
  enabled: { type: 'boolean', enum: [true] },
  mode: { type: 'string', enum: ['turn-based', 'realtime'] },
  gameId: ID,
  deploymentId: ID,
  protocolVersion: { type: 'integer', enum: [1] },
  serverUrl: { type: 'string', pattern: '^https?://\\S{1,2000}$' },
  authPolicy: { type: 'string', enum: ['anonymous'] },
  roomPolicy: { type: 'string', enum: ['drop-in', 'invite-or-public'] },
  maxClients: { type: 'integer', minimum: 1, maximum: MULTIPLAYER_MAX_CLIENTS },
  reconnectSeconds: { type: 'integer', minimum: 0, maximum: 3600 },
  adapterId: ID,
  tickMs: { type: 'integer', minimum: MIN_TICK_MS, maximum: MAX_TICK_MS },
}
const FIELD_NAMES = Object.keys(FIELDS) as (keyof MultiplayerManifestConfig)[]

/** A deployment's shape as a JSON schema. `isMultiplayerManifestConfig` also checks its address. */
export const MULTIPLAYER_MANIFEST_SCHEMA: Record<string, unknown> = {
  type: 'object',
  properties: FIELDS,
  required: FIELD_NAMES.filter((name) => name !== 'tickMs'),
  additionalProperties: false,
}

export function isMultiplayerManifestConfig(
  value: unknown,
  options: AddressOptions = {},
): value is MultiplayerManifestConfig {
  if (!isRecord(value) || !Object.keys(value).every((name) => Object.hasOwn(FIELDS, name))) return false
  const needsTick = value.adapterId === LOCKSTEP_ADAPTER_ID || value.adapterId === OWNER_ADAPTER_ID
  const mayLack = (name: string) => name === 'tickMs' && !needsTick && value.tickMs === undefined
  return (
    FIELD_NAMES.every((name) => mayLack(name) || fits(value[name], FIELDS[name])) &&
    (value.mode === 'realtime' || (!needsTick && value.roomPolicy !== 'drop-in')) &&
    serviceAddress(value.serverUrl, options)?.pathname === '/'
  )
}

/** Whether both are the same deployment on the same server. A final slash makes no difference. */
export function sameMultiplayerConfig(a: MultiplayerManifestConfig, b: MultiplayerManifestConfig): boolean {
  return FIELD_NAMES.every((name) =>
    name === 'serverUrl'
      ? a.serverUrl.replace(/\/$/, '') === b.serverUrl.replace(/\/$/, '')
      : a[name] === b[name],
  )
}

export function isCloudConfig(value: unknown, options: AddressOptions = {}): value is CloudConfig {
  return (
    isRecord(value) && isGameId(value.gameId) && serviceAddress(value.serverUrl, options)?.pathname === '/'
  )
}

export function isGameAccountConfig(
  value: unknown,
  options: AddressOptions = {},
): value is GameAccountConfig {
  return isRecord(value) && serviceAddress(value.issuer, options) !== undefined
}

export function isGameId(value: unknown): value is string {
  return fits(value, ID)
}

/** Whether a value is a URL on this computer. */
export function isLoopbackUrl(value: unknown): boolean {
  return ['127.0.0.1', 'localhost', '[::1]'].includes(parseUrl(value)?.hostname ?? '')
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

function fits(value: unknown, schema: FieldSchema) {
  if (schema.enum) return schema.enum.includes(value)
  if (schema.pattern) return typeof value === 'string' && new RegExp(schema.pattern).test(value)
  return Number.isInteger(value) && Number(value) >= schema.minimum! && Number(value) <= schema.maximum!
}

function serviceAddress(value: unknown, { allowLocalhost }: AddressOptions) {
  const url = parseUrl(value)
  if (!url || url.username || url.password || url.search || url.hash) return undefined
  const isLocalHttp = allowLocalhost && url.protocol === 'http:' && isLoopbackUrl(value)
  return url.protocol === 'https:' || isLocalHttp ? url : undefined
}

function parseUrl(value: unknown) {
  try {
    return typeof value === 'string' ? new URL(value) : undefined
  } catch {
    return undefined
  }
}
