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
