import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as delay } from 'node:timers/promises'
import { inspectModel3D } from '../daemon/media/model3d/glb/index.ts'
import { MAX_MODEL_BYTES } from '../daemon/media/model3d/model3d.ts'
import { largeGlb } from '../tests/support/glb.ts'
import type { Bench } from './run.ts'

const RUNS = 5

/** A text delta crosses the service on its event loop, so it waits as long as that is held up. */
const bench: Bench = async () => {
  const model = await largeGlb(MAX_MODEL_BYTES)
  const stalls: number[] = []
  for (let run = 0; run < RUNS; run++) stalls.push(await longestStall(() => inspectModel3D(model)))
  return [
    {
      what: 'The longest wait of the event loop while a 100 MiB model is inspected',
      ours: Math.max(...stalls),
      limit: 50,
    },
  ]
}
export default bench

async function longestStall(work: () => Promise<unknown>): Promise<number> {
  const delays = monitorEventLoopDelay({ resolution: 1 })
  delays.enable()
  await delay(10) // the monitor counts from its first tick
  await work()
  await delay(10)
  delays.disable()
  return delays.max / 1e6
}
