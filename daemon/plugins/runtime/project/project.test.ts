/*
 * Drives plugin resolution against real folders: pluginRuntime supplies a project folder with
 * helpers that install packages, carry copies into the project and write its file, and statuses or
 * services.resolve then tells what was decided. Switches go through services.setProjectPlugin and
 * are checked both as a status and as raw JSON in brivalto.json, because a plugin can be on
 * without being written there. Changes are announced through services.onChange, so a test
 * subscribes before the step whose announcement it awaits.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { skillText } from '../../../../tests/plugins/plugin-folders.ts'
import { pluginRuntime } from '../../../../tests/plugins/plugin-runtime.ts'
import type { PluginServices } from '../plugin-services.ts'
import { FolderMatches } from './folders.ts'
import { createProjectPlugins } from './switches.ts'

const capabilities = { composer: true }
const skillsOnly = (id: string) => ({
  manifest: { id, contributes: { skills: './skills' } },
  files: { 'skills/tiles/SKILL.md': skillText('tiles') },
})
/**
 * Sorts after acme/kit by id, so finding it first in a resolved list shows that owning the type
 * outranks the id order.
 */
const TYPE_OWNER = {
  manifest: {
    id: 'zeta/engine',
    contributes: { projectTypes: [{ id: 'game', title: 'Game', preview: 'web', template: './template' }] },
  },
  files: { 'template/index.html': '' },
}

/**
 * Call this before making the change, or the announcement can be missed. A promise settles once,
 * so later announcements to the same listener have no effect.
 */
const nextChange = (services: PluginServices) => new Promise((resolve) => services.onChange(resolve))
/**
 * Reads the raw file: it rejects with ENOENT when there is none, and gives undefined when the file
 * has no `plugins` key.
 */
const readSwitches = async (folder: string) =>
  JSON.parse(await readFile(join(folder, 'brivalto.json'), 'utf8')).plugins

test('why each plugin runs in a project, or doesn’t', async () => {
  const { install, open, carry, folder, statuses, writeProjectFile } = await pluginRuntime()
  await install(skillsOnly('acme/skills'))
  await install(skillsOnly('acme/skills-off'))
  // Has the same contents as acme/skills but is absent from the statuses expected below, so here
  // the id makes the difference, as `startsOff` does in the resolution scope.
  await install(skillsOnly('brivalto/tiled'))
  // Neither named in the file nor on by default, so it is left out of the statuses instead of
  // being listed as off.
  await install({ manifest: { id: 'acme/unnamed' } })
  await install({ manifest: { id: 'acme/allowed', capabilities } })
  await install({ manifest: { id: 'acme/asking', capabilities } }, { consent: false })
  await install({ manifest: { id: 'acme/canvas', appliesTo: ['asset-canvas'] } })
  await install({ manifest: { id: 'acme/detected', activation: { files: ['*.scene'] } } })
  // Asks for a capability and still ends up active without consent, because this project wasn't
  // brought from elsewhere.
  await carry('acme/copy', { manifest: { capabilities } })
  await carry('acme/copy-off')
  // The pattern is `*.scene`, so the match has to ignore case.
  await writeFile(join(folder, 'Main.SCENE'), '')
  // A version string counts as on, just like true; the version that runs is the installed one,
  // whatever the file says.
  const on = { 'acme/allowed': '0.1.0', 'acme/asking': true, 'acme/canvas': true, 'acme/gone': true }
  // False has two outcomes: acme/skills-off drops out of the list, while acme/copy-off stays in it
  // as off, because a carried copy is listed whatever its switch.
  await writeProjectFile({ plugins: { ...on, 'acme/skills-off': false, 'acme/copy-off': false } })

  // These two are settled before grants are looked at, so safe mode doesn't change them.
  const always = { 'acme/canvas': 'not-applicable', 'acme/gone': 'not-installed' }
  expect(await statuses()).toEqual({
    ...always,
    'acme/allowed': 'active',
    'acme/asking': 'needs-consent',
    'acme/copy': 'active',
    'acme/copy-off': 'off',
    'acme/detected': 'active',
    'acme/skills': 'active',
  })
  const safe = open({ safeMode: true })
  // acme/asking turns from needs-consent to disabled, since being enabled is tested before missing
  // consent. Plugins that the file doesn't name drop out when they can't run.
  expect(await statuses(safe)).toEqual({ ...always, 'acme/allowed': 'disabled', 'acme/asking': 'disabled' })
  await expect(safe.restart('acme/allowed')).rejects.toThrow('Plugins stay off in safe mode')
})

