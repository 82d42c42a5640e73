import { join } from 'node:path'
import type { AgentAuth, AgentDiagnostic } from '#shared/agent/agent-runtimes-api.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import type { CodingAgentModel } from '#shared/models/provider-views.ts'
import { AgentRuntimeCompatibilityError, checkRuntimeVersionRequirement } from '../compatibility.ts'
import { agentRuntimeDefinition, standaloneRuntime } from '../definitions.ts'
import type { ResolvedBinary } from '../discovery/index.ts'
import { probeModels } from '../discovery/model-probes.ts'
import { probeAuth, probeVersion, UNKNOWN_AUTH } from '../discovery/probes.ts'
import type { Drivers } from '../drivers.ts'
import { privateFolder } from '../processes/process-recovery.ts'
import type { Account, Accounts } from './accounts.ts'
import type { LimitStore } from './limit-store.ts'
import { signInCommand } from './sign-in-command.ts'

const STATUS_TTL_MS = 60_000
const MODELS_TTL_MS = 10 * 60_000

/** One check of an executable for one account. */
export interface RuntimeProbe {
  signature: string
  version?: string
  auth: AgentAuth
  diagnostics: AgentDiagnostic[]
  checkedAt: number
  /** Why this version can't be used; sessions and catalog loads throw it. */
  requirementError?: unknown
}

interface Catalog {
  /** Absent after a failed load, and when no executable was found. */
  signature?: string
  models: CodingAgentModel[]
  at: number
  account?: string
  signedOut?: boolean
  otherVendor?: boolean
}

/** What is known of one account. Invalidation drops the whole record, so late work writes into one that nobody reads. */
interface Findings {
  probe?: RuntimeProbe
  probing?: Promise<RuntimeProbe>
  catalog?: Catalog
  loading?: Promise<CodingAgentModel[]>
  /** `cause` is absent for a signed-out account and for an empty catalog. */
  problem?: { signature: string; at: number; cause?: unknown; diagnostic: AgentDiagnostic }
}

interface Needs {
  root: string
  accounts: Accounts
  limits: LimitStore
  drivers: Drivers
  closing: AbortSignal
  warn: (message: string, details: object) => void
}

