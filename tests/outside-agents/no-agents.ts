import { RuntimeEventBus } from '#shared/core/events.ts'
import { createAgentRuntimeServices } from '../../daemon/agent-runtimes/index.ts'
import { EventStreams } from '../../daemon/core/http/event-stream.ts'
import { createHttpServer } from '../../daemon/core/http/http-server.ts'

/** The real subsystem on a computer without coding agents, for in-process tests of its neighbours. */
export function noOutsideAgents(dataDirectory: string) {
  return createAgentRuntimeServices({
    dataDirectory,
    environment: { BRIVALTO_AGENT_PATH: '' },
    projects: { list: () => [] },
    streams: new EventStreams(),
    log: createHttpServer().log,
    events: new RuntimeEventBus(),
    sessions: () => ({
      releaseRuntimeSessions() {},
      async releaseAccountProfileSessions() {},
      askApproval: withoutAgent,
      askQuestionnaire: withoutAgent,
    }),
    saveGeneratedImage: withoutAgent,
    pluginMcp: async () => undefined,
    pluginAgents: async () => [],
    onLimitsReported() {},
  })
}

function withoutAgent(): never {
  throw new Error('Only a running coding agent calls this')
}
