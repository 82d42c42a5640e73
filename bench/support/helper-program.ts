import { fork } from 'node:child_process'

/** When the program crashes, the part fails at once, in place of waiting for its messages. */
export function forkHelper(program: URL, parameters: string[] = []) {
  const helper = fork(program, parameters)
  helper.once('exit', (code) => {
    if (code) throw new Error(`${program.pathname} has failed`)
  })
  return helper
}
