// A process of its own for the test that kills it: it restores, records and prunes without end.
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { CheckpointStore } from './index.ts'

const [, , storagePath, ...named] = process.argv as [string, string, string, string, string]
const project = { storagePath, workspacePath: join(storagePath, 'game') }
const checkpoints = new CheckpointStore()

// Two days ahead, so that pruning finds something old enough.
const now = Date.now.bind(Date)
Date.now = () => now() + 2 * 24 * 60 * 60 * 1000

await checkpoints.warmUp()
process.send!('ready')
for (let round = 0; ; round++) {
  await writeFile(join(project.workspacePath, 'passing'), `${round}`)
  await checkpoints.snapshot(project)
  await Promise.all([
    checkpoints.prune(project, async () => named),
    checkpoints.restore(project, named[round % named.length]!),
  ])
}
