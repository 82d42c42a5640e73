import { expect, test } from 'vitest'
import { projectManager } from '../../../tests/support/project-manager.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { ProjectNaming, type GenerateName } from './project-naming.ts'

async function setUp(generate: GenerateName) {
  const projects = projectManager(await temporaryFolder())
  const renamed: string[] = []
  const naming = new ProjectNaming(projects, generate, ({ name }) => renamed.push(name))
  return { projects, renamed, naming, project: await projects.create() }
}

test('the first prompt names a project that has its default name', async () => {
  const prompts: string[] = []
  const { projects, renamed, naming, project } = await setUp(async (prompt) => {
    prompts.push(prompt)
    return 'Moon Cat'
  })
  naming.start(project, '  ')
  naming.start(project, 'A cat on the moon')
  naming.start(project, 'Make it jump')
  await expect.poll(() => renamed).toEqual(['Moon Cat'])
  expect(projects.get(project.id)).toMatchObject({ name: 'Moon Cat', nameSource: 'ai' })
  naming.start(project, 'And fly')
  expect(prompts).toEqual(['A cat on the moon'])
})

test('a name that the person gives meanwhile stays', async () => {
  const answer = Promise.withResolvers<string>()
  const { projects, renamed, naming, project } = await setUp(() => answer.promise)
  naming.start(project, 'A cat')
  await projects.rename(project.id, 'Mine')
  answer.resolve('Moon Cat')
  await naming.close()
  expect(projects.get(project.id)?.name).toBe('Mine')
  expect(renamed).toEqual([])
})

test('closing ends namings whose model never answers, and begins no more', async () => {
  let asked = 0
  const { naming, project } = await setUp(() => {
    asked++
    return new Promise(() => {})
  })
  naming.start(project, 'A cat')
  await naming.close()
  naming.start(project, 'A cat')
  expect(asked).toBe(1)
})
