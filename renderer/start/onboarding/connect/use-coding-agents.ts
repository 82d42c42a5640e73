import { useState } from 'react'
import { flushSync } from 'react-dom'
import type { AgentRuntimeStatus } from '#shared/agent/agent-runtimes-api.ts'
import { notifyModelsChanged } from '../../../client/models-changed.ts'
import {
  agentRuntimeLogin,
  listAgentRuntimes,
  recheckAgentRuntime,
  updateAgentRuntime,
} from '../../../client/requests/agent-runtimes.ts'
import { useAction } from '../../../client/use-action.ts'
import { useRead, FOLLOW_MODELS } from '../../../client/use-read.ts'
import { useOpenExternalLink } from '../../../settings/parts/external-links.tsx'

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
  /** A sign-in that goes on in the browser or in a terminal. */
  const [signIn, setSignIn] = useState<{ agentId: string; url?: string; command?: string }>()
  const action = useAction()
  const link = useOpenExternalLink()
  const agents = useRead(
    ['onboarding-agents'],
    async (signal) => {
      if (signIn) await recheckAgentRuntime(signIn.agentId)
      const list = await listAgentRuntimes()
      signal.throwIfAborted()
      if (list.find(({ id }) => id === signIn?.agentId)?.auth.status === 'signed-in') {
        flushSync(() => setSignIn(undefined)) // the notification starts another read, which must not find the sign-in
        notifyModelsChanged()
      }
      return list
    },
    FOLLOW_MODELS,
  )

  const run = async (agentId: string | undefined, work: () => Promise<void>) => {
    if (busy || action.busy) return
    onBusyChange(true)
    await action.run(work, agentId)
    onBusyChange(false)
  }
  const replace = (agent: AgentRuntimeStatus) => {
    agents.set((agents.data ?? []).map((each) => (each.id === agent.id ? agent : each)))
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
    agents: agents.data,
    error: action.error ?? agents.error,
    acting: action.running,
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
        agents.set(await listAgentRuntimes(true))
        notifyModelsChanged()
      }),
  }
}
