// A generation of two paid steps in a process of its own: `paid-run.ts <journal> <folder> <vendor address>`.
// It tells the vendor of every point that it passes, so that a test can kill it there, and prints how it ended.
import { errorMessage } from '#shared/core/error-message.ts'
import { mediaTaskJournal } from '../../daemon/media/jobs/media-task-journal/index.ts'
import { model3DJournal } from '../../daemon/media/jobs/model3d-journal.ts'

const [kind, folder, vendor] = process.argv.slice(2) as [string, string, string]
const STEPS = ['generate', 'texture']

async function reach(point: string) {
  return (await fetch(`${vendor}/${point}`)).text()
}

async function runSteps(
  record: (step: string, pay: () => Promise<{ taskId: string }>) => Promise<{ taskId: string }>,
) {
  const tasks: string[] = []
  for (const step of STEPS) {
    await reach(`before/${step}`)
    const { taskId } = await record(step, async () => {
      await reach(`marked/${step}`)
      const taskId = await reach(`pay/${step}`)
      await reach(`answered/${step}`)
      return { taskId }
    })
    await reach(`after/${step}`)
    tasks.push(taskId)
  }
  return tasks.join()
}

async function with3DJournal() {
  const journal = await model3DJournal(folder, 'recovery-id')
  return runSteps((step, pay) => journal.submitted(step, 'connection', { step }, pay))
}

async function withMediaJournal() {
  const journal = mediaTaskJournal(folder, 'recovery-id')
  const start = await journal.begin({ prompt: 'A fox' })
  if (start.state === 'done') return start.outputs
  if (start.state !== 'new') return start.state
  const tasks = await runSteps((step, pay) => journal.submit(step, 'adapter', { step }, pay))
  await journal.finish(tasks)
  return tasks
}

const outcome = await (kind === '3d' ? with3DJournal() : withMediaJournal()).catch(errorMessage)
await reach('end')
process.stdout.write(String(outcome))
