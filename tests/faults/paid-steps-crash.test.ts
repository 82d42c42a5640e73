/*
 * Kills a process in the middle of paid work and checks that a second run with the same ids pays
 * for nothing twice. `EXPECTED` maps each recovery id to the outcome of the second run and to the
 * steps paid in both runs together. A local server plays the vendor: it notes payments and
 * withholds one answer per id, at the point that the id names. When the last id is held it kills
 * the first run, and the second then gets its answers.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { closeServer, listen } from '../../daemon/core/http/loopback.ts'
import { makeGlb } from '../support/media/glb.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'

const PAID_RUNS = fileURLToPath(new URL('../support/media/paid-runs.ts', import.meta.url))
const BOTH = ['generate', 'texture']
const FINISHED = 'generate-task,texture-task'

const JOURNALS = [
  {
    journal: 'media',
    // A receipt without a step can't prove that nothing was sent.
    untouched: { outcome: 'unconfirmed', paid: [] },
    lost: 'This paid step may already have been submitted, but its response was lost. Check the provider before starting a new generation.',
  },
  {
    journal: '3d',
    untouched: { outcome: FINISHED, paid: BOTH },
    lost: 'Submission could not be confirmed. Check the provider dashboard before starting a new generation.',
  },
]

/** By recovery id, which names the journal and the point at which the first run is killed. */
const EXPECTED = Object.fromEntries(
  JOURNALS.flatMap(({ journal, untouched, lost }) =>
    [
      { point: 'before-generate', ...untouched },
      { point: 'marked-generate', outcome: lost, paid: [] },
      { point: 'pay-generate', outcome: lost, paid: ['generate'] },
      { point: 'answered-generate', outcome: lost, paid: ['generate'] },
      { point: 'after-generate', outcome: FINISHED, paid: BOTH },
      { point: 'marked-texture', outcome: lost, paid: ['generate'] },
      { point: 'pay-texture', outcome: lost, paid: BOTH },
      { point: 'answered-texture', outcome: lost, paid: BOTH },
      { point: 'after-texture', outcome: FINISHED, paid: BOTH },
      { point: 'download-model', outcome: FINISHED, paid: BOTH },
    ].map(({ point, ...result }) => [`${journal}-${point}`, result]),
  ),
)

// All runs share one process. The vendor holds each at its point, and one kill ends them all.
test('after a kill at any point, a second run under the same recovery id never pays again', async () => {
  const [folder, model] = await Promise.all([temporaryFolder(), makeGlb()])
  const ids = Object.keys(EXPECTED)
  const paid = new Map(ids.map((id) => [id, [] as string[]]))
  const held = new Set<string>()
  const vendor = createServer(({ url = '' }, response) => {
    // A path such as `/3d-pay-texture/pay/texture` gives the id, the action and the step. The
    // payment is noted before the answer may be withheld, so a step counts as paid even if its
    // response is lost.
    const [, id, action, step] = url.split('/') as [string, string, string, string]
    if (action === 'pay') paid.get(id)!.push(step)
    // Answers at once unless this request is the point in the id's name, for the first time. In
    // the second run the id is already in `held`, so the same request gets through.
    if (held.has(id) || !id.endsWith(`-${action}-${step}`))
      return void response.end(action === 'download' ? model : `${step}-task`)
    // No response is sent here, which leaves the first run waiting. `doomed` is assigned further
    // down, but requests can't arrive before that process has started.
    if (held.add(id).size === ids.length) doomed.kill('SIGKILL')
  })
  const address = await listen(vendor, 0)
  onTestFinished(() => closeServer(vendor))
  const run = () => {
    const child = spawn(process.execPath, [PAID_RUNS, folder, address, ...ids], { env: {} })
    onTestFinished(() => void child.kill('SIGKILL'))
    return child
  }

  const doomed = run()
  // Ending by the signal shows that each id reached its point. A run that finished or failed by
  // itself would have an exit code.
  expect(await once(doomed, 'exit')).toEqual([null, 'SIGKILL'])
  // The outcomes come in the order of the ids passed as arguments, and are matched to them by
  // position.
  const outcomes = JSON.parse(await text(run().stdout)) as string[]
  expect(
    Object.fromEntries(ids.map((id, at) => [id, { outcome: outcomes[at], paid: paid.get(id) }])),
  ).toEqual(EXPECTED)
})
