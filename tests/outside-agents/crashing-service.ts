// The service with an agent that writes a file, and kills the service in the middle of the turn "Crash".
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DRIVERS } from '../../daemon/agent-runtimes/drivers.ts'
import { MemoryAgent } from './memory-driver.ts'

DRIVERS.claudeCode = ({ resume, workspacePath }) => {
  const agent = new MemoryAgent()
  agent.will(({ input, sink }) => {
    if (input.text !== 'Crash') return sink.textDone('answer', input.text)
    sink.toolCall('1', 'write', { path: 'half.txt' })
    sink.toolStarted('1')
    writeFileSync(join(workspacePath, 'half.txt'), '')
    process.kill(process.pid, 'SIGKILL')
  })
  return agent.driver(resume)
}
await import('../../daemon/server.ts')
