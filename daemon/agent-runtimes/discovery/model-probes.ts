/*
 * Asks an installed agent which models it offers and turns the answer into one common shape.
 * `probeModels` picks the way to ask by runtime: a driver for ACP agents and for OpenCode, a
 * stream of JSON lines for Claude Code, and app-server requests for Codex. Each way yields
 * `ListedModel` entries, whose raw levels are cleaned in one place at the end. Answers count as
 * outside data, so fields are checked by type and unusable entries are dropped, while a failed
 * conversation rejects the whole probe.
 */
import { randomUUID } from 'node:crypto'
import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import { trimmedText } from '#shared/core/outside-values.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asList, asRecord } from '#shared/core/record.ts'
import type { CodingAgentModel } from '#shared/models/provider-views.ts'
import { checkCodexCompatibility, CODEX_FAST_TIER, CodexAppServer, codexLimits } from '../codex/app-server.ts'
import { AgentRuntimeCompatibilityError, cliProbeError } from '../compatibility.ts'
import { agentRuntimeDefinition } from '../definitions.ts'
import type { Drivers } from '../drivers.ts'
import type { ProbeTarget } from '../probe-target.ts'
import { AgentProcess } from '../processes/process.ts'
import { BRIDGE_SERVER_NAME } from '../session/tool-bridge.ts'
import { PROBE_TIMEOUT_MS } from './probes.ts'

/** Opening a session may first launch the MCP servers that the agent is configured with. */
const ACP_PROBE_TIMEOUT_MS = 45_000
const CODEX_PAGE_SIZE = 100

/** The user-level settings are loaded, as in conversations: a key in that file may be the person's only sign-in. */
const CLAUDE_PROBE_ARGS = [
  ['-p', '--input-format', 'stream-json', '--output-format', 'stream-json', '--verbose'],
  ['--setting-sources', 'user', '--strict-mcp-config', '--permission-prompt-tool', 'stdio'],
  // The person's session hooks are for sessions, and may take longer than the check.
  ['--settings', JSON.stringify({ disableAllHooks: true })],
].flat()

export interface ModelProbe<Model = CodingAgentModel> {
  models: Model[]
  account?: string
  limits?: UsageLimit[]
  /** The agent asked to be signed in. */
  signedOut?: boolean
  /** The agent asks another vendor than its own, and needs no sign-in. */
  otherVendor?: boolean
}

interface ListedModel {
  id: string
  name: string
  /**
   * Still unchecked values from the tool. `probeModels` drops what is not a string and removes
   * repeats, so `low`, `high`, `low` becomes `low`, `high`.
   */
  levels: unknown[]
  fastMode?: boolean
  contextWindow?: number
}

/** Asks a tool for its models. The tool has stopped when this settles, so that its folder can be removed. */
export async function probeModels(
  drivers: Drivers,
  runtime: string,
  target: ProbeTarget,
): Promise<ModelProbe> {
  const providerName = agentRuntimeDefinition(runtime).name
  const listed = await listModels(drivers, runtime, target)
  const models = listed.models.map(({ id, name, levels, fastMode, contextWindow }) => ({
    provider: runtime,
    id,
    name,
    providerName,
    reasoningLevels: [],
    nativeReasoningLevels: [...new Set(levels.filter((level) => typeof level === 'string'))],
    ...(fastMode && { fastMode }),
    ...(contextWindow && { contextWindow }),
  }))
  // The spread carries the account, limits and sign-in flags along, and `models` must follow it to
  // replace the raw list.
  return { ...listed, models }
}

async function listModels(
  drivers: Drivers,
  runtime: string,
  target: ProbeTarget,
): Promise<ModelProbe<ListedModel>> {
  const { name, acp } = agentRuntimeDefinition(runtime)
  // This goes first, so that a runtime whose definition has `acp` is asked that way whatever its
  // id.
  if (acp) return drivers.acpModels(target, { name, args: acp.args }, ACP_PROBE_TIMEOUT_MS)
  if (runtime === 'claude-code-cli') return { models: await claudeModels(target) }
  if (runtime === 'codex-cli') return probeCodex(target)
  return { models: parseOpenCodeModels(await drivers.openCodeCatalog(target)) }
}

