import { fork } from 'node:child_process'
import { once } from 'node:events'
import { isolatedEnvironment } from '../../service-environment.ts'
import type { VendorServer } from './index.ts'
import type { RunnerCommands } from './runner-main.ts'

/** The tool runner in a process of its own, to kill or to measure. Start it with `await using`. */
export async function startRunnerProcess(
  dataDirectory: string,
  vendors: Pick<VendorServer, 'serviceOptions'>,
) {
  const isolated = isolatedEnvironment((await vendors.serviceOptions(dataDirectory)).environment)
  const child = fork(new URL('runner-main.ts', import.meta.url), [dataDirectory], {
    env: isolated.environment,
    execArgv: [],
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    serialization: 'advanced',
  })
  const exited = once(child, 'exit')
  const killed = exited.then(() => Promise.reject(new Error('Killed')))
  await Promise.race([once(child, 'message'), killed])

  const waiting: PromiseWithResolvers<unknown>[] = []
  child.on('message', ({ id, result, error }: { id: number; result?: unknown; error?: string }) =>
    error === undefined ? waiting[id]!.resolve(result) : waiting[id]!.reject(new Error(error)),
  )
  const kill = async () => {
    child.kill('SIGKILL')
    await exited
  }
  return {
    /** Fails with "Killed" when the process ends first. */
    call<Name extends keyof RunnerCommands>(name: Name, ...args: Parameters<RunnerCommands[Name]>) {
      const answer = Promise.withResolvers<unknown>()
      child.send({ id: waiting.push(answer) - 1, name, args })
      return Promise.race([answer.promise, killed]) as ReturnType<RunnerCommands[Name]>
    },
    kill,
    async [Symbol.asyncDispose]() {
      await kill()
      isolated[Symbol.dispose]()
    },
  }
}
