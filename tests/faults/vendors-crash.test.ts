import { expect, test } from 'vitest'
import type { ToolId } from '#shared/core/contracts.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import type { ToolRequest } from '../../daemon/tools/runner/tool-request.ts'
import { texturedGlb } from '../support/media/glb.ts'
import { startVendorServer, VENDOR_KEY, type VendorRequest } from '../support/media/vendor-server/index.ts'
import { startRunnerProcess } from '../support/media/vendor-server/runner-process.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'

const UNCONFIRMED =
  'Submission could not be confirmed. Check the provider dashboard before starting a new generation.'
const text = (provider: string, id: string): ToolRequest => ({
  operation: 'text',
  prompt: 'A fox',
  images: [],
  model: { provider, id },
})
const animation = (provider: string, actionIds: (number | string)[]): ToolRequest => ({
  path: 'fox.glb',
  actionIds,
  model: { provider, id: 'connection' },
})

interface Row {
  what: string
  tool: ToolId
  request: ToolRequest
  stages: number
  /** The first stage costs nothing, and may be submitted again. */
  beginsFree?: boolean
  /** The last stages whose results are kept when a later one is lost. */
  separate?: number
}

test.each<Row>([
  {
    what: "Meshy's model from text",
    tool: 'image-to-3d',
    request: text('meshy', 'meshy-7.1'),
    stages: 1,
  },
  {
    what: "Meshy's rig and batches",
    tool: 'animate-3d',
    request: animation('meshy', [...Array(11).keys()]),
    stages: 3,
    separate: 2,
  },
  {
    what: "Tripo's rig check, rig and moves",
    tool: 'animate-3d',
    request: animation('tripo', ['preset:biped:run', 'preset:biped:idle']),
    stages: 4,
    beginsFree: true,
    separate: 2,
  },
  {
    what: "Hyper3D's generation",
    tool: 'image-to-3d',
    request: text('hyper3d', 'Gen-2.5-Medium'),
    stages: 1,
  },
])(
  'killed around $what, a second run pays nothing twice',
  { timeout: 180_000 },
  async ({ tool, request, stages, beginsFree = false, separate = 1 }) => {
    await using vendors = await startVendorServer()
    await using processes = new AsyncDisposableStack()
    const dataDirectory = await temporaryFolder()
    const start = async () => processes.use(await startRunnerProcess(dataDirectory, vendors))
    let runner = await start()
    await runner.call('connect', VENDOR_KEY)
    await runner.call('addFile', 'fox.glb', await texturedGlb())

    /** Each job has a height of its own, so that none reuses another's rig. */
    const run = (job: number) =>
      runner
        .call(
          'generate',
          tool,
          { ...request, ...(tool === 'animate-3d' && { heightMeters: job + 1 }) },
          `job-${job}`,
        )
        .catch(errorMessage)
    const killRun = async (job: number, isThePoint: (request: VendorRequest) => boolean) => {
      vendors.beforeAnswer((request) => isThePoint(request) && runner.kill())
      expect(await run(job)).toBe('Killed')
      vendors.beforeAnswer(() => {})
      runner = await start()
    }

    // While each task is being polled: the job goes on from there.
    for (let stage = 1; stage <= stages; stage++)
      await killRun(0, ({ isPaid }) => !isPaid && vendors.paid().length === stage)
    expect([await run(0), vendors.paid().length]).toEqual(['Saved', stages])

    // Before each submission is answered: nobody knows its task, so the job stops there.
    for (let stage = 1; stage <= stages; stage++) {
      const paid = vendors.paid().length + stage
      await killRun(stage, () => vendors.paid().length === paid)
      const isFree = beginsFree && stage === 1
      const outcome = isFree || stage > stages - separate + 1 ? 'Saved' : UNCONFIRMED
      expect([await run(stage), vendors.paid().length]).toEqual([outcome, isFree ? paid + stages : paid])
    }
  },
)