test('the project file keeps only what differs from the default', async () => {
  const { services, install, folder, statuses } = await pluginRuntime()
  await install(skillsOnly('acme/skills'))
  // No id is given; the lines below show that the helper then uses acme/kit.
  await install({ manifest: { capabilities } }, { consent: false })
  await install({ manifest: { id: 'acme/canvas', appliesTo: ['asset-canvas'] } })
  const turn = (id: string, on: boolean) =>
    services.setProjectPlugin({ folder, id, on, initialType: 'general' })

  await turn('acme/kit', false)
  await turn('acme/skills', true)
  // Both switches matched the default, acme/kit being off and acme/skills on, so no project file
  // was created.
  await expect(readSwitches(folder)).rejects.toThrow('ENOENT')
  await turn('acme/kit', true)
  await turn('acme/skills', false)
  expect(await readSwitches(folder)).toEqual({ 'acme/kit': true, 'acme/skills': false })
  // The plugin was installed without consent, so being active shows that turning it on also
  // allowed its capabilities.
  expect(await statuses()).toEqual({ 'acme/kit': 'active' })
  await turn('acme/kit', false)
  await turn('acme/skills', true)
  // With both back at their defaults the entries are deleted and the `plugins` key goes too, while
  // the file itself stays.
  expect(await readSwitches(folder)).toBeUndefined()
  // The message says web-game although `initialType` is general: the kind known for the folder
  // wins over the type in the file.
  await expect(turn('acme/canvas', true)).rejects.toThrow("acme/canvas doesn't work in web-game projects")
  await expect(turn('acme/gone', true)).rejects.toThrow('acme/gone is not installed')
})

test('the owner of the type comes first, at its version, and can’t be turned off', async () => {
  const { services, install, folder } = await pluginRuntime()
  await install(TYPE_OWNER)
  await install()
  const plugins = { 'acme/kit': '1.0.0', 'zeta/engine': '1.0.0' }
  await createProjectPlugins(services, { folder, type: 'zeta/engine:game', plugins })
  // createProjectPlugins hands over true for both plugins; the owner's version is put in when the
  // file is written.
  expect(await readSwitches(folder)).toEqual({ 'acme/kit': true, 'zeta/engine': '1.0.0' })
  expect(await services.resolve(folder)).toMatchObject({
    typeReady: true,
    plugins: [{ id: 'zeta/engine' }, {}],
  })
  await expect(services.setProjectPlugin({ folder, id: 'zeta/engine', on: false })).rejects.toThrow(
    "zeta/engine provides the project's type and can't be turned off",
  )
  // The newer version contributes no project types, so the owner no longer suits the project and
  // its type isn't ready.
  await install({ manifest: { id: 'zeta/engine', version: '2.0.0' } })
  expect(await services.resolve(folder)).toMatchObject({ typeReady: false })
})

