/*
 * Checks a tool call from its request to its end, and the error log that a project keeps for its
 * plugins. The first test replays table rows against one pending call: each row mixes answers from
 * windows with jumps of a fake clock, and states which answers were accepted and how the call
 * ended. The second writes to real temporary folders, since it is about file sizes and symbolic
 * links.
 */
import { mkdir, readdir, readFile, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { PageToolAnswer } from '#shared/plugins/pages/api.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { projectPluginErrorLog, recordProjectPluginError } from './error-log.ts'
import { PluginPageTools } from './page-tools.ts'

/**
 * The loop below compares steps with this very object, so a row must use the constant; an equal
 * literal would skip the `running` check.
 */
const STARTED = { started: true } as const

// In the last row the claim comes at 14,000 ms, inside the 15,000 ms for claiming, and starts the
// call's own 5000 ms. Progress at 4999 ms doesn't extend that, so 1 ms later the call ends and the
// result is turned away.
test.each<{
  name: string
  windows?: number
  /**
   * A number moves the clock on by that many milliseconds; anything else is sent as an answer.
   */
  steps: (PageToolAnswer | number)[]
  /**
   * One entry for each answer, none for a clock step.
   */
  taken: boolean[]
  end: string
}>([
  {
    name: 'no window',
    windows: 0,
    steps: [],
    taken: [],
    end: "409 a/b's draw runs in its panel, so the project must be open in Brivalto. Ask the person to open it.",
  },
  {
    name: 'only the first claim counts',
    steps: [{ result: 1 }, STARTED, STARTED, { declined: 'Busy.' }, { result: 2 }],
    taken: [false, true, false, true, true],
    end: '2',
  },
  { name: 'the page fails', steps: [STARTED, { error: 'No ink' }], taken: [true, true], end: '502 No ink' },
  {
    name: 'every window declines',
    steps: [{ declined: 'Hidden.' }, { declined: 'Hidden.' }],
    taken: [true, true],
    end: '409 Hidden. (cancelled)',
  },
  {
    name: 'a window stays silent',
    steps: [{ declined: 'Hidden.' }, 15_000],
    taken: [true],
    end: "504 No window of Brivalto took a/b's draw. The project may not be showing there. (cancelled)",
  },
  {
    name: 'the page is late',
    steps: [14_000, STARTED, 4999, { progress: 'Half' }, 1, { result: 1 }],
    taken: [true, true, false],
    end: "504 a/b's draw didn't answer in 5 seconds (cancelled)",
  },
])('a page tool call: $name', async ({ windows = 2, steps, taken, end }) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const publish = vi.fn()
  const tools = new PluginPageTools({ events: { publish }, windows: () => windows })
  // Both handlers are attached at once, so a call that fails during the steps leaves no unhandled
  // rejection.
  const outcome = tools
    .call({
      projectId: 'p',
      plugin: 'a/b',
      version: '1.0.0',
      panel: 'main',
      tool: 'draw',
      input: {},
      timeoutMs: 5000,
    })
    .then(String, (error) => `${error.statusCode} ${error.message}`)

  const answers: boolean[] = []
  for (const step of steps) {
    // The id that answers must carry is in the payload of the first event, which is published
    // before `call` first yields.
    if (typeof step === 'number') vi.advanceTimersByTime(step)
    else answers.push(tools.answer('p', publish.mock.calls[0]![2].request, step))
    if (step === STARTED)
      expect([tools.running('p', 'a/b', 'main'), tools.running('p', 'a/b', 'side')]).toEqual([true, false])
  }
  // Only the last event counts: a call that ends without a cancel still has its opening event
  // here.
  const wasCancelled = publish.mock.lastCall?.[1] === 'plugin.page.tool.cancel'
  expect([answers, `${await outcome}${wasCancelled ? ' (cancelled)' : ''}`]).toEqual([taken, end])
  expect(tools.running('p', 'a/b', 'main')).toBe(false)
})

test('an error log keeps its newest whole lines, and is never written through a link', async () => {
  const [folder, elsewhere] = [await temporaryFolder(), await temporaryFolder()]
  // Ten lines of 5000 characters go in; the eight newest come back, each cut to 4000.
  for (let index = 0; index < 10; index++)
    await recordProjectPluginError(folder, 'a/b', String(index).repeat(5000))
  const lines = (await readFile(join(folder, projectPluginErrorLog('a/b')), 'utf8')).trimEnd().split('\n')
  expect(lines.map((line) => line.replace(/^\S+Z /, ''))).toEqual(
    [2, 3, 4, 5, 6, 7, 8, 9].map((index) => String(index).repeat(4000)),
  )

  // Here the log itself is a link; further down, a folder above it is.
  await symlink(join(elsewhere, 'log'), join(folder, projectPluginErrorLog('a/c')))
  await recordProjectPluginError(folder, 'a/c', 'Oops')
  await mkdir(join(folder, 'game/.brivalto'), { recursive: true })
  await symlink(elsewhere, join(folder, 'game/.brivalto/local'))
  await recordProjectPluginError(join(folder, 'game'), 'a/b', 'Oops')
  expect(await readdir(elsewhere)).toEqual([])
})
