import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { registerProjectAsset } from '../asset-registry/index.ts'
import { workspaceImageThumbnail } from './image-thumbnail.ts'
import { listWorkspaceFiles } from './listing.ts'
import { MAX_FILE_BYTES, readWorkspaceFile } from './read-file.ts'
import { resolveWorkspaceEntry } from './resolve.ts'

async function workspaceWith(files: Record<string, string | Buffer>) {
  const folder = await temporaryFolder()
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true })
    await writeFile(join(folder, path), content)
  }
  return folder
}

test('the file browser shows the game and its media, not what tools and the application keep', async () => {
  const folder = await workspaceWith({
    'index.html': '<h1>',
    'outbox/a.txt': 'a',
    'outbox/.DS_Store': 'x',
    'src/build/a.js': 'x',
    'node_modules/a/index.js': 'x',
    '.brivalto/settings.json': '{}',
    '.brivalto/jobs/a.json': '{}',
    '.brivalto/media/generated/Cat.PNG': 'png',
    '.brivalto/media/dist/a.txt': 'x',
  })
  await mkdir(join(folder, '.brivalto/local/references'), { recursive: true })
  await symlink('index.html', join(folder, 'link'))
  const cat = '.brivalto/media/generated/Cat.PNG'
  await registerProjectAsset(folder, { name: 'Cat', path: cat, prompt: 'A cat', origin: 'generated' })

  const image = { path: cat, size: 3, mediaType: 'image', prompt: 'A cat', origin: 'generated' }
  const files = await listWorkspaceFiles(folder)
  expect(files.toSorted((a, b) => (a.path < b.path ? -1 : 1))).toEqual([
    { path: '.brivalto/local/references', size: 0, directory: true },
    { ...image, modifiedAt: expect.any(String) },
    { path: 'index.html', size: 4 },
    { path: 'outbox/a.txt', size: 1 },
    { path: 'src', size: 0, directory: true },
  ])
  const paths = async (directory: string) =>
    (await listWorkspaceFiles(folder, directory)).map(({ path }) => path)
  expect((await paths('')).toSorted()).toEqual(['.brivalto', 'index.html', 'outbox', 'src'])
  expect(await paths('.brivalto/local')).toEqual(['.brivalto/local/references'])
  expect(await listWorkspaceFiles(folder, '.brivalto/media/generated')).toEqual([image])
  for (const directory of ['.brivalto/jobs', 'src\\build', './node_modules'])
    await expect(paths(directory)).rejects.toThrow('Directory is excluded from the file browser')
  await expect(paths('gone')).rejects.toMatchObject({ code: 'ENOENT' })
})

test('carried plugins show whole', async () => {
  const main = '.brivalto/plugins/acme/tiles/main.js'
  expect(await listWorkspaceFiles(await workspaceWith({ [main]: 'x' }))).toEqual([{ path: main, size: 1 }])
})

test.each([
  { what: 'text', content: Buffer.from('\uFEFFtext'), expected: { binary: false, content: '\uFEFFtext' } },
  { what: 'nothing', content: Buffer.alloc(0), expected: { binary: false, content: '' } },
  { what: 'a zero byte', content: Buffer.from('a\0'), expected: { binary: true } },
  { what: 'other text than UTF-8', content: Buffer.from([0x61, 0xff]), expected: { binary: true } },
  {
    what: 'much text',
    content: Buffer.from(`${'a'.repeat(MAX_FILE_BYTES - 1)}é`),
    expected: { binary: false, truncated: true, content: 'a'.repeat(MAX_FILE_BYTES - 1) },
  },
])('a file of $what is read', async ({ content, expected }) => {
  const folder = await workspaceWith({ a: content })
  expect(await readWorkspaceFile(folder, './a')).toEqual({ path: 'a', size: content.length, ...expected })
})

test.each([
  ['', 'Invalid workspace path'],
  ['/etc/passwd', 'Invalid workspace path'],
  ['a/../b', 'Invalid workspace path'],
  ['..\\b', 'Invalid workspace path'],
  ['C:b', 'Invalid workspace path'],
  ['a//b', 'Invalid workspace path'],
  ['a\0', 'Invalid workspace path'],
  ['.', 'Path leaves the workspace'],
  ['gone', 'File not found'],
  ['out/file', 'Symbolic links cannot be opened'],
  ['inner', 'Symbolic links cannot be opened'],
])('the path %j is refused: %s', async (path, message) => {
  const folder = await workspaceWith({ a: 'a' })
  await symlink(await workspaceWith({ file: 'secret' }), join(folder, 'out'))
  await symlink('a', join(folder, 'inner'))
  await expect(resolveWorkspaceEntry(folder, path)).rejects.toThrow(message)
})

test('a file is found by the composed form of its name where the disk finds it so', async () => {
  const folder = await workspaceWith({ 'e\u0301.png': '' })
  await symlink('e\u0301.png', join(folder, '\u00e9.png')) // to `realpath` as on a Mac
  expect(await resolveWorkspaceEntry(folder, '\u00e9.png')).toMatchObject({ relativePath: 'e\u0301.png' })
})

const noise = (width: number, height: number) =>
  sharp({
    create: {
      width,
      height,
      channels: 3,
      background: 'red',
      noise: { type: 'gaussian', mean: 128, sigma: 60 },
    },
  })

test('large images get a small WebP picture, others are shown as they are', async () => {
  const png = await noise(100, 100).png().toBuffer()
  const animated = Buffer.concat([png.subarray(0, 33), Buffer.from('\0\0\0\0acTL\0\0\0\0'), png.subarray(33)])
  const files = {
    'photo.jpg': await noise(4000, 3000).jpeg().toBuffer(),
    'small.png': png,
    'animated.png': animated,
    'lies.png': await noise(400, 400).jpeg().toBuffer(),
    'broken.jpg': Buffer.from([0xff, 0xd8, 0xff, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0]),
  }
  const folder = await workspaceWith(files)
  const thumbnail = (name: keyof typeof files, size = files[name].length) =>
    workspaceImageThumbnail(
      join(folder, name),
      name.endsWith('png') ? 'image/png' : 'image/jpeg',
      size,
      new AbortController().signal,
    )
  const photo = await sharp(await thumbnail('photo.jpg')).metadata()
  expect(photo).toMatchObject({ format: 'webp', width: 320, height: 240 })
  expect(await thumbnail('small.png', 20_000)).toBeUndefined()
  expect(await thumbnail('animated.png', 1e6)).toBeUndefined()
  expect(await thumbnail('lies.png')).toBeUndefined()
  expect(await thumbnail('broken.jpg')).toBeUndefined()
})
