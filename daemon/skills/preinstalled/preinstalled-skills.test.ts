/*
 * Runs the manager against a real SkillLibrary in a temporary folder, one application start at a
 * time. openApplication writes source Skills, packs them with prepareSkills and returns helpers
 * around the result. Since a start opens a new manager, what one start learned reaches the next
 * through the files on disk. The tests therefore change those files between starts, then check the
 * installed Skills, the receipts or the returned problems.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { prepareSkills } from '../../../scripts/prepare-skills.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { SkillLibrary } from '../library/index.ts'
import { keepRetiredPluginOff } from '../retired-plugins.ts'
import { PreinstalledSkillManager, type RetiredPlugins } from './preinstalled-skills.ts'

const GLOBAL = { scope: 'global' } as const
/**
 * The default for starts that aren't about retired plugins: with off answering false, no Skill is
 * marked as removed on a plugin's account.
 */
const unused: RetiredPlugins = {
  off: async () => false,
  keepOffWhereInherited: async () => {},
  uninstall: async () => {},
}

/** An application that brings two collections of Skills, with a data folder for its starts. */
async function openApplication() {
  const root = await temporaryFolder()
  const [sources, prepared] = [join(root, 'sources'), join(root, 'prepared')]
  const gitHub = { gitHubCommit: async () => undefined, downloadGitHub: async () => {} }
  const library = new SkillLibrary({ directory: join(root, 'skill-library'), gitHub })
  // Adds to the sources and packs the whole folder again, so a Skill that a later call doesn't
  // name keeps its earlier text. After a second call with play and sing, paint is still packed as
  // "One".
  const prepare = async (skills: Record<string, string>) => {
    for (const [path, text] of Object.entries(skills)) {
      await mkdir(join(sources, path), { recursive: true })
      await writeFile(join(sources, path, 'SKILL.md'), text)
    }
    await prepareSkills(sources, prepared, 'state')
  }
  await prepare({ 'game-studio/play': 'One', 'game-studio/paint': 'One', 'other/sing': 'One' })
  // A manager keeps its first read of the index and receipts, so a restart needs a new one.
  const open = () => new PreinstalledSkillManager(prepared, root)
  return {
    root,
    prepared,
    prepare,
    library,
    open,
    start: (plugins = unused) => open().seed(library, plugins),
    text: (name: string) => readFile(join(root, 'skill-library/skills', name, 'SKILL.md'), 'utf8'),
    receipts: async () => JSON.parse(await readFile(join(root, 'skill-library/preinstalled.json'), 'utf8')),
  }
}

test('what the person removed stays away, and what they changed stays as it is', async () => {
  const { root, prepare, library, open, start, text, receipts } = await openApplication()
  expect(await start()).toEqual([])
  expect((await library.list()).global).toMatchObject([
    { name: 'paint', collection: 'game-studio', source: { type: 'market' } },
    { name: 'play' },
    { name: 'sing', collection: 'other' },
  ])

  // This manager is thrown away afterwards. The next start knows of the removal from the receipts
  // file alone.
  await open().markRemoved('paint')
  await library.remove(['paint'], GLOBAL)
  await writeFile(join(root, 'skill-library/skills/play/SKILL.md'), 'Mine')
  await prepare({ 'game-studio/play': 'Two', 'other/sing': 'Two' })
  expect(await start()).toEqual([])
  expect(await library.names(GLOBAL)).toEqual(['play', 'sing'])
  // Both had a new release. The edited play must be untouched to the letter, while sing, still as
  // installed, has to move on to "Two".
  expect([await text('play'), await text('sing')]).toEqual(['Mine', expect.stringMatching(/Two$/)])
  expect((await receipts()).skills.paint).toEqual({ removed: true })
})

test('a start that was killed before it wrote its receipts is made good', async () => {
  const { root, prepare, start, text } = await openApplication()
  await start()
  // Empties the receipts while the Skills stay installed, as when a start dies between installing
  // and recording. The next start must record the versions it finds: without a receipt, the third
  // start couldn't tell that sing is outdated and would leave it at "One".
  await writeFile(
    join(root, 'skill-library/preinstalled.json'),
    JSON.stringify({ version: 1, skills: {}, retired: [] }),
  )
  await start()
  await prepare({ 'other/sing': 'Two' })
  await start()
  expect(await text('sing')).toMatch(/Two$/)
})

test('a damaged archive keeps back its own collection only', async () => {
  const { prepared, library, start } = await openApplication()
  const archive = (await readdir(prepared)).find((file) => file.startsWith('sing'))!
  // One byte no longer matches the size in the index, so reading sing's archive throws.
  // Collections are seeded one by one, which is why paint and play still arrive.
  await writeFile(join(prepared, archive), 'x')
  expect(await start()).toEqual([
    "Could not install the preinstalled other Skills: sing's archive failed its check",
  ])
  expect(await library.names(GLOBAL)).toEqual(['paint', 'play'])
})

test('the Skills of a retired plugin take over as it was used', async () => {
  const unwanted = await openApplication()
  const removed: string[] = []
  // Both plugins count as off, so paint and play get removed receipts before anything is
  // installed, and sing is left.
  const plugins = { ...unused, off: async () => true, uninstall: async (id: string) => void removed.push(id) }
  await unwanted.start(plugins)
  expect(await unwanted.library.names(GLOBAL)).toEqual(['sing'])
  expect(removed).toEqual(['brivalto/web-game-studio', 'brivalto/game-studio'])
  // Both ids are now in the retired list, so this start skips them and the count stays at two.
  await unwanted.start(plugins)
  expect(removed).toHaveLength(2)

  const { root, library, start } = await openApplication()
  // The file of follows doesn't mention the plugin, so "off" is written into it; uses has its own
  // entry and keeps it. The folder of missing is never made, and it comes first to show that the
  // others still get their turn.
  const files: Record<string, object> = {
    follows: { type: 'general' },
    uses: { type: 'general', plugins: { 'brivalto/game-studio': true } },
  }
  for (const [name, file] of Object.entries(files)) {
    await mkdir(join(root, name))
    await writeFile(join(root, name, 'brivalto.json'), JSON.stringify(file))
  }
  const starts = ['missing', 'follows', 'uses'].map((name) => ({
    folder: join(root, name),
    initial: { type: 'general' },
  }))
  await start({ ...unused, keepOffWhereInherited: (id) => keepRetiredPluginOff(id, starts) })
  const on = async (name: string) =>
    (await library.sessionSkills({ folder: join(root, name) })).map(({ path }) =>
      dirname(path).split('/').at(-1),
    )
  expect([await on('follows'), await on('uses')]).toEqual([['sing'], ['paint', 'play', 'sing']])

  // Switching on one Skill must not bring back the rest of its collection: paint stays off.
  await library.setOn(join(root, 'follows'), { name: 'play', on: true, initialType: 'general' })
  expect(await on('follows')).toEqual(['play', 'sing'])
})
