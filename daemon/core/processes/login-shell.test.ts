import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { folderWith } from '../../../tests/support/temporary-folder.ts'
import { readLoginShellPath } from './login-shell.ts'

test.skipIf(process.platform === 'win32')(
  'the PATH is there at once beside a program that the startup file leaves running',
  async () => {
    const startup = 'PATH=/my/tools:$PATH\nsleep 600 &\necho $! > "$HOME/sleep.pid"\n'
    const home = await folderWith({ '.bash_profile': startup })
    expect(await readLoginShellPath(home, { SHELL: '/bin/bash' }, 2 ** 31 - 1)).toMatch(/^\/my\/tools:/)
    const pid = Number(await readFile(join(home, 'sleep.pid'), 'utf8'))
    onTestFinished(() => void process.kill(pid))
    expect(process.kill(pid, 0)).toBe(true)
  },
)
