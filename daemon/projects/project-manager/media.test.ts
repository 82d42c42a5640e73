/*
 * Runs the project manager's media, import and file operations on real temporary folders. Each
 * test gets a fresh manager with one project from `startWithProject`, then compares the returned
 * paths with the files on disk, the asset records read by `recorded`, and the calls that reach
 * listeners or the canvas. The last test starts a second manager on the same data folder, to see
 * how loading finishes a deletion that was cut short.
 */
import { access, mkdir, readdir, readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { projectManager } from '../../../tests/support/project-manager.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { readProjectAssets, registerProjectAsset } from '../asset-registry/index.ts'
import type { ProjectManagerOptions } from './index.ts'

/**
 * `joined` lets a test put in its own listener or canvas. `dataDirectory` is returned so that a
 * test can start another manager on the same data.
 */
async function startWithProject(joined?: Partial<ProjectManagerOptions>) {
  const dataDirectory = await temporaryFolder()
  const projects = projectManager(dataDirectory, joined)
  await projects.load(() => {})
  const project = await projects.create('Game')
  return { projects, project, id: project.id, workspace: project.workspacePath, dataDirectory }
}

/**
 * Drops the keys of the asset table, so that tests can compare whole records without knowing them.
 */
async function recorded(workspace: string) {
  return Object.values((await readProjectAssets(workspace)).assets)
}

test('added media gets a free name and a record', async () => {
  const onAssetAdded = vi.fn()
  const { projects, id, workspace } = await startWithProject({ onAssetAdded })
  const preview = { bytes: Buffer.from('small'), extension: 'png' }
  // Both calls start before either has finished, so they compete for `hero.png`. The first caller
  // must keep the plain name and the second must get `-2`, whatever the timing.
  const paths = await Promise.all([
    projects.addMedia(id, 'hero.png', { bytes: Buffer.from('1') }, { source: 'lib:7', preview }),
    projects.addMedia(id, 'hero.png', { bytes: Buffer.from('2') }),
  ])
  expect(paths).toEqual(['.brivalto/media/imported/hero.png', '.brivalto/media/imported/hero-2.png'])
  expect(await recorded(workspace)).toEqual([
    {
      name: 'hero.png',
      path: paths[0],
      origin: 'uploaded',
      purpose: 'asset',
      source: 'lib:7',
      preview: expect.stringMatching(/^\.brivalto\/asset-previews\/hero-[0-9a-f]{8}\.png$/),
    },
    { name: 'hero-2.png', path: paths[1], origin: 'uploaded', purpose: 'asset' },
  ])
  // Each call's first argument is left out of the comparison. Listeners are told `imported`, where
  // the record above says `uploaded`.
  expect(onAssetAdded.mock.calls.map(([, asset]) => asset)).toEqual(
    paths.map((path) => ({ path, origin: 'imported' })),
  )
  expect(await projects.sourcedMedia(id, 'lib:7')).toBe(paths[0])
  // A name that climbs out of the media folder must be refused as a bad request, not cut down to
  // `x.png`.
  await expect(projects.addMedia(id, '../x.png', { bytes: Buffer.from('') })).rejects.toMatchObject({
    statusCode: 400,
  })
})

test('a sound copied from another project keeps what is known of it', async () => {
  const { projects, id, workspace } = await startWithProject()
  const metadata = { durationMs: 5, sampleRate: 8000, channels: 1, codec: 'mp3' }
  const audio = { metadata, request: undefined }
  const path = await projects.addMedia(
    id,
    'theme.mp3',
    { bytes: Buffer.from('la') },
    { origin: 'generated', audio },
  )
  const other = await projects.create('Other')
  // This call passes a file path and no `audio`, so the metadata expected next to the copy has to
  // be carried over from the source. The undefined `request` leaves no key in the JSON.
  const copy = await projects.addMedia(other.id, 'theme.mp3', { file: join(workspace, path) })
  expect(JSON.parse(await readFile(join(other.workspacePath, `${copy}.audio.json`), 'utf8'))).toEqual({
    metadata,
  })
  // Adding the sound again must give the same path, so the deletion has to free the name
  // completely.
  await projects.deleteAsset(other.id, copy)
  expect(await projects.addMedia(other.id, 'theme.mp3', { file: join(workspace, path) })).toBe(copy)
})

test('names that are long or not plain are no hindrance', async () => {
  const { projects, id, workspace } = await startWithProject()
  // Each of these characters takes three bytes in UTF-8, so the name has 240 bytes and 244 with
  // `.png`, close to the 255 that many file systems allow. The media keeps it in full, while the
  // preview is expected under eight hex digits alone, with nothing of the original name.
  const name = `${'龙'.repeat(80)}.png`
  const preview = { bytes: Buffer.from('small'), extension: 'png' }
  const path = await projects.addMedia(id, name, { bytes: Buffer.from('1') }, { preview })
  expect(path).toBe(`.brivalto/media/imported/${name}`)
  expect((await recorded(workspace))[0]?.preview).toMatch(/asset-previews\/[0-9a-f]{8}\.png$/)
  await projects.deleteAsset(id, path)
  expect(await readdir(join(workspace, '.brivalto/media/imported'))).toEqual([])
})

test('names from the Finder are composed, and two that are the same then stay two files', async () => {
  const { projects, id } = await startWithProject()
  const add = (name: string) => projects.addMedia(id, name, { bytes: Buffer.from(name) })
  // The first name is an `e` followed by a combining accent, the second is the single composed
  // character. They look alike but differ as strings; once both are composed, the second meets a
  // taken name and gets `-2`. The awaits run in order, which settles who comes first.
  expect([await add('e\u0301.png'), await add('\u00e9.png')]).toEqual([
    '.brivalto/media/imported/\u00e9.png',
    '.brivalto/media/imported/\u00e9-2.png',
  ])
  const folder = await projects.createImportFolder(id, 'e\u0301')
  // Folders are composed too, both the one made just above and the subfolder that the import has
  // to create.
  expect(await projects.importWorkspaceFile(id, 'a', Buffer.from(''), `${folder}/e\u0301`)).toBe(
    '.brivalto/media/files/\u00e9/\u00e9/a',
  )
})

test('an image sent twice is kept once, without a record, and plugins do not hear of it', async () => {
  const { projects, id, workspace } = await startWithProject({ onAssetAdded: () => expect.unreachable() })
  const send = () => projects.addMedia(id, 'a.png', { bytes: Buffer.from('a') }, { placement: 'reference' })
  // Unlike in the first test, the same name with the same bytes gives the same path, with no `-2`.
  expect([await send(), await send()]).toEqual(Array(2).fill('.brivalto/local/references/a.png'))
  expect(await readdir(join(workspace, '.brivalto/local/references'))).toEqual(['a.png'])
  expect(await recorded(workspace)).toEqual([])
})

test('generated media replaces its earlier version, and is announced when it changed', async () => {
  const announced: unknown[] = []
  const { projects, id, workspace } = await startWithProject({
    onAssetAdded(_, asset) {
      announced.push(asset)
      // An error in the listener must not reach the caller: the calls below are still expected to
      // return their path.
      throw new Error('a broken listener')
    },
  })
  const path = '.brivalto/media/generated/sky.png'
  // The first write creates the file, the second brings the same bytes and the third changes them,
  // so three calls lead to two announcements. The path stays the same throughout, and the prompt
  // loses its outer spaces.
  for (const bytes of ['1', '1', '2'])
    expect(await projects.addGeneratedAsset(id, 'sky.png', Buffer.from(bytes), { prompt: ' a sky ' })).toBe(
      path,
    )
  expect(announced).toEqual(Array(2).fill({ path, origin: 'generated', prompt: 'a sky' }))
  expect(await recorded(workspace)).toHaveLength(1)
  expect(await projects.generatedAssetPrompt(id, path)).toBe('a sky')
  await expect(projects.addGeneratedAsset(id, '.env', Buffer.from(''))).rejects.toThrow(
    'Invalid asset name: .env',
  )
})

test('what the Canvas imports stays under its folder', async () => {
  const { projects, id } = await startWithProject()
  // A second folder of the same name is numbered, as files are.
  expect([
    await projects.createImportFolder(id, 'levels'),
    await projects.createImportFolder(id, 'levels'),
  ]).toEqual(['.brivalto/media/files/levels', '.brivalto/media/files/levels-2'])
  const file = projects.importWorkspaceFile(id, 'a.json', Buffer.from('{}'), '.brivalto/media/files/levels')
  expect(await file).toBe('.brivalto/media/files/levels/a.json')
  // The first folder is the parent of the permitted one. The second begins with the permitted path
  // but resolves to `.brivalto`, so comparing the start of the text wouldn't be enough.
  for (const folder of ['.brivalto/media', '.brivalto/media/files/../..'])
    await expect(projects.importWorkspaceFile(id, 'a', Buffer.from(''), folder)).rejects.toMatchObject({
      statusCode: 400,
    })
})

test('entries are made, renamed and deleted, and their records follow', async () => {
  // These mocks show which asset ids and path changes reach the canvas.
  const canvas = { removeAssets: vi.fn(async () => {}), renameDocumentLinks: vi.fn(async () => {}) }
  const { projects, id, workspace } = await startWithProject({ canvas })
  await projects.createWorkspaceEntry(id, '', 'art', 'folder')
  expect(await projects.createWorkspaceEntry(id, 'art', ' hero.png ', 'file')).toBe('art/hero.png')
  await expect(projects.createWorkspaceEntry(id, 'art', 'hero.png', 'file')).rejects.toMatchObject({
    statusCode: 409,
  })
  await projects.createWorkspaceEntry(id, 'art', 'taken.png', 'file')
  await expect(projects.renameWorkspaceEntry(id, 'art/hero.png', 'taken.png')).rejects.toMatchObject({
    code: 'entry_name_taken',
  })
  await projects.deleteWorkspaceEntry(id, 'art/taken.png')
  // `.GIT` is refused as well, since it is the same folder as `.git` on a file system that ignores
  // case. The protection also covers what lies inside.
  for (const path of ['.git', '.GIT', 'art/.git/config'])
    await expect(projects.deleteWorkspaceEntry(id, path)).rejects.toMatchObject({ code: 'entry_protected' })
  // Gives the file a record, whose path and id are followed through the two renames and the
  // deletion below.
  const { id: assetId } = await registerProjectAsset(workspace, { name: 'hero.png', path: 'art/hero.png' })

  // The new name comes without an extension, and the file keeps its `.png`.
  expect(await projects.renameAsset(id, 'art/hero.png', 'Knight')).toBe('art/Knight.png')
  // Renaming the folder must also move the record of the file inside it, from `art/Knight.png` to
  // `pictures/Knight.png`.
  expect(await projects.renameWorkspaceEntry(id, 'art', 'pictures')).toBe('pictures')
  expect(await recorded(workspace)).toEqual([{ name: 'Knight.png', path: 'pictures/Knight.png' }])
  expect(canvas.renameDocumentLinks).toHaveBeenLastCalledWith(expect.anything(), 'art', 'pictures')

  await projects.deleteWorkspaceEntry(id, 'pictures')
  // The canvas hears of the asset although only its folder was deleted, and under the id from its
  // registration, so the renames must have kept that id.
  expect(canvas.removeAssets).toHaveBeenCalledWith(expect.anything(), [assetId])
  expect(await recorded(workspace)).toEqual([])
  expect(await readdir(workspace)).toEqual(['.brivalto', 'brivalto.json'])
})

test('what was made or renamed is not refused when the disk has no room to note it', async () => {
  const { projects, id } = await startWithProject()
  // From here on, `touch` fails as on a full disk. The entry itself has been made or renamed, so a
  // rejection would wrongly tell the caller that nothing happened.
  vi.spyOn(projects, 'touch').mockRejectedValue(Object.assign(new Error('Full'), { code: 'ENOSPC' }))
  expect(await projects.createWorkspaceEntry(id, '', 'a.txt', 'file')).toBe('a.txt')
  expect(await projects.renameWorkspaceEntry(id, 'a.txt', 'b.txt')).toBe('b.txt')
})

// The paths vary the letter case, the depth and the spelling: `./.brivalto/media` has to be
// normalized before it can be recognized.
test.each(['.git', '.GIT/config', '.brivalto', '.brivalto/settings.json', './.brivalto/media'])(
  'the file browser can not change %s',
  async (path) => {
    const { projects, id } = await startWithProject()
    await expect(projects.deleteWorkspaceEntry(id, path)).rejects.toMatchObject({ statusCode: 400 })
    await expect(projects.renameWorkspaceEntry(id, path, 'x')).rejects.toMatchObject({ statusCode: 400 })
  },
)

test('a rename or deletion that the Canvas refuses is taken back', async () => {
  const refuse = async () => Promise.reject(new Error('busy'))
  const canvas = { removeAssets: refuse, renameDocumentLinks: refuse }
  const { projects, id, workspace } = await startWithProject({ canvas })
  await writeFile(join(workspace, 'a.png'), 'a')
  await registerProjectAsset(workspace, { name: 'a.png', path: 'a.png' })
  // The canvas's own error must come through, and afterwards both the file and its record must be
  // as they were.
  await expect(projects.renameWorkspaceEntry(id, 'a.png', 'b.png')).rejects.toThrow('busy')
  await expect(projects.deleteAsset(id, 'a.png')).rejects.toThrow('busy')
  expect(await readFile(join(workspace, 'a.png'), 'utf8')).toBe('a')
  expect(await recorded(workspace)).toEqual([{ name: 'a.png', path: 'a.png' }])
})

// Both cases start from the same files and differ in the note's `final` flag: with `false` the
// file gets its name back, with `true` it is deleted for good.
test.each([
  { crashed: 'before its references went', final: false, left: ['brivalto.json', 'notes.md'] },
  { crashed: 'after its references went', final: true, left: ['brivalto.json'] },
])('a deletion that a crash interrupted $crashed ends at the next start', async ({ final, left }) => {
  const { project, workspace, dataDirectory } = await startWithProject()
  const aside = 'notes.md.1234.removed'
  await writeFile(join(workspace, 'notes.md'), 'text')
  // Builds the state after a crash by hand: the file is moved aside in the workspace, and a note
  // in the project's storage folder tells its original name.
  await rename(join(workspace, 'notes.md'), join(workspace, aside))
  const notes = join(project.storagePath, 'removals')
  await mkdir(notes)
  await writeFile(join(notes, 'x.json'), JSON.stringify({ path: 'notes.md', aside, final }))

  // A new manager on the same data folder plays the restart; a reported problem fails the test and
  // shows its cause.
  await projectManager(dataDirectory).load((_, cause) => expect.unreachable(String(cause)))
  const files = await readdir(workspace)
  expect(files.filter((name) => name !== '.brivalto')).toEqual(left)
  // The note must go as well, or the next start would find it and take up the finished deletion
  // again.
  await expect(access(join(notes, 'x.json'))).rejects.toThrow()
})
