import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { temporaryFolder } from '../support/temporary-folder.ts'

export const LISTED_MODEL = { provider: 'claude-code-cli', id: 'small' }

/** Answers the service's probes as Claude Code does, and nothing else. */
const PROGRAM = `#!${process.execPath}
const [command] = process.argv.slice(2)
const models = ['small', 'large'].map((value) => ({
  value, displayName: value, supportsEffort: true, supportedEffortLevels: ['low', 'high'],
}))
if (command === '--version') console.log('2.1.400')
else if (command === 'auth') console.log(JSON.stringify({ loggedIn: true, authMethod: 'claude.ai' }))
else process.stdin.on('data', (line) => {
  const response = { request_id: JSON.parse(line).request_id, subtype: 'success', response: { models } }
  console.log(JSON.stringify({ type: 'control_response', response }))
})
`

/** A folder for `BRIVALTO_AGENT_PATH` with an agent that is installed and signed in. A test supplies its driver. */
export async function listedAgentFolder(): Promise<string> {
  const folder = await temporaryFolder()
  await writeFile(join(folder, 'claude'), PROGRAM, { mode: 0o755 })
  return folder
}
