/*
 * Follows a plugin from the builder's side: first a draft that the agent prepares in a setup
 * session, then a project's own plugin that a person turns into one for every project. The draft
 * test talks to the panel's host from inside the panel and compares the replies with files on
 * disk. It does so twice, before and after the draft's native code is allowed to run, because the
 * panel is loaded anew in between. Both tests end up in a workspace made by a setup session.
 */
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, inject, onTestFinished, test } from 'vitest'
import { writePlugin } from '../../plugins/plugin-folders.ts'
import { sharedInterface } from '../../support/browser.ts'
import { startScriptedModelServer } from '../../support/scripted-model-server.ts'
import { startTestService } from '../../support/test-service.ts'
import { NOTES_PLUGIN } from './notes-plugin.ts'
import { askHost, connectedPage, openPluginWindow } from './plugin-window.ts'

const app = sharedInterface()
/** A page loads again, from another address, once its code may run. */
const PAGE_ADDRESS = `document.querySelector('.plugin-frame').contentDocument.querySelector('iframe').src`

test('a draft runs beside the chat on its playground, from the moment that the agent hands it over', async () => {
  const model = await startScriptedModelServer({ aside: 'Notes' })
  onTestFinished(() => model.close())
  // The panel's page is framed by the interface, which is served from elsewhere, so the service is
  // told that origin. `origin` leaves out the path of the interface's address.
  const service = await startTestService({
    environment: { BRIVALTO_PLUGIN_FRAME_ANCESTORS: new URL(inject('interfaceUrl')).origin },
  })
  await service.ask('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  await service.ask('/settings/models/providers/custom', model.provider)
  const workspace = await service.call('POST /plugins/setup-sessions', { body: undefined })
  const { workspacePath } = await service.call('GET /projects/:projectId', {
    params: { projectId: workspace.projectId },
  })
  const manifest = { ...NOTES_PLUGIN.manifest, id: 'personal/notes' }
  // The plugin's files are in place before the agent's turn, so the scripted model only has to
  // name the folder "notes" and writes nothing itself.
  await writePlugin(join(workspacePath, 'notes'), { ...NOTES_PLUGIN, manifest })
  const { page } = await app.openPage(`#/projects/${workspace.projectId}`, { service })

  const turn = Promise.withResolvers<void>()
  const prepare = { name: 'plugin_manage', args: { action: 'prepare', input: { path: 'notes' } } }
  // The closing text waits for `turn`, so the panel has to connect while the agent's turn is still
  // going on. If it appeared only after the turn, the wait for the panel would run out.
  model.reply({ calls: [prepare] }, { text: 'Have a look.', until: turn.promise })
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  await prompt.fill('Make notes')
  await prompt.press('Enter')
  const notes = await connectedPage(page, 'Notes')
  turn.resolve()
  await page.locator('.turn').getByText('Have a look.').waitFor()
  await page.getByRole('tab', { name: 'Notes (preview)' }).waitFor()

  // The write is tried until it gives back the path, as an earlier answer may be something else
  // while the panel gets ready.
  await expect.poll(() => askHost(notes, 'files.write', { path: 'a.txt', data: 'x' })).toBe('a.txt')
  expect(await readFile(join(workspacePath, 'playground/a.txt'), 'utf8')).toBe('x')
  // The draft's files go to the "playground" folder and not to the workspace itself, where the
  // plugin's source lies.
  expect(existsSync(join(workspacePath, 'a.txt'))).toBe(false)
  const run = (command: string) => askHost(notes, 'command.run', { command })
  // An unknown command and one that isn't allowed yet get different answers, and `askHost` hands a
  // refusal back as text that can be compared.
  expect(await run('fly')).toBe(`_draft/${workspace.id} has no command fly`)
  expect(await run('stamp')).toMatch(/^The person hasn't allowed this draft's code to run/)
  const { plugin } = await service.call('GET /plugins/setup-sessions/:id/draft', { params: workspace })
  // The permission names the key of the native code as the draft has it now, so it is read from
  // the service just before.
  await service.ask(`/plugins/setup-sessions/${workspace.id}/allow-run`, { key: plugin!.native!.key })
  // While the panel loads again, its frame can be missing and the lookup throws; that counts as an
  // empty address and the poll goes on.
  await expect.poll(() => page.evaluate(PAGE_ADDRESS).catch(() => '')).toContain('-run')
  // The earlier handle belongs to the page from before the reload, so the panel has to be found
  // again.
  const allowed = await connectedPage(page, 'Notes')
  expect(await askHost(allowed, 'command.run', { command: 'stamp' })).toEqual({ stamped: true })
  expect(await readFile(join(workspacePath, 'playground/stamp.txt'), 'utf8')).toBe('stamped')
  const adding = `host.request('assets.add', { name: 'a.txt', data: new Blob(['x']) })`
  // The rejection is turned into its message inside the panel, so the test compares text and
  // `evaluate` doesn't throw.
  expect(await allowed.evaluate(`${adding}.catch(({ message }) => message)`)).toBe(
    "This page can't add to the project's assets here",
  )
  expect(await askHost(allowed, 'assistant.history')).toMatch(/^This panel has no assistant/)
  // The command itself returns nothing to the panel; its effect is the text in the chat's prompt,
  // which arrives a little later and is polled.
  expect(await askHost(allowed, 'command.run', { command: 'ideas' })).toBeNull()
  await expect.poll(() => prompt.textContent()).toBe('Three ideas.')
})

test("the person makes a project's own plugin one for every project", async () => {
  const { manifest, files } = NOTES_PLUGIN
  const { page, service, workspacePath } = await openPluginWindow(app, {})
  // The plugin lies in the project's own plugin folder, with just its icon, id, panels and files.
  // The native code of the shared sample is left out.
  await writePlugin(join(workspacePath, '.brivalto/plugins/project/notes'), {
    manifest: {
      icon: manifest.icon,
      id: 'project/notes',
      contributes: { panels: manifest.contributes.panels },
    },
    files,
  })
  await page.reload()
  await page.getByRole('tab', { name: 'Notes' }).waitFor()
  await page.getByRole('button', { name: 'Make a plugin for every project' }).click()
  await page.waitForURL(/#\/plugins\/builder\//)
  const [workspace] = await service.call('GET /plugins/setup-sessions')
  // The address must hold the id of the session that the service lists, which shows that the
  // button opened this new workspace.
  expect(page.url()).toContain(workspace!.id)
  expect(workspace).toMatchObject({ status: 'ready', title: 'Kit' })
})