test('a copy in a project from elsewhere waits for its own consent, and again when it asks for more', async () => {
  const { services, install, open, carry, folder, project, statuses } = await pluginRuntime({
    origin: 'imported',
  })
  await install({ manifest: { capabilities } })
  await carry('acme/kit', { manifest: { capabilities } })
  await carry('acme/quiet')
  // Until `engagedAt` is set, the copies in a project from elsewhere aren't listed at all, not
  // even as waiting for consent.
  expect(await statuses()).toEqual({})

  project.engagedAt = new Date().toISOString()
  // Consent to the installed acme/kit doesn't carry over to the copy with the same id; acme/quiet
  // asks for nothing and has nothing to wait for.
  expect(await statuses()).toEqual({ 'acme/kit': 'needs-consent', 'acme/quiet': 'active' })
  await services.setProjectPlugin({ folder, id: 'acme/kit', on: true, initialType: 'general' })
  // Asks services opened after the switch, so the consent has to reach beyond the instance that
  // recorded it.
  expect(await statuses(open())).toMatchObject({ 'acme/kit': 'active' })

  const edited = nextChange(services)
  await carry('acme/kit', { manifest: { capabilities: { ...capabilities, media: true } } })
  expect(await edited).toBe(folder)
  expect(await statuses()).toMatchObject({ 'acme/kit': 'needs-consent' })
})

test('allowing a copy never allows the one before it, which an undo can bring back', async () => {
  const { services, install, carry, folder, project, statuses } = await pluginRuntime({ origin: 'opened' })
  const stranger = { manifest: { capabilities }, files: { by: 'stranger' } }
  const allow = () => services.setProjectPlugin({ folder, id: 'acme/kit', on: true, initialType: 'general' })
  const replace = async (plugin: object) => {
    const changed = nextChange(services)
    await carry('acme/kit', plugin)
    await changed
  }
  await carry('acme/kit', stranger)
  await install({ manifest: { capabilities } })
  // The fork takes the place of the stranger's copy under the same id and asks for the same
  // capabilities, so the grant strings alone can't tell the two apart.
  await services.copies.forkPlugin(folder, 'acme/kit')
  project.engagedAt = new Date().toISOString()
  await allow()
  expect(await statuses()).toEqual({ 'acme/kit': 'active' })
  await replace(stranger)
  expect(await statuses()).toEqual({ 'acme/kit': 'needs-consent' })

  // New contents with the same capabilities keep the consent; it is the return of the replaced
  // copy that loses it.
  await replace({ ...stranger, files: { by: 'agent' } })
  expect(await statuses()).toEqual({ 'acme/kit': 'active' })
  await replace(stranger)
  expect(await statuses()).toEqual({ 'acme/kit': 'needs-consent' })
  // Consent given while the stranger's copy is in place does count for that copy.
  await allow()
  expect(await statuses()).toEqual({ 'acme/kit': 'active' })
})

test('bad copies are invalid, and the others load', async () => {
  const { services, carry, folder } = await pluginRuntime()
  await carry('acme/good')
  await carry('Acme/capital')
  await carry('acme/misplaced', { manifest: { id: 'acme/kit' } })
  await symlink('/etc/passwd', join(await carry('acme/link'), 'secret'))
  // Opening a pipe for reading blocks until something writes to it, so this copy has to be refused
  // without a plain read.
  execFileSync('mkfifo', [join(await carry('acme/pipe'), 'pipe')])
  // The brackets balance, so this is well-formed JSON nested 100,000 deep; whatever fails on it
  // must become an issue of this copy and not end the whole read.
  await carry('acme/deep', {
    files: { '.brivalto-plugin/plugin.json': '['.repeat(100_000) + ']'.repeat(100_000) },
  })
  // A link to a good copy is neither an entry nor a problem, so acme/alias is missing from the
  // list below.
  await symlink('good', join(folder, '.brivalto/plugins/acme/alias'))

  const invalid = (id: string, issue = '') => ({
    id,
    status: 'invalid',
    issues: [expect.stringContaining(issue)],
  })
  // The good copy stands among the bad ones because entries and problems are joined first and then
  // sorted by id.
  expect(await services.resolve(folder)).toMatchObject({
    plugins: [
      invalid('Acme/capital', "isn't named as a plugin id"),
      invalid('acme/deep'),
      { id: 'acme/good', status: 'active' },
      invalid('acme/link'),
      invalid(
        'acme/misplaced',
        '/id: the manifest says acme/kit, so it belongs in .brivalto/plugins/acme/kit',
      ),
      invalid('acme/pipe'),
    ],
  })
})

