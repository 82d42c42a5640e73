// The service with one more agent, as a plugin would add it.
import { setPluginAgentDefinitions } from '../../daemon/agent-runtimes/definitions.ts'
import { OPENCODE_ACP } from './tools.ts'

setPluginAgentDefinitions([
  {
    id: OPENCODE_ACP.runtime,
    name: 'Protocol agent',
    binaries: [OPENCODE_ACP.command],
    versionArgs: ['--version'],
    acp: { plugin: 'test/peers', args: ['acp'] },
  },
])
await import('../../daemon/server.ts')
