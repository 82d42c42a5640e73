import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startPeers } from './harness.ts'
import { CLAUDE_CODE, CODEX, OPENCODE } from './tools.ts'

// No driver takes part, so a failure here points to a new version of the tool or to the scripted model.
test.each([
  { peer: CODEX, args: ['exec', '--skip-git-repo-check', '--dangerously-bypass-approvals-and-sandbox'] },
  { peer: CLAUDE_CODE, args: ['--print', '--permission-mode', 'bypassPermissions'] },
  { peer: OPENCODE, args: ['run', '--standalone', '--auto'] },
])('$peer.command runs a scripted turn offline', async ({ peer, args }) => {
  const peers = await startPeers([peer])
  const cwd = await temporaryFolder()
  peers.script(
    { thinking: 'A file will do.', calls: [peer.shell('touch fox.txt')] },
    { text: 'The fox is there.' },
  )

  const run = promisify(execFile)(peer.command, [...args, 'Make a fox'], {
    cwd,
    env: peers.machine.environment,
  })
  await expect.poll(() => peers.machine.runningTools().map(({ pid }) => pid)).toContain(run.child.pid)
  run.child.stdin!.end()
  expect((await run).stdout).toContain('The fox is there.')
  expect(existsSync(join(cwd, 'fox.txt'))).toBe(true)
})