test('a project file that is a pipe or a device is invalid', async () => {
  const { folder, statuses } = await pluginRuntime()
  const path = join(folder, 'brivalto.json')
  // Reading either one would not end: the pipe has no writer and /dev/zero has no end.
  for (const make of [() => execFileSync('mkfifo', [path]), () => symlink('/dev/zero', path)]) {
    await make()
    expect(await statuses()).toEqual({ ok: false, issues: ['brivalto.json is not a file'] })
    await rm(path)
  }
})

test('a fork replaces the installed plugin in the project until it is deleted', async () => {
  const { services, install, folder, root, statuses } = await pluginRuntime()
  const { copies } = services
  await install()
  await install({ manifest: { id: 'acme/npm' }, files: { 'lib/node_modules/a.js': '' } })
  await expect(copies.forkPlugin(folder, 'acme/npm')).rejects.toThrow('acme/npm bundles npm packages')
  // Joined to .brivalto/plugins, this id would lead back to the project folder itself, which a
  // delete would then remove.
  await expect(copies.deleteCopy(folder, '../..')).rejects.toThrow('Not a plugin id')
  await symlink(root, join(folder, '.brivalto'))
  await expect(copies.forkPlugin(folder, 'acme/kit')).rejects.toThrow(
    ".brivalto isn't a folder in the project",
  )
  await rm(join(folder, '.brivalto'))

  expect(await copies.forkPlugin(folder, 'acme/kit')).toEqual({
    path: '.brivalto/plugins/acme/kit',
    version: '1.0.0',
  })
  expect(await services.active(folder)).toMatchObject([{ id: 'acme/kit', source: 'project' }])
  await copies.deleteCopy(folder, 'acme/kit')
  // Nothing takes the copy's place, since the installed acme/kit isn't on by default and the file
  // doesn't name it.
  expect(await services.active(folder)).toEqual([])
  await expect(copies.deleteCopy(folder, 'acme/kit')).rejects.toThrow('The project has no copy of acme/kit')

  await copies.forkPlugin(folder, 'acme/kit')
  // Off writes false. On then writes true instead of clearing the entry, because the installed
  // plugin is off by default, so it stays on once the copy is deleted.
  for (const on of [false, true])
    await services.setProjectPlugin({ folder, id: 'acme/kit', on, initialType: 'general' })
  await copies.deleteCopy(folder, 'acme/kit')
  expect(await statuses()).toEqual({ 'acme/kit': 'active' })
})

test('an edit of the project file, and a plugins folder that appears, are announced', async () => {
  const { services, carry, folder, writeProjectFile } = await pluginRuntime()
  await services.activeForSession(folder)
  const edited = nextChange(services)
  await writeProjectFile({})
  expect(await edited).toBe(folder)

  await carry('acme/kit')
  // Subscribes after the copy is in place, so the announcement awaited is the one that
  // copiesMayHaveAppeared brings.
  const appeared = nextChange(services)
  await services.copies.copiesMayHaveAppeared(folder)
  expect(await appeared).toBe(folder)
})

test('only regular files activate, and the answer is cached', async () => {
  const { folder } = await pluginRuntime()
  const matches = new FolderMatches()
  await mkdir(join(folder, 'a.scene'))
  await writeFile(join(folder, '.scene'), '')
  await symlink('.scene', join(folder, 'b.scene'))
  // None of the three counts: a folder, a bare `.scene` and a link, the last not even when the
  // pattern is its exact name.
  expect(await matches.folderHas(folder, ['*.scene', 'b.scene'])).toBe(false)
  await writeFile(join(folder, 'c.scene'), '')
  // Still false with c.scene present, because the answer was kept for this folder and list of
  // patterns; the other list below is looked up afresh.
  expect(await matches.folderHas(folder, ['*.scene', 'b.scene'])).toBe(false)
  expect(await matches.folderHas(folder, ['c.scene'])).toBe(true)
})