/** Probes and model catalogs, cached per account and bound to the executable's signature. Callers share running work. */
export class RuntimeChecks {
  readonly #needs: Needs
  readonly #findings = new Map<string, Findings>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  invalidate({ key }: Account) {
    this.#findings.delete(key)
  }

  invalidateAgent(runtime: string) {
    for (const key of this.#findings.keys()) if (key.split(':', 1)[0] === runtime) this.#findings.delete(key)
  }

  /** Returns a function that tells whether the account has been invalidated since this call. */
  watch({ key }: Account): () => boolean {
    const findings = this.#of(key)
    return () => this.#findings.get(key) !== findings
  }

  /** Resolves once the account's work that runs now has ended. */
  settled({ key }: Account): Promise<unknown> {
    const { probing, loading } = this.#of(key)
    return Promise.allSettled([probing, loading].filter((work) => work !== undefined))
  }

  /** What goes wrong with the tool becomes a diagnostic. */
  async probe(account: Account, binary: ResolvedBinary, recheck = false): Promise<RuntimeProbe> {
    const findings = this.#of(account.key)
    const { probe } = findings
    if (!recheck && probe?.signature === binary.signature && isYounger(probe.checkedAt, STATUS_TTL_MS))
      return probe
    return (findings.probing ??= this.#runProbe(account, binary)
      .then((result) => (findings.probe = result))
      .finally(() => delete findings.probing))
  }

  loadModels(account: Account): Promise<CodingAgentModel[]> {
    const findings = this.#of(account.key)
    return (findings.loading ??= this.#load(account, findings)
      .catch((error: unknown) => {
        // While the failure is fresh, pickers that poll must not start the same discovery again.
        findings.catalog = {
          models: [],
          at: findings.problem?.cause === error ? findings.problem!.at : Date.now(),
        }
        throw error
      })
      .finally(() => delete findings.loading))
  }

  /** Starts nothing. */
  cachedModels(key: string): { models: CodingAgentModel[]; isFresh: boolean } {
    const catalog = this.#findings.get(key)?.catalog
    if (!catalog) return { models: [], isFresh: false }
    return {
      models: catalog.models,
      isFresh: isYounger(catalog.at, catalog.signature ? MODELS_TTL_MS : STATUS_TTL_MS),
    }
  }

  /** A probe's result with what only listing the models reveals. */
  report({ key }: Account, probe: RuntimeProbe): { auth: AgentAuth; diagnostics: AgentDiagnostic[] } {
    const { catalog, problem } = this.#of(key)
    const diagnostics = [...probe.diagnostics, ...(problem ? [problem.diagnostic] : [])]
    if (catalog?.otherVendor)
      return {
        auth: { status: 'unknown', billing: 'provider' },
        diagnostics: diagnostics.filter(({ code }) => code !== 'signed-out'),
      }
    const auth = { ...probe.auth }
    if (catalog?.signedOut) auth.status = 'signed-out'
    if (catalog?.account && auth.status !== 'signed-out') auth.account ??= catalog.account
    return { auth, diagnostics }
  }

  #of(key: string): Findings {
    if (!this.#findings.has(key)) this.#findings.set(key, {})
    return this.#findings.get(key)!
  }

  async #runProbe(account: Account, { path, signature }: ResolvedBinary): Promise<RuntimeProbe> {
    const { runtime } = account
    const { name } = agentRuntimeDefinition(runtime)
    const env = await this.#needs.accounts.environment(account, path)
    this.#needs.closing.throwIfAborted()
    const diagnostics: AgentDiagnostic[] = []
    const [version, auth] = await Promise.all([
      probeVersion(path, runtime, env),
      probeAuth(path, runtime, env),
    ]).catch((error: unknown) => {
      diagnostics.push({ code: 'probe-failed', message: errorMessage(error) })
      return [undefined, UNKNOWN_AUTH] as const
    })
    let requirementError: unknown
    try {
      checkRuntimeVersionRequirement(runtime, version)
    } catch (error) {
      requirementError = error
      diagnostics.push(failureDiagnostic(error, 'probe-failed'))
    }
    if (!version && !diagnostics.some(({ code }) => code === 'probe-failed'))
      diagnostics.push({ code: 'probe-failed', message: `${name} did not return a readable version` })
    if (auth.status === 'signed-out') diagnostics.push(signedOutDiagnostic(runtime, path, env))
    return { signature, version, auth, diagnostics, checkedAt: Date.now(), requirementError }
  }

  async #load(account: Account, findings: Findings): Promise<CodingAgentModel[]> {
    const binary = await this.#needs.accounts.binary(account.runtime)
    if (!binary) {
      findings.catalog = { models: [], at: Date.now() }
      return []
    }
    const { signature } = binary
    const { catalog, problem } = findings
    if (catalog?.signature === signature && isYounger(catalog.at, MODELS_TTL_MS)) return catalog.models
    if (this.#findings.get(account.key) !== findings) return []
    const { requirementError } = await this.probe(account, binary)
    if (requirementError) throw requirementError
    if (problem?.cause && problem.signature === signature && isYounger(problem.at, STATUS_TTL_MS))
      throw problem.cause

    try {
      return await this.#readCatalog(account, binary, findings)
    } catch (cause) {
      findings.problem = {
        signature,
        at: Date.now(),
        cause,
        diagnostic: failureDiagnostic(cause, 'models-unavailable'),
      }
      throw cause
    }
  }

  async #readCatalog(account: Account, { path, signature }: ResolvedBinary, findings: Findings) {
    const { runtime, key } = account
    const env = await this.#needs.accounts.environment(account, path)
    const listed = await this.#askTool(runtime, path, env)
    if (this.#findings.get(key) !== findings) return []

    const models = listed.models.map((model) =>
      standaloneRuntime(runtime) ? { ...model, standalone: true } : model,
    )
    const at = Date.now()
    const diagnostic = listed.signedOut
      ? signedOutDiagnostic(runtime, path, env)
      : models.length === 0
        ? emptyCatalogDiagnostic(runtime)
        : undefined
    findings.catalog = { ...listed, signature, models, at }
    findings.problem = diagnostic && { signature, at, diagnostic }
    if (listed.limits) this.#needs.limits.record(key, listed.limits)
    return models
  }

  /** Runs the tool in a folder of its own, so that no project's settings apply. */
  async #askTool(runtime: string, binaryPath: string, env: Record<string, string>) {
    const { root, drivers, closing, warn } = this.#needs
    const folder = await privateFolder(join(root, 'probes'), runtime)
    try {
      closing.throwIfAborted()
      return await probeModels(drivers, runtime, { binaryPath, env, privateDirectory: folder.path })
    } finally {
      await folder
        .remove()
        .catch((err: unknown) => warn('Could not remove the model probe folder', { err, runtime }))
    }
  }
}

function isYounger(time: number, milliseconds: number) {
  return Date.now() - time < milliseconds
}

function failureDiagnostic(error: unknown, code: AgentDiagnostic['code']): AgentDiagnostic {
  if (!(error instanceof AgentRuntimeCompatibilityError)) return { code, message: errorMessage(error) }
  const { message, capability } = error
  return { code: 'runtime-incompatible', message, ...(capability && { capability }) }
}

function signedOutDiagnostic(
  runtime: string,
  binaryPath: string,
  env: Record<string, string>,
): AgentDiagnostic {
  const message = `${agentRuntimeDefinition(runtime).name} is not signed in`
  return { code: 'signed-out', message, command: signInCommand(runtime, binaryPath, env) }
}

function emptyCatalogDiagnostic(runtime: string): AgentDiagnostic {
  const { name } = agentRuntimeDefinition(runtime)
  const message = `${name} returned an empty model catalog. Check sign-in and CLI protocol support.`
  return { code: 'models-unavailable', message }
}
