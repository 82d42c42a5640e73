import { setTimeout as pause } from 'node:timers/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import { asList, asRecord } from '#shared/core/record.ts'
import { AgentRuntimeCompatibilityError, cliProbeError } from '../compatibility.ts'
import type { ProbeTarget } from '../probe-target.ts'
import { openCodeEnvironment } from './configuration.ts'
import { OpenCodeServer } from './server.ts'

const CATALOG_SETTLE_TIMEOUT_MS = 5000
const CATALOG_POLL_INTERVAL_MS = 250
const CATALOG_MIN_WAIT_MS = 1500
const CATALOG_STABLE_READS = 3

/** Starts a server only to read its raw model list. The list holds API keys. */
export async function discoverOpenCodeModels({
  binaryPath,
  env,
  privateDirectory,
}: ProbeTarget): Promise<unknown> {
  const configuration = await openCodeEnvironment({
    privateDirectory,
    instructions: '',
    skillDirectories: [],
  })
  const server = new OpenCodeServer({
    binaryPath,
    workspacePath: privateDirectory,
    env: { ...env, ...configuration },
  })
  try {
    await server.ready(['build', 'plan'])
    return await modelCatalog(server)
  } catch (error) {
    throw error instanceof AgentRuntimeCompatibilityError
      ? error
      : cliProbeError('OpenCode', errorMessage(error))
  } finally {
    await server.stop()
  }
}

/** OpenCode answers before every provider is registered, so the list is read until it has stopped changing. */
async function modelCatalog(server: OpenCodeServer): Promise<unknown> {
  const began = Date.now()
  let previous: string | undefined
  let agreeing = 0
  for (;;) {
    const [providers, models] = await Promise.all([
      server.api('GET', '/provider').catch(() => undefined),
      server.api('GET', '/model'),
    ])
    const signature = catalogSignature(providers, models)
    const elapsed = Date.now() - began
    if (!signature || signature !== previous) agreeing = 0
    else if (elapsed >= CATALOG_MIN_WAIT_MS) agreeing++
    if (agreeing === CATALOG_STABLE_READS || elapsed >= CATALOG_SETTLE_TIMEOUT_MS) return models
    previous = signature
    await pause(CATALOG_POLL_INTERVAL_MS)
  }
}

/** `undefined` while there is no model, or one whose provider isn't listed yet. */
export function catalogSignature(providers: unknown, models: unknown): string | undefined {
  const used = new Set<string>()
  const ids: string[] = []
  for (const { providerID, id } of asList(models).map(asRecord)) {
    if (typeof providerID !== 'string') continue
    used.add(providerID)
    if (typeof id === 'string') ids.push(`${providerID}/${id}`)
  }
  const known = Array.isArray(providers) ? new Set(providers.map((each) => asRecord(each).id)) : used
  return ids.length > 0 && used.isSubsetOf(known) ? JSON.stringify([[...used].sort(), ids.sort()]) : undefined
}
