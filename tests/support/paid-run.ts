// A generation of two paid steps in a process of its own: `paid-run.ts <journal> <data folder> <vendor address>`.
// It tells the vendor of every point that it passes, so that a test can kill it there, and prints how it ended.
import { errorMessage } from '#shared/core/error-message.ts'
import { DEFAULT_MODEL_3D } from '#shared/media/generation-config.ts'
import type { MediaTaskJournal } from '../../daemon/media/jobs/media-task-journal/index.ts'
import type { Model3DGenerationInput } from '../../daemon/media/model3d/model3d.ts'
import { ToolRunner, type ToolRunnerNeeds } from '../../daemon/tools/runner/index.ts'
import { makeGlb } from './glb.ts'

const [kind, dataDirectory, vendor] = process.argv.slice(2) as [string, string, string]
const STEPS = ['generate', 'texture']
let tasks: unknown

async function reach(point: string) {
  return (await fetch(`${vendor}/${point}`)).text()
}

async function runSteps(
  record: (step: string, pay: () => Promise<{ taskId: string }>) => Promise<{ taskId: string }>,
) {
  const taskIds: string[] = []
  for (const step of STEPS) {
    await reach(`before/${step}`)
    const { taskId } = await record(step, async () => {
      await reach(`marked/${step}`)
      const taskId = await reach(`pay/${step}`)
      await reach(`answered/${step}`)
      return { taskId }
    })
    await reach(`after/${step}`)
    taskIds.push(taskId)
  }
  return taskIds.join()
}

async function withMediaJournal(journal: MediaTaskJournal) {
  const start = await journal.begin({ prompt: 'A fox' })
  if (start.state === 'done') return start.outputs
  if (start.state !== 'new') throw new Error(start.state)
  const taskIds = await runSteps((step, pay) => journal.submit(step, 'adapter', { step }, pay))
  await journal.finish(taskIds)
  return taskIds
}

/** As a built-in client uses the 3D journal, and a plugin's provider the media journal. */
async function generate({ execution, journal }: Model3DGenerationInput) {
  tasks = await (kind === '3d'
    ? runSteps((step, pay) => execution!.submitted(step, 'connection', { step }, pay))
    : withMediaJournal(journal!))
  await reach('end')
  return { bytes: await makeGlb(), mediaType: 'model/gltf-binary' }
}

const runner = new ToolRunner({
  dataDirectory,
  models3D: { generate, resolveOperationModel: async () => DEFAULT_MODEL_3D },
  log: { info() {}, warn() {} },
} as unknown as ToolRunnerNeeds)
const outcome = await runner
  .runPrepared('image-to-3d', { operation: 'text', prompt: 'A fox', images: [] }, undefined, {
    recoveryId: 'recovery-id',
  })
  .then(() => tasks, errorMessage)
process.stdout.write(String(outcome))
