import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { ApiError } from '../../../client/api-error.ts'
import { notifyModelsChanged } from '../../../client/models-changed.ts'
import { startRefreshLoop } from '../../../client/refresh-loop.ts'
import {
  agentRuntimeLogin,
  listAgentRuntimes,
  recheckAgentRuntime,
  updateAgentRuntime,
  type AgentRuntimeStatus,
} from '../../../client/requests/agent-runtimes.ts'
import { useReadyGeneration } from '../../../client/use-runtime-state.ts'
import { useOpenExternalLink } from '../../../settings/external-links.tsx'
import { useFlowAction } from '../use-flow-action.ts'

const NEEDS_RECHECK = ['runtime-incompatible', 'probe-failed', 'models-unavailable']

export function agentNeedsRecheck({ diagnostics }: AgentRuntimeStatus): boolean {
  return diagnostics.some(({ code }) => NEEDS_RECHECK.includes(code))
}

export function isSignedOut({ auth }: AgentRuntimeStatus): boolean {
  return auth.status === 'signed-out'
}

interface CodingAgentsOptions {
  busy: boolean
  onSelect: (agentId: string) => void
  onBusyChange: (busy: boolean) => void
}

/** The coding agents on this computer, and what it takes to use one: signing in, turning it on, looking again. */
export function useCodingAgents({ busy, onSelect, onBusyChange }: CodingAgentsOptions) {
  const generation = useReadyGeneration()
  const [agents, setAgents] = useState<readonly AgentRuntimeStatus[]>()
  const [loadError, setLoadError] = useState<string>()
  const [acting, setActing] = useState<string>()
  /** A sign-in that goes on in the browser or in a terminal. */
  const [signIn, setSignIn] = useState<{ agentId: string; url?: string; command?: string }>()
  const action = useFlowAction()
  const link = useOpenExternalLink()
  /** The newest read or action. What an older read answers is out of date. */
  const latest = useRef<object>(undefined)

  const load = useEffectEvent(async () => {
    const own = {}
    latest.current = own
    try {
      if (signIn) await recheckAgentRuntime(signIn.agentId)
      const list = await listAgents()
      if (latest.current !== own) return
      setAgents(list)
      setLoadError(undefined)
      const agent = list.find(({ id }) => id === signIn?.agentId)
      if (agent?.auth.status !== 'signed-in') return
      setSignIn(undefined)
      notifyModelsChanged()
    } catch (error) {
      if (latest.current === own) setLoadError((error as Error).message)
    }
  })
  useEffect(() => startRefreshLoop(() => load()), [generation])

  const run = async (agentId: string | undefined, work: () => Promise<void>) => {
    if (busy || action.running) return
    latest.current = {}
    setActing(agentId)
    onBusyChange(true)
    await action.run(work)
    onBusyChange(false)
    setActing(undefined)
  }
  const replace = (agent: AgentRuntimeStatus) => {
    setAgents((list) => list?.map((each) => (each.id === agent.id ? agent : each)))
    if (agent.auth.status === 'signed-in')
      setSignIn((pending) => (pending?.agentId === agent.id ? undefined : pending))
  }
  const enable = async ({ id, enabled, plugin }: AgentRuntimeStatus) => {
    if (enabled || plugin) return
    replace(await updateAgentRuntime(id, { enabled: true }))
    notifyModelsChanged()
  }
  const beginSignIn = async ({ id }: AgentRuntimeStatus) => {
    const way = await agentRuntimeLogin(id)
    setSignIn({ agentId: id, ...way })
    if ('url' in way) await link.open(way.url)
  }
  const lookAgain = async ({ id }: AgentRuntimeStatus) => {
    const agent = await recheckAgentRuntime(id)
    replace(agent)
    if (!agent.installed) return notifyModelsChanged()
    onSelect(id)
    if (agent.enabled) notifyModelsChanged()
    else await enable(agent)
    if (isSignedOut(agent) && signIn?.agentId !== id) await beginSignIn(agent)
  }

  return {
    agents,
    error: action.failure?.message ?? loadError,
    acting,
    signIn,
    failedUrl: link.failedUrl,
    openLink: (url: string) => void link.open(url),
    choose(agent: AgentRuntimeStatus) {
      onSelect(agent.id)
      void run(agent.id, async () => {
        if (!isSignedOut(agent) && agentNeedsRecheck(agent)) return lookAgain(agent)
        await enable(agent)
        if (isSignedOut(agent)) await beginSignIn(agent)
      })
    },
    recheck(agent: AgentRuntimeStatus) {
      onSelect(agent.id)
      void run(agent.id, () => lookAgain(agent))
    },
    openGuide(agent: AgentRuntimeStatus, url: string) {
      onSelect(agent.id)
      void run(agent.id, () => link.open(url))
    },
    rescan: () =>
      run(undefined, async () => {
        setAgents(await listAgents(true))
        setLoadError(undefined)
        notifyModelsChanged()
      }),
  }
}

/** A service that works with no outside agents has no such list. */
async function listAgents(recheck = false) {
  try {
    return await listAgentRuntimes(recheck)
  } catch (error) {
    if (error instanceof ApiError && error.status === 404) return []
    throw error
  }
}