/** Depending on the release, the catalog comes with the answer to "initialize" or only to "list_models". */
async function claudeModels({ binaryPath, env, privateDirectory }: ProbeTarget): Promise<ListedModel[]> {
  // The two requests need distinct ids, since the answers are told apart by id alone: `init-`
  // marks the first and the bare id the second.
  const id = `models-${randomUUID()}`
  const { promise, resolve, reject } = Promise.withResolvers<ListedModel[]>()
  const fail = (detail: string) => reject(cliProbeError('Claude Code', detail))
  // Uses `tool` before its declaration, which works because the first call comes after the process
  // has been created.
  const ask = (request_id: string, request: object) =>
    tool.answer({ type: 'control_request', request_id, request })
  const onLine = (line: string) => {
    const message = asRecord(parseJson(line))
    const { request_id, subtype, error, response } = asRecord(message.response)
    if (message.type !== 'control_response' || (request_id !== id && request_id !== `init-${id}`)) return
    if (subtype === 'error') return fail(trimmedText(error) || 'Claude Code could not list its models')
    const models = asList(asRecord(response).models).flatMap(claudeModel)
    // An empty answer to the first request leads to the second. An empty answer to the second is
    // final and resolves to no models, so the exchange cannot go round in circles.
    if (models.length > 0 || request_id === id) resolve(models)
    else ask(id, { subtype: 'list_models' })
  }
  const tool = new AgentProcess({
    binaryPath,
    args: CLAUDE_PROBE_ARGS,
    cwd: privateDirectory,
    env,
    onLine,
    // The last line of the error output becomes the message, with a fixed text when there is none.
    // Stopping the tool at the end may also lead here, but the promise is settled by then and
    // ignores it.
    onExit: (_code, _signal, stderr) =>
      fail(stderr.trim().split('\n').at(-1) || 'Claude Code exited before listing its models'),
  })
  // Without this limit, a tool that stays alive but never answers would keep the probe waiting
  // forever.
  const timer = setTimeout(
    () => reject(new Error('Claude Code did not list its models in time')),
    PROBE_TIMEOUT_MS,
  )
  ask(`init-${id}`, {
    subtype: 'initialize',
    sdkMcpServers: [BRIDGE_SERVER_NAME],
    hooks: { PreToolUse: [{ hookCallbackIds: ['brivalto-policy'] }] },
  })
  try {
    return await promise
  } finally {
    clearTimeout(timer)
    // Awaited on success and failure alike, because the tool works in the private directory until
    // it has stopped.
    await tool.stop()
  }
}

/**
 * Returns a list of one or none, so that `flatMap` drops an entry that lacks a text value or
 * display name.
 */
function claudeModel(entry: unknown): ListedModel[] {
  const { value, displayName, supportsEffort, supportedEffortLevels, supportsFastMode } = asRecord(entry)
  if (typeof value !== 'string' || typeof displayName !== 'string') return []
  // Levels are ignored unless the model says outright that it supports effort.
  const levels = supportsEffort === true ? asList(supportedEffortLevels) : []
  return [{ id: value, name: displayName, levels, fastMode: supportsFastMode === true }]
}

