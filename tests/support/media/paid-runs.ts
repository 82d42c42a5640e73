// Generations of two paid steps in a process of their own: `paid-runs.ts <data folder> <vendor address> <recovery id>…`.
// Each tells the vendor of every point that it passes, so that a test can kill it there. Prints how each ended, as JSON.
// A recovery id that begins with "3d" uses the 3D journal, any other the media journal.
import { errorMessage } from '#shared/core/error-message.ts'
import { DEFAULT_MODEL_3D } from '#shared/media/generation-config.ts'
import type { MediaTaskJournal } from '../../../daemon/media/jobs/media-task-journal/index.ts'
import type { Model3DGenerationInput } from '../../../daemon/media/model3d/model3d.ts'
import { ToolRunner, type ToolRunnerNeeds } from '../../../daemon/tools/runner/index.ts'

const [dataDirectory, vendor, ...ids] = process.argv.slice(2) as [string, string, ...string[]]
const STEPS = ['generate', 'texture']
const tasks = new Map<string, unknown>()

async function runSteps(
  id: string,
  record: (step: string, pay: () => Promise<{ taskId: string }>) => Promise<{ taskId: string }>,
) {
  const reach = async (point: string) => (await fetch(`${vendor}/${id}/${point}`)).text()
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

async function withMediaJournal(id: string, journal: MediaTaskJournal) {
  const start = await journal.begin({ prompt: 'A fox' })
  if (start.state === 'done') return start.outputs
  if (start.state !== 'new') throw new Error(start.state)
  const taskIds = await runSteps(id, (step, pay) => journal.submit(step, 'adapter', { step }, pay))
  await journal.finish(taskIds)
  return taskIds
}

/** As a built-in client uses the 3D journal, and a plugin's provider the media journal. The prompt is the recovery id. */
async function generate({ prompt: id = '', execution, journal }: Model3DGenerationInput) {
  const taskIds = id.startsWith('3d')
    ? runSteps(id, (step, pay) => execution!.submitted(step, 'connection', { step }, pay))
    : withMediaJournal(id, journal!)
  tasks.set(id, await taskIds)
  const model = await fetch(`${vendor}/${id}/download/model`)
  return { bytes: await model.bytes(), mediaType: 'model/gltf-binary' }
}

const runner = new ToolRunner({
  dataDirectory,
  models3D: { generate, resolveOperationModel: async () => DEFAULT_MODEL_3D },
  log: { info() {}, warn() {} },
  model3DRecovery: { forTask: async () => undefined },
} as unknown as ToolRunnerNeeds)
const outcomes = ids.map((id) =>
  runner
    .runPrepared('image-to-3d', { operation: 'text', prompt: id, images: [] }, undefined, { recoveryId: id })
    .then(() => tasks.get(id), errorMessage),
)
process.stdout.write(JSON.stringify(await Promise.all(outcomes)))
