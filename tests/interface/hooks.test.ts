import { expect, test } from 'vitest'
import type { Probe } from '../../renderer/client/hooks-probe.tsx'
import { sharedInterface } from '../support/browser.ts'

const app = sharedInterface()

async function openProbe() {
  const { page } = await app.openPage('kit.html')
  const probe = await page.evaluateHandle<Probe>(
    `import('/client/hooks-probe.js').then(({ createProbe }) => createProbe())`,
  )
  await probe.evaluate(({ show }) => show('a'))
  const until = <Value>(read: (probe: Probe) => Value) => expect.poll(() => probe.evaluate(read))
  const aborted = () => until(({ calls }) => calls.map(({ signal }) => signal?.aborted))
  return { page, probe, until, aborted }
}

test('the newest answer wins, a failure keeps the last one, and leaving cancels', async () => {
  const { page, probe, until, aborted } = await openProbe()
  const shown = () => until(({ hooks: { read } }) => [read.data, read.error, read.loading])
  await aborted().toEqual([false])

  const other = await page.context().newPage()
  await other.goto(page.url())
  await other.evaluate(`import('/client/models-changed.js').then((module) => module.notifyModelsChanged())`)
  await aborted().toEqual([true, false])
  await probe.evaluate(({ calls }) => [calls[1]!.resolve('new'), calls[0]!.resolve('old')])
  await shown().toEqual(['new', undefined, false])

  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await aborted().toHaveLength(3)
  await probe.evaluate(({ calls }) => calls[2]!.reject(new Error('No answer.')))
  await shown().toEqual(['new', 'No answer.', false])

  await probe.evaluate(({ hooks }) => void hooks.read.reload())
  await aborted().toHaveLength(4)
  await probe.evaluate(({ hooks, calls }) => [hooks.read.set('saved'), calls[3]!.resolve('before the save')])
  await shown().toEqual(['saved', undefined, false])

  await probe.evaluate(({ show }) => show('b'))
  await shown().toEqual([undefined, undefined, true])
  await probe.evaluate(({ show }) => show())
  await aborted().toEqual([true, false, false, true, true])
})

test('an action runs once at a time, and a failed one can be tried again', async () => {
  const { probe, until, aborted } = await openProbe()
  const shown = () => until(({ hooks: { action } }) => [action.running, action.error])
  await aborted().toHaveLength(1)

  await probe.evaluate(({ hooks: { action }, call }) => {
    void action.run(call, 'first')
    void action.run(call, 'second')
  })
  await shown().toEqual(['first', undefined])
  await probe.evaluate(({ calls }) => calls[1]!.reject(new Error('The disk is full.')))
  await shown().toEqual([undefined, 'The disk is full.'])

  await probe.evaluate(({ hooks }) => hooks.action.retry())
  await shown().toEqual(['first', undefined])
  await probe.evaluate(({ calls }) => calls[2]!.resolve('done'))
  await shown().toEqual([undefined, undefined])
  await aborted().toHaveLength(3)
})
