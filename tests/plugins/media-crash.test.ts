/*
 * Kills the runner process at chosen moments of a paid media job and checks that a second run of
 * the same job isn't billed again. The fake vendor triggers the kill when a request has reached it
 * but has no answer yet, and it keeps the list of paid requests. A new runner then starts on the
 * same data directory, so what it knows of the earlier run comes from disk. A kill during free
 * polling must let the job finish, while a kill during a paid submission must make it stop with an
 * error.
 */
import { expect, test } from 'vitest'
import type { ToolId } from '#shared/core/contracts.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import type { ToolRequest } from '../../daemon/tools/runner/tool-request.ts'
import { startStudioVendor, STUDIO_KEY } from '../support/media/studio-vendor.ts'
import { startRunnerProcess } from '../support/media/vendor-server/runner-process.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'

const model = (id: string) => ({ provider: 'plugin.example.studio.main', id })
/** The rig belongs to every animation of the character, so this one's receipt doesn't name it. */
const UNCONFIRMED = 'Studio may have started this 3d already, but its answer was lost.'
const LOST = 'This paid step may already have been submitted, but its response was lost.'

// `paid` lists the submissions in the order in which the tool makes them. `free` is the start of
// an unpaid polling request, or empty for a tool that has none.
test.each<{ tool: ToolId; request: ToolRequest; paid: string[]; free: string }>([
  {
    tool: 'generate-image',
    request: { prompt: 'A fox', imageModel: model('painter'), resolution: '1K', aspectRatio: '1:1' },
    paid: ['POST /v1/jobs'],
    free: 'GET /v1/jobs/',
  },
  {
    tool: 'generate-audio',
    request: { prompt: 'Hello', kind: 'speech', voiceId: 'fox', model: model('narrator') },
    paid: ['POST /v1/speech'],
    free: '',
  },
  {
    tool: 'animate-3d',
    request: { path: 'fox.glb', actionIds: ['walk'], model: model('puppeteer') },
    paid: ['POST /v1/rigs', 'POST /v1/jobs'],
    free: 'GET /v1/jobs/',
  },
])(
  'killed around each paid step of $tool, a second run pays nothing twice',
  { timeout: 180_000 },
  async ({ tool, request, paid, free }) => {
    await using studio = await startStudioVendor()
    // Declared after the studio, so it is disposed first and the runners end before the vendor
    // they talk to. Runners started after a kill are added to it too.
    await using processes = new AsyncDisposableStack()
    const dataDirectory = await temporaryFolder()
    const start = async () => processes.use(await startRunnerProcess(dataDirectory, studio))
    let runner = await start()
    await runner.call('connectPlugin', 'example/studio', STUDIO_KEY)
    await runner.call('addFile', 'fox.glb', studio.files.model)
    /** Each job has a height of its own, so that none reuses another's rig. */
    const run = (job: number) => {
      // Job 0 is 1 m tall, job 1 is 2 m, and so on. For other tools `own` is false, and spreading
      // that adds nothing.
      const own = tool === 'animate-3d' && { heightMeters: job + 1 }
      return runner.call('generate', tool, { ...request, ...own }, `job-${job}`).catch(errorMessage)
    }
    // The hook is cleared before the next runner starts, or the repeated request would kill that
    // one as well.
    const killRun = async (job: number, line: string) => {
      studio.beforeAnswer((sent) => sent.line.startsWith(line) && runner.kill())
      expect(await run(job)).toBe('Killed')
      studio.beforeAnswer(() => {})
      runner = await start()
    }

    // The job was paid for before the kill, so the second run picks it up and the paid list still
    // holds each step once.
    if (free) await killRun(0, free)
    expect([await run(0), studio.paid().map(({ line }) => line)]).toEqual(['Saved', paid])

    // Before a submission is answered, nobody knows its outcome, so the job stops.
    for (const [index, line] of paid.entries()) {
      // Job 0 is already saved, so the steps use jobs from 1 up. For `animate-3d`, job 1 dies at
      // the rig and job 2 at the animation, after paying for its own rig.
      await killRun(index + 1, line)
      // Counted after the kill, as the vendor may have billed the lost submission; the rerun must
      // add nothing to it.
      const billed = studio.paid().length
      expect(await run(index + 1)).toContain(line === 'POST /v1/rigs' ? UNCONFIRMED : LOST)
      expect(studio.paid()).toHaveLength(billed)
    }
  },
)
