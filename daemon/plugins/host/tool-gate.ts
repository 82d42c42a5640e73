/*
 * Puts a tool call to the project's gates one after another and resolves only if none of them
 * stops it. Each raw answer is validated first, then turned into a pass, a thrown error or a
 * question to the person. Scopes that let the call through are collected with the approval
 * revision read at that moment, and new ones are granted only after the last gate has answered.
 * The list of gates and the revisions are compared again around the grants, so an answer that
 * rests on outdated plugins or access does not count.
 */
import { errorMessage } from '#shared/core/error-message.ts'
import { asRecord } from '#shared/core/record.ts'
import { HOOK_NOTICE_MAX_CHARS } from '#shared/plugins/host/plugin-hooks.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import type { PluginApprovalScope } from '#shared/plugins/plugin-views.ts'
import type { ToolHookCall } from '../../agent/tool-hooks.ts'
import { validScope, type PluginToolApprovals } from '../runtime/store/tool-approvals.ts'

const MALFORMED =
  'tool.beforeCall must return allow, deny or ask, with a reason for deny/ask; it cannot change arguments'

export type Approvals = Pick<PluginToolApprovals, 'revision' | 'has' | 'grant'>

/** Asks the person. They may answer "allow-always" only when `remember` is given. */
export type ApproveToolCall = (
  question: { plugin: string; call: ToolHookCall; reason: string; remember?: PluginApprovalScope },
  signal: AbortSignal,
) => Promise<boolean | 'allow-always'>

export interface ToolGate {
  approvals: Approvals
  /** Absent for an agent outside the application, which has no conversation to ask in. */
  approve: ApproveToolCall | undefined
  /** The project's gates as they are now. */
  hearers(): Promise<PluginIndexEntry[]>
  ask(plugin: PluginIndexEntry): Promise<unknown>
  onError(plugin: string, error: unknown): void
}

type GateAnswer =
  | { decision: 'allow' }
  | { decision: 'deny' | 'ask'; reason: string; remember?: PluginApprovalScope }

/** A scope that let the call through, and the revision of the plugin's approvals at the time. */
interface UsedScope {
  plugin: PluginIndexEntry
  scope: PluginApprovalScope
  revision: number
  /**
   * True only after an "allow-always" answer. Other scopes were granted earlier or cover this one
   * call, so they are rechecked but not stored.
   */
  isNew: boolean
}

/** Resolves when every gate lets the call run. It fails closed: whatever goes wrong blocks the call. */
export async function passToolGate(gate: ToolGate, call: ToolHookCall, signal: AbortSignal): Promise<void> {
  signal.throwIfAborted()
  const hearers = await gate.hearers()
  if (hearers.length === 0) return signal.throwIfAborted()

  const used: UsedScope[] = []
  // One at a time, so the questions for a call never overlap and the first refusal ends the loop
  // before later gates are asked.
  for (const plugin of hearers) {
    try {
      const scope = await decide(gate, plugin, call, signal)
      if (scope) used.push(scope)
    } catch (cause) {
      // Denials, a refusal by the person and an abort during the question arrive here too, not
      // just plugin failures.
      gate.onError(plugin.id, cause)
      throw new Error(`${plugin.id}: ${errorMessage(cause)}`, { cause })
    }
  }

  // The person may have taken minutes. A plugin that was turned off, updated or revoked meanwhile lets nothing through.
  const requireSameHearers = async () => {
    if (identities(await gate.hearers()) !== identities(hearers))
      throw new Error("The project's tool hooks changed; retry the call")
  }
  const requireSameAccess = ({ plugin, revision }: UsedScope) => {
    if (gate.approvals.revision(plugin.id) !== revision)
      throw new Error('Plugin access changed; retry the call')
  }
  signal.throwIfAborted()
  await requireSameHearers()
  signal.throwIfAborted()
  for (const scope of used) {
    // Checked right before each grant, because the grants before it were awaited and access may
    // have changed in between.
    requireSameAccess(scope)
    const { id, digest } = scope.plugin
    if (scope.isNew) await gate.approvals.grant(id, digest, scope.scope, scope.revision, signal)
  }
  if (used.some(({ isNew }) => isNew)) await requireSameHearers()
  // Compares with the revisions read before the grants, so a grant must leave its plugin's
  // revision as it was, or each "allow-always" call would fail here.
  used.forEach(requireSameAccess)
  signal.throwIfAborted()
}

async function decide(
  gate: ToolGate,
  plugin: PluginIndexEntry,
  call: ToolHookCall,
  signal: AbortSignal,
): Promise<UsedScope | undefined> {
  const value = await gate.ask(plugin)
  signal.throwIfAborted()
  const answer = readAnswer(value)
  if (answer.decision === 'allow') return undefined
  const { reason, remember: scope } = answer
  if (answer.decision === 'deny') throw new Error(reason)

  const { approvals, approve } = gate
  if (!approve) throw new Error('Approval requires an active conversation in Brivalto')
  // Read before the two awaits below, so that a change of access while either is pending shows up
  // as a different revision in passToolGate.
  const revision = approvals.revision(plugin.id)
  if (scope && (await approvals.has(plugin.id, plugin.digest, scope)))
    return { plugin, scope, revision, isNew: false }
  // The question gets its own copy of the call, so nothing done to it there can alter the
  // arguments that run.
  const approval = await approve(
    { plugin: plugin.id, call: structuredClone(call), reason, remember: scope },
    signal,
  )
  if (!approval) throw new Error('The person did not approve this call')
  // Without a scope there is nothing to recheck, so a plain yes returns undefined, just as an
  // allow does.
  return scope && { plugin, scope, revision, isNew: approval === 'allow-always' }
}

function readAnswer(value: unknown): GateAnswer {
  // Unknown fields end up in `other` and make the answer malformed, so a gate that returns changed
  // arguments blocks the call instead of being half obeyed.
  const { decision, reason = '', remember, ...other } = asRecord(value)
  const isWellFormed =
    Object.keys(other).length === 0 &&
    (decision === 'allow' || decision === 'deny' || decision === 'ask') &&
    typeof reason === 'string' &&
    reason.length <= HOOK_NOTICE_MAX_CHARS &&
    (decision === 'allow' || reason.trim() !== '')
  if (!isWellFormed) throw new Error(MALFORMED)
  if (remember === undefined) return { decision, reason }
  // The length check comes after validScope and limits the scope to two fields. A `remember` on
  // allow or deny is an error, not ignored.
  if (decision !== 'ask' || !validScope(remember) || Object.keys(remember).length > 2)
    throw new Error('remember must be an explicit key and label on an ask decision')
  return { decision, reason, remember }
}

/**
 * List order counts: the same plugins in another order give a different string, as does a new
 * digest under an unchanged version.
 */
function identities(plugins: PluginIndexEntry[]) {
  return plugins.map(({ id, version, digest }) => `${id}@${version}#${digest}`).join()
}
