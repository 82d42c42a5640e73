import { spawnSync } from 'node:child_process'

/** Whether a process still runs. One that ended but that nobody has reaped yet doesn't count. */
export function isProcessRunning(pid: number): boolean {
  if (process.platform === 'win32') {
    return spawnSync('tasklist', ['/fi', `pid eq ${pid}`])
      .stdout.toString()
      .includes(String(pid))
  }
  const state = spawnSync('/bin/ps', ['-o', 'stat=', '-p', String(pid)])
    .stdout.toString()
    .trim()
  return state !== '' && !state.startsWith('Z')
}

/** The processes whose environment has this text, such as the path of a test's own folder. Not for Windows. */
export function processesWith(text: string): string[] {
  const { stdout } = spawnSync('/bin/ps', ['axeww', '-o', 'command='], { env: {}, maxBuffer: 2 ** 28 })
  return stdout
    .toString()
    .split('\n')
    .filter((line) => line.includes(text))
}