async function probeCodex({
  binaryPath,
  env,
  privateDirectory,
}: ProbeTarget): Promise<ModelProbe<ListedModel>> {
  const server = new CodexAppServer({ binaryPath, env, cwd: privateDirectory })
  // For extras that the probe can do without: a refusal or timeout gives `undefined`, and only
  // that detail is missing from the result. The model list does not go through here, so its
  // failure fails the probe.
  const optional = (method: string, params: object) =>
    server.request(method, params, PROBE_TIMEOUT_MS).catch(() => undefined)
  try {
    await server.initialize(PROBE_TIMEOUT_MS)
    // Runs before the catalog is requested, so an incompatible release is reported as such and not
    // as a failed listing.
    await checkCodexCompatibility(server, privateDirectory, PROBE_TIMEOUT_MS)
    const [entries, settings, account, limits] = await Promise.all([
      codexModels(server),
      optional('config/read', { cwd: privateDirectory }),
      optional('account/read', { refreshToken: false }),
      optional('account/rateLimits/read', {}).then(codexLimits),
    ])
    const { email } = asRecord(asRecord(account).account)
    // Only an explicit `false` counts. When the account request fails or omits the field, the flag
    // stays unset.
    const otherVendor = asRecord(account).requiresOpenaiAuth === false
    return {
      models: ownModelFirst(entries.flatMap(codexModel), asRecord(asRecord(settings).config).model),
      ...(typeof email === 'string' && { account: email }),
      ...(otherVendor && { otherVendor }),
      ...(limits.length > 0 && { limits }),
    }
  } catch (error) {
    // A compatibility error already has its final form and passes unchanged; the others become a
    // probe error that names Codex.
    throw error instanceof AgentRuntimeCompatibilityError
      ? error
      : cliProbeError('Codex', errorMessage(error))
  } finally {
    await server.stop()
  }
}

/** Codex lists only its own vendor's models, and the one that the person's configuration names may be another's. */
function ownModelFirst(models: ListedModel[], own: unknown): ListedModel[] {
  if (typeof own !== 'string' || !own) return models
  // With models `a` and `b`, a configured `b` gives `b`, `a`. A configured `x` that is not listed
  // gives `x`, `a`, `b`, with its id as the name and no levels.
  const first = models.find(({ id }) => id === own) ?? { id: own, name: own, levels: [] }
  return [first, ...models.filter((model) => model !== first)]
}

/** The raw entries of every page of Codex's catalog. */
export async function codexModels(server: CodexAppServer): Promise<unknown[]> {
  const entries: unknown[] = []
  const cursors = new Set<string>()
  // Has no condition: the loop ends at a page without a next cursor, or with an error.
  for (let cursor: string | undefined; ;) {
    const page = await server.request('model/list', { limit: CODEX_PAGE_SIZE, cursor }, PROBE_TIMEOUT_MS)
    const { data, nextCursor } = asRecord(page)
    entries.push(...asList(data))
    if (typeof nextCursor !== 'string' || !nextCursor) return entries
    // A cursor seen before would fetch the same pages again without end.
    if (cursors.has(nextCursor)) throw new Error('Codex returned a repeated model catalog cursor')
    cursors.add((cursor = nextCursor))
  }
}

function codexModel(entry: unknown): ListedModel[] {
  const { id, hidden, displayName, supportedReasoningEfforts, serviceTiers } = asRecord(entry)
  // The id is the one field that an entry must have, as the name can fall back to it.
  if (hidden === true || typeof id !== 'string') return []
  return [
    {
      id,
      name: typeof displayName === 'string' ? displayName : id,
      levels: asList(supportedReasoningEfforts).map((effort) => asRecord(effort).reasoningEffort),
      fastMode: asList(serviceTiers).some((tier) => asRecord(tier).id === CODEX_FAST_TIER),
    },
  ]
}

/** Keeps only what pickers need: the catalog also holds the providers' API keys. */
function parseOpenCodeModels(catalog: unknown): ListedModel[] {
  // An unreadable catalog is an error, so that it is not mistaken for an account without models.
  if (!Array.isArray(catalog)) throw new Error('OpenCode did not return a readable model catalog')
  return catalog
    .map(asRecord)
    .flatMap(({ id, providerID, name, enabled, capabilities, status, variants, limit }) => {
      if (typeof id !== 'string' || typeof providerID !== 'string') return []
      // Enabled and tool support must be stated as `true`, so a model that leaves either out is
      // dropped.
      if (enabled !== true || asRecord(capabilities).tools !== true || status === 'deprecated') return []
      const { context } = asRecord(limit)
      // Joined with the provider, since two providers may use the same model id: `acme` and `one`
      // become `acme/one`. A context size that is not a positive number is left out.
      return {
        id: `${providerID}/${id}`,
        name: typeof name === 'string' ? name : id,
        levels: asList(variants).map((variant) => asRecord(variant).id),
        contextWindow: typeof context === 'number' && context > 0 ? context : undefined,
      }
    })
}
