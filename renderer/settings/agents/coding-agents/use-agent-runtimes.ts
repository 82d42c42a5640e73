import type { AgentRuntimeStatus } from '#shared/agent/agent-runtimes-api.ts'
import { notifyModelsChanged } from '../../../client/models-changed.ts'
import { listAgentRuntimes } from '../../../client/requests/agent-runtimes.ts'
import { FOLLOW_MODELS, useRead } from '../../../client/use-read.ts'

/** The coding agents. `changed` takes the record that a save or a recheck returned. */
export function useAgentRuntimes() {
  const { data, error, update } = useRead(['agent-runtimes'], () => listAgentRuntimes(), FOLLOW_MODELS)
  const changed = (agent: AgentRuntimeStatus) => {
    update((agents) => agents.map((each) => (each.id === agent.id ? agent : each)))
    notifyModelsChanged()
  }
  return { agents: data, error, changed }
}
