import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { describe, expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from './support/temporary-folder.ts'

const PAID_RUN = fileURLToPath(new URL('support/paid-run.ts', import.meta.url))
const BOTH = ['generate', 'texture']
const FINISHED = 'generate-task,texture-task'

/** Kills a run at one point, and runs it again under the same recovery id. */
async function killAndRetry(journal: string, point: string) {
  const folder = await temporaryFolder()
  const paid: string[] = []
  let doomed: ChildProcess | undefined
  const vendor = createServer(({ url = '' }, response) => {
    const [, action, step] = url.split('/')
    if (action === 'pay') paid.push(step!)
    if (doomed && url === `/${point}`) doomed.kill('SIGKILL')
    else response.end(`${step}-task`)
  }).listen(0, '127.0.0.1')
  await once(vendor, 'listening')
  onTestFinished(() => vendor.close().closeAllConnections())
  const address = `http://127.0.0.1:${(vendor.address() as AddressInfo).port}`
  const run = () => spawn(process.execPath, [PAID_RUN, journal, folder, address], { env: {} })

  doomed = run()
  expect(await once(doomed, 'exit')).toEqual([null, 'SIGKILL'])
  doomed = undefined
  return { outcome: await text(run().stdout), paid }
}

describe.each([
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
])('the $journal journal never pays twice', ({ journal, untouched, lost }) => {
  test.each([
    { point: 'before/generate', ...untouched },
    { point: 'marked/generate', outcome: lost, paid: [] },
    { point: 'pay/generate', outcome: lost, paid: ['generate'] },
    { point: 'answered/generate', outcome: lost, paid: ['generate'] },
    { point: 'after/generate', outcome: FINISHED, paid: BOTH },
    { point: 'marked/texture', outcome: lost, paid: ['generate'] },
    { point: 'pay/texture', outcome: lost, paid: BOTH },
    { point: 'after/texture', outcome: FINISHED, paid: BOTH },
    { point: 'end', outcome: FINISHED, paid: BOTH },
  ])('killed at $point', async ({ point, ...expected }) => {
    expect(await killAndRetry(journal, point)).toEqual(expected)
  })
})
