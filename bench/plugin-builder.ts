/*
 * Measures the Plugin Builder in three ways: checking a large draft on disk, listing many setup
 * sessions through a service, and showing a changed panel in the built interface. The draft check
 * runs in this process, so the event loop's delay can be watched during it. The panel measurement
 * joins a scripted model, a service and a browser page: the model calls `prepare`, and the page
 * reports when a new frame is ready.
 */
import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdtempDisposable, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { promisify } from 'node:util'
import type { PluginSetupSummary } from '#shared/plugins/builder/draft.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { inspectPluginDraft } from '../daemon/plugins/builder/plugin-draft/index.ts'
import { ICON } from '../tests/interface/plugins/notes-plugin.ts'
import { writePlugin } from '../tests/plugins/plugin-folders.ts'
import { startScriptedModelServer } from '../tests/support/scripted-model-server.ts'
import type { Bench, Measurement } from './run.ts'
import { startBenchService } from './support/bench-service.ts'
import { openBuiltInterface } from './support/built-interface.ts'
import { median, timed } from './support/timing.ts'

/**
 * 1,000 files of 20,000 bytes make the 20 MB that the measurement's name states, so the name has
 * to change with these numbers.
 */
const FILES = 1000
const FILE_BYTES = 20_000
const RUNS = 15
const WORKSPACES = 200
const PREPARES = 7

/** What the Plugin Builder does every few seconds, or while someone waits. */
const bench: Bench = async () => [...(await drafts()), await workspaces(), await preparedPanel()]
export default bench

/** The Builder's panel reads the draft every three seconds while the agent works. */
async function drafts(): Promise<Measurement[]> {
  await using folder = await mkdtempDisposable(join(tmpdir(), 'brivalto-bench-'))
  // Spreads the files over ten folders: index 123 becomes `3/123.bin`.
  const names = Array.from({ length: FILES }, (_, index) => `${index % 10}/${index}.bin`)
  await writePlugin(folder.path, {
    manifest: { id: 'personal/large' },
    files: Object.fromEntries(names.map((name) => [name, randomBytes(FILE_BYTES)])),
  })
  // A draft that fails its check could return early and look fast, so it stops the benchmark.
  const view = async () => {
    if (!(await inspectPluginDraft(folder.path)).plugin) throw new Error('The measured draft is not valid.')
  }
  // One check outside the timing, so that first-time costs do not enter the samples or the loop's
  // delay.
  await view()
  const loop = monitorEventLoopDelay({ resolution: 1 })
  loop.enable()
  const ours: number[] = []
  for (let run = 0; run < RUNS; run++) ours.push(await timed(view))
  // The monitor stops before `sha256sum` runs, so `loop.max` covers the draft checks alone. It is
  // in nanoseconds: 12,000,000 becomes 12 ms.
  loop.disable()
  const theirs: number[] = []
  for (let run = 0; run < RUNS; run++)
    theirs.push(await timed(() => promisify(execFile)('sha256sum', names, { cwd: folder.path })))
  return [
    {
      what: 'Checking a draft of 1,000 files and 20 MB',
      ours: median(ours),
      reference: median(theirs),
      referenceName: 'sha256sum',
      limit: 3,
    },
    { what: 'The longest that a request waits meanwhile', ours: loop.max / 1e6, limit: 20 },
  ]
}

async function workspaces(): Promise<Measurement> {
  await using service = await startBenchService()
  for (let number = 0; number < WORKSPACES; number++) await service.send('/plugins/setup-sessions', {})
  const times: number[] = []
  // Reading and parsing the body belongs to the time, since the list is of no use before that.
  for (let run = 0; run < RUNS; run++)
    times.push(await timed(async () => (await service.send('/plugins/setup-sessions')).json()))
  return { what: `Listing ${WORKSPACES} workspaces`, ours: median(times), limit: 200 }
}

/** From the moment that the agent is told of its `prepare` until the changed page is ready beside the chat. */
async function preparedPanel(): Promise<Measurement> {
  let told = 0
  await using service = await startBenchService({ BRIVALTO_PLUGIN_FRAME_ANCESTORS: 'http://127.0.0.1:*' })
  const model = await startScriptedModelServer({ aside: 'Clock' })
  await service.send('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  await service.send('/settings/models/providers/custom', model.provider)
  const created = await service.send('/plugins/setup-sessions', {})
  const { projectId } = (await created.json()) as PluginSetupSummary
  const project = (await (await service.send(`/projects/${projectId}`)).json()) as ProjectRecord
  const draft = await writePlugin(join(project.workspacePath, 'clock'), {
    manifest: {
      id: 'personal/clock',
      icon: './icon.svg',
      contributes: { panels: [{ id: 'main', title: 'Clock', area: 'right', entry: './ui/index.html' }] },
    },
    files: { 'icon.svg': ICON, 'ui/index.html': '', 'ui/page.js': PAGE_SCRIPT },
  })
  await using app = await openBuiltInterface()
  const { page } = await app.openPage(`#/projects/${projectId}`, { service })
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  const prepare = { name: 'plugin_manage', args: { action: 'prepare', input: { path: 'clock' } } }

  const times: number[] = []
  for (let run = 0; run < PREPARES; run++) {
    // The title changes with every run, so each `prepare` finds a page that differs from the last.
    await writeFile(join(draft, 'ui/index.html'), `<!doctype html><title>${run}</title>${SCRIPT_TAG}`)
    // Resolved only after the page has reported its new frame, so the turn's end does not come
    // before the measured moment.
    const until = Promise.withResolvers<void>()
    // The first reply makes the agent call `prepare`. The second is a function, so `told` is taken
    // when that reply is asked for, which is after the tool's result.
    model.reply({ calls: [prepare] }, () => {
      told = Date.now()
      return { text: `Done ${run}.`, until: until.promise }
    })
    await prompt.fill('Go on')
    await prompt.press('Enter')
    // Polls inside the page every 5 ms, without a round trip for each look. The frame of the
    // previous run may still be shown and ready, so its element is kept in `window.lastFrame` and
    // a different element has to appear. In the first run there is none, and the first ready frame
    // counts.
    const ready = await page.evaluate<number>(`new Promise((resolve) => {
      const shown = () => document.querySelector('.plugin-frame[data-ready]')
      const before = window.lastFrame
      const look = () => {
        if (!shown() || shown() === before) return setTimeout(look, 5)
        window.lastFrame = shown()
        resolve(Date.now())
      }
      look()
    })`)
    // The two moments come from different processes. `Date.now()` gives them a common clock, where
    // `performance.now()` starts from its own origin in each.
    times.push(ready - told)
    until.resolve()
    // The next prompt must wait for this turn's text and for the Send button, or it would meet a
    // turn that is still running.
    await page.locator('.turn').getByText(`Done ${run}.`).waitFor()
    await page.getByRole('button', { name: 'Send' }).waitFor()
  }
  await model.close()
  return { what: 'A changed panel shows after `prepare`', ours: median(times), limit: 1000 }
}

const SCRIPT_TAG = '<script type="module" src="./page.js"></script>'
const PAGE_SCRIPT = `import { connect } from '/_brivalto/plugin-ui.js'\nawait connect()`
