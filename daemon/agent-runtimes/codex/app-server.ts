import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import { asText } from '#shared/core/outside-values.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import { AgentRuntimeCompatibilityError } from '../compatibility.ts'
import { parseVersion } from '../definitions.ts'
import { JsonRpcProcess, REQUEST_TIMEOUT_MS, type JsonRpcHandlers } from '../processes/json-rpc-process.ts'
import { READ_PROFILE } from './protocol.ts'
import { mcpServersOff } from './sealed.ts'

export const CODEX_CLIENT = { name: 'brivalto', title: 'Brivalto', version: '1' }
/** The service tier that the application offers as fast mode. */
export const CODEX_FAST_TIER = 'priority'

const PROBE_TOOL = {
  type: 'function',
  name: 'brivalto_compatibility_probe',
  description: 'Compatibility fixture. No turn will be submitted.',
  inputSchema: { type: 'object', properties: {} },
}

/** Codex received the request and refused it. After a timeout or an exit, a request's fate is unknown instead. */
export class CodexRequestError extends Error {}

export class CodexAppServer extends JsonRpcProcess {
  /** Known after the handshake. */
  version = '0.0.0'

  constructor(
    launch: { binaryPath: string; cwd: string; env: Record<string, string> },
    handlers?: JsonRpcHandlers,
  ) {
    const { binaryPath, cwd, env } = launch
    super({ binaryPath, cwd, env, args: ['app-server'], name: 'Codex' }, handlers)
  }

  /** The handshake; nothing else may be sent before it completes. */
  async initialize(timeoutMs = REQUEST_TIMEOUT_MS): Promise<void> {
    const answer = await this.request(
      'initialize',
      { clientInfo: CODEX_CLIENT, capabilities: { experimentalApi: true } },
      timeoutMs,
    )
    this.version = parseVersion(asText(asRecord(answer).userAgent)) ?? this.version
    this.notify('initialized')
  }

  protected override requestError(failure: Error): Error {
    return failure instanceof AgentRuntimeCompatibilityError
      ? failure
      : new CodexRequestError(failure.message)
  }
}

/** Proves that Codex supports named permission profiles and dynamic tools, on a thread that never gets a prompt. */
export async function checkCodexCompatibility(
  server: CodexAppServer,
  cwd: string,
  timeoutMs = REQUEST_TIMEOUT_MS,
): Promise<void> {
  const { config } = asRecord(await server.request('config/read', { cwd }, timeoutMs))
  const started = await server.request(
    'thread/start',
    {
      cwd,
      ephemeral: true,
      approvalPolicy: 'never',
      permissions: READ_PROFILE,
      // The check must run neither the person's notification command nor their MCP servers.
      config: { notify: [], ...mcpServersOff(config) },
      dynamicTools: [PROBE_TOOL],
    },
    timeoutMs,
  )
  requireCodexPermissionProfile(started, READ_PROFILE)
  if (!asRecord(asRecord(started).thread).id) throw new Error('Codex did not start a probe thread')
}

/** Refuses a started or resumed thread that didn't take the permission profile it was asked for. */
export function requireCodexPermissionProfile(answer: unknown, profile: string) {
  if (asRecord(asRecord(answer).activePermissionProfile).id === profile) return
  throw new AgentRuntimeCompatibilityError(
    `Codex did not activate its ${profile} permission profile. A CLI supporting named permission profiles is required. Update Codex and check again in Settings.`,
    'permissions / activePermissionProfile',
  )
}

/** The usage windows of a rate-limit report, whatever its shape. */
export function codexLimits(report: unknown): UsageLimit[] {
  const { rateLimitsByLimitId, rateLimits } = asRecord(report)
  const buckets = isRecord(rateLimitsByLimitId) ? rateLimitsByLimitId : { codex: rateLimits }
  return Object.entries(buckets).flatMap(([name, bucket]) =>
    ['primary', 'secondary'].flatMap((window) => {
      const { usedPercent, windowDurationMins, resetsAt } = asRecord(asRecord(bucket)[window])
      if (typeof usedPercent !== 'number') return []
      return {
        id: `${name}/${window}`,
        usedPercent: Math.min(100, Math.max(0, usedPercent)),
        ...(typeof windowDurationMins === 'number' && { windowMinutes: windowDurationMins }),
        ...(typeof resetsAt === 'number' && { resetsAt }),
      }
    }),
  )
}
