import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { projectManager } from '../../../tests/support/project-manager.ts'
import { seeded, testSeeds } from '../../../tests/support/seeded.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'

const CREATE_FOREVER = `
  const { projectManager } = await import(process.argv[1])
  const projects = projectManager(process.argv[2])
  await projects.load(() => {})
  for (;;) {
    console.log((await projects.create('Whole', 'general')).id)
    await projects.delete((await projects.create('Whole', 'general')).id)
  }`

const KILLS = Number(process.env.TEST_KILLS ?? 5)

test.each(testSeeds(1))(
  'a service killed while it makes and deletes projects leaves only whole ones (seed %i)',
  { timeout: 60_000 + KILLS * 10_000 },
  async (seed) => {
    const random = seeded(seed)
    const dataDirectory = await temporaryFolder()
    const module = new URL('../../../tests/support/project-manager.ts', import.meta.url).href
    for (let run = 0; run < KILLS; run++) {
      const child = spawn(
        process.execPath,
        ['--input-type=module', '-e', CREATE_FOREVER, module, dataDirectory],
        {
          stdio: ['ignore', 'pipe', 'inherit'],
        },
      )
      await once(child.stdout, 'data')
      await delay(random() * 20) // any instruction may be the last
      child.kill('SIGKILL')
      await once(child, 'close')
    }

    const projects = projectManager(dataDirectory)
    await projects.load((path, cause) => expect.unreachable(`${path}: ${String(cause)}`))
    expect(projects.list().length).toBeGreaterThanOrEqual(KILLS)
    for (const project of projects.list()) expect(project).toMatchObject({ name: 'Whole', type: 'general' })
  },
)
