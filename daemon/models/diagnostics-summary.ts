/*
 * Collects the state of providers, coding agents, plugins and projects for a diagnostics archive.
 * The four parts are gathered side by side, each in its own diagnosticSection. Records that hold
 * more than the archive should are cut down to chosen fields or to counts.
 */
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import { diagnosticSection } from '../core/logs/diagnostics.ts'

interface Sources {
  providerSummaries: () => Promise<ProviderSummary[]>
  projects: { list(): readonly { type: string }[] }
  agents: () => Promise<CodingAgentStatus[]>
  plugins: () => Promise<PluginState[]>
}

interface CodingAgentStatus {
  id: string
  enabled: boolean
  installed: boolean
  version?: string
  auth: { status: string }
}

interface PluginState {
  id: string
  version: string
  enabled: boolean
  everyProject: boolean
  beta?: true
}

/** What a diagnostics archive says of the set-up: no names, prompts, paths or keys. One failed part leaves the rest. */
export async function diagnosticsSummary({ providerSummaries, projects, agents, plugins }: Sources) {
  // The results are destructured by position, so their names must keep the order of the sections
  // below.
  const [providers, codingAgents, installed, types] = await Promise.all([
    diagnosticSection(async () =>
      (await providerSummaries())
        .filter(({ configured }) => configured)
        .map(({ id, enabled, custom, capabilities }) => ({ id, enabled, custom, capabilities })),
    ),
    diagnosticSection(async () => (await agents()).map(agentState)),
    diagnosticSection(plugins),
    diagnosticSection(() => {
      // Projects appear only as numbers per type: types a, b, a give a: 2, b: 1.
      const counts: Record<string, number> = {}
      for (const { type } of projects.list()) counts[type] = (counts[type] ?? 0) + 1
      return counts
    }),
  ])
  return { providers, agents: codingAgents, plugins: installed, projects: types }
}

function agentState({ id, enabled, installed, version, auth }: CodingAgentStatus) {
  // Only the sign-in status is taken from auth, and a missing version leaves no key.
  return { id, enabled, installed, ...(version && { version }), auth: auth.status }
}
