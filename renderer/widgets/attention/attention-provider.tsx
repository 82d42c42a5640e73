import {
  createContext,
  use,
  useCallback,
  useEffect,
  useState,
  useSyncExternalStore,
  type ReactNode,
} from 'react'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { request } from '../../client/request.ts'
import { useRuntimeState } from '../../client/use-runtime-state.ts'
import { AgentNoticeStore, type Attention } from './agent-notice-store.ts'

const POLL_PAUSE = 2000
const POLL_TIMEOUT = 5000

/** Outside a provider nothing ever needs attention. */
const AgentNoticeContext = createContext(new AgentNoticeStore())

export function AgentNoticeProvider({ children }: { children: ReactNode }) {
  const [store] = useState(
    () =>
      new AgentNoticeStore((result) => {
        void desktopBridge()
          ?.notifications?.markResultRead?.(result)
          .catch(() => {}) // the shell reads the same notices itself
      }),
  )
  const { status, generation } = useRuntimeState()
  useEffect(() => {
    if (status !== 'ready') return
    const stop = new AbortController()
    void poll(store, stop.signal)
    return () => stop.abort()
  }, [store, status, generation])
  return <AgentNoticeContext value={store}>{children}</AgentNoticeContext>
}

async function poll(store: AgentNoticeStore, stopped: AbortSignal) {
  const signal = AbortSignal.any([stopped, AbortSignal.timeout(POLL_TIMEOUT)])
  await request('GET /agent-notices', { query: { after: store.after }, signal })
    .then((page) => {
      if (!stopped.aborted) store.receive(page)
    })
    .catch(() => {}) // the next poll asks again
  setTimeout(() => {
    if (!stopped.aborted) void poll(store, stopped)
  }, POLL_PAUSE)
}

export function useAgentNoticeStore(): AgentNoticeStore {
  return use(AgentNoticeContext)
}

/** What a project, or one conversation in it, asks of the person. */
export function useProjectAttention(projectId: string, conversationId?: string): Attention | undefined {
  const store = useAgentNoticeStore()
  const subscribe = useCallback((listener: () => void) => store.subscribe(listener), [store])
  return useSyncExternalStore(subscribe, () =>
    conversationId === undefined
      ? store.project(projectId)
      : store.conversation({ projectId, conversationId }),
  )
}
