import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { projectManager } from '../../../tests/support/project-manager.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'

const CREATE_FOREVER = `
  const { projectManager } = await import(process.argv[1])
  const projects = projectManager(process.argv[2])
  await projects.load(() => {})
  for (;;) {
    console.log((await projects.create('Whole', 'general')).id)
    await projects.delete((await projects.create('Whole', 'general')).id)
  }`

test('a service killed while it makes and deletes projects leaves only whole ones', async () => {
  const dataDirectory = await temporaryFolder()
  const module = new URL('../../../tests/support/project-manager.ts', import.meta.url).href
  for (let run = 0; run < 5; run++) {
    const child = spawn(
      process.execPath,
      ['--input-type=module', '-e', CREATE_FOREVER, module, dataDirectory],
      {
        stdio: ['ignore', 'pipe', 'inherit'],
      },
    )
    await once(child.stdout, 'data')
    await delay(Math.random() * 20) // any instruction may be the last
    child.kill('SIGKILL')
    await once(child, 'close')
  }

  const projects = projectManager(dataDirectory)
  await projects.load((path, cause) => expect.unreachable(`${path}: ${String(cause)}`))
  expect(projects.list().length).toBeGreaterThanOrEqual(5)
  for (const project of projects.list()) expect(project).toMatchObject({ name: 'Whole', type: 'general' })
})
