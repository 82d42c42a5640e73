/*
 * Checks which model a project begins with when its own settings name none, only a model, or both
 * provider and model, by writing real settings files in a temporary folder.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { writeFileAtomic } from '../core/files/atomic-file.ts'
import { AgentSettings } from './agent-settings.ts'

// In the second case the project gives only 'small', so the provider 'one' is filled in from the
// agent's own file.
test.each([
  { project: {}, model: undefined },
  { project: { defaultModel: 'small' }, model: { provider: 'one', id: 'small' } },
  { project: { defaultProvider: 'two', defaultModel: 'large' }, model: { provider: 'two', id: 'large' } },
])('a project with $project begins with $model', async ({ project, model }) => {
  const folder = await temporaryFolder()
  const own = { defaultProvider: 'one', defaultModel: 'large' }
  await writeFileAtomic(join(folder, 'agent/settings.json'), JSON.stringify(own))
  await writeFileAtomic(join(folder, 'project/.pi/settings.json'), JSON.stringify(project))
  const settings = new AgentSettings(folder, join(folder, 'agent'))
  expect(await settings.projectDefaultModel(join(folder, 'project'))).toEqual(model)
})
