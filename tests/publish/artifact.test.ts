import { spawnSync } from 'node:child_process'
import { createHash, randomUUID } from 'node:crypto'
import { appendFile, chmod, readdir, readFile, symlink, truncate, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp, { type Metadata } from 'sharp'
import { describe, expect, onTestFinished, test } from 'vitest'
import { DependencyInstalls } from '../../daemon/preview/project-dependencies/index.ts'
import {
  gameServiceUrlFor,
  publishedGameAccount,
  publishedGameService,
} from '../../daemon/publish/addresses.ts'
import { clearStaleGameArchives } from '../../daemon/publish/artifact/archive-cache.ts'
import {
  createGameArchive,
  createPluginArchive,
  filesIn,
  gameAddresses,
  leftOutOf,
  type GameArchive,
} from '../../daemon/publish/artifact/archive.ts'
import { ArtifactBuilder } from '../../daemon/publish/artifact/artifact-builder.ts'
import { publishContents } from '../../daemon/publish/artifact/contents.ts'
import type { GameProject } from '../../daemon/publish/artifact/game-build.ts'
import { stripPublishJpegMetadata } from '../../daemon/publish/artifact/jpeg-metadata.ts'
import { compressPublishPng } from '../../daemon/publish/artifact/png-compression.ts'
import { clearAbandonedFolders } from '../../daemon/publish/temporary-folders.ts'
import { ffmpeg, solidImage } from '../support/media/sample-media.ts'
import { folderWith, temporaryFolder, type Files } from '../support/temporary-folder.ts'
import { testEnvironment } from '../support/test-service.ts'
import { builtBy, entryNames, PAGE, unzip } from './games.ts'

const ISSUER = { issuer: 'https://accounts.example' }
const GAME_SERVICE = 'https://rooms.example/'
const LOCAL = 'http://127.0.0.1:1'
const ROOMS = {
  enabled: true,
  mode: 'turn-based',
  gameId: 'p',
  deploymentId: 'local-gomoku-2p-v1',
  protocolVersion: 1,
  serverUrl: LOCAL,
  authPolicy: 'anonymous',
  roomPolicy: 'invite-or-public',
  maxClients: 2,
  reconnectSeconds: 120,
  adapterId: 'gomoku',
}

async function game(files: Files): Promise<GameProject> {
  return { id: 'p', type: 'web-game', workspacePath: await folderWith(files) }
}

async function builder(services: { account?: typeof ISSUER; gameServiceUrl?: string } = {}) {
  const dataDirectory = await temporaryFolder()
  return new ArtifactBuilder({
    installs: new DependencyInstalls(),
    environment: testEnvironment(),
    dataDirectory,
    ...services,
  })
}

async function manifestOf({ file }: GameArchive): Promise<unknown> {
  return JSON.parse(String(await unzip('-p', file, 'manifest.json')))
}

const GPS_DIRECTORY_TAG = Buffer.of(0x25, 0x88)
const pixels = (picture: Buffer) => sharp(picture).autoOrient().raw().toBuffer()
const largePng = () => solidImage(400, 300, 'teal').png({ compressionLevel: 0 }).toBuffer()
const photo = (orientation: number, format: 'jpeg' | 'png' | 'webp' | 'avif' = 'jpeg') =>
  solidImage(40, 30)
    .withMetadata({ orientation })
    .withExifMerge({ IFD3: { GPSLatitudeRef: 'N', GPSLatitude: '51/1 30/1 3230/100' } })
    .withXmp('<x:xmpmeta xmlns:x="adobe:ns:meta/">home</x:xmpmeta>')
    .toFormat(format)
    .toBuffer()

test('the artifact is a sound ZIP, the same bytes each time, with equal pixels and no GPS place', async () => {
  const [png, jpeg] = await Promise.all([largePng(), photo(6)])
  const project = await game({
    'index.html': PAGE,
    'art/sky.PNG': png,
    'art/me.jpg': jpeg,
    'sky.png.bak': png,
  })
  const artifacts = await builder()
  const cover = Buffer.from('cover')
  const first = await artifacts.create(project, { cover })
  await utimes(join(project.workspacePath, 'index.html'), 1e9, 1e9)
  const second = await artifacts.create(project, { cover })

  await unzip('-t', first.file)
  const bytes = await readFile(first.file)
  expect(bytes.equals(await readFile(second.file))).toBe(true)
  expect(first).toMatchObject({
    byteLength: bytes.length,
    sha256: createHash('sha256').update(bytes).digest('hex'),
  })
  expect(await entryNames(first.file)).toEqual([
    'art/me.jpg',
    'art/sky.PNG',
    'index.html',
    'sky.png.bak',
    '__brivalto/cover.webp',
  ])

  const packedPng = await unzip('-p', first.file, 'art/sky.PNG')
  expect(packedPng.length).toBeLessThan(png.length / 10)
  expect((await pixels(packedPng)).equals(await pixels(png))).toBe(true)
  const packedJpeg = await unzip('-p', first.file, 'art/me.jpg')
  expect(await pixels(packedJpeg)).toEqual(await pixels(jpeg))
  const [before, after] = await Promise.all([sharp(jpeg).metadata(), sharp(packedJpeg).metadata()])
  expect([before.exif!.includes(GPS_DIRECTORY_TAG), before.xmp !== undefined]).toEqual([true, true])
  expect([after.orientation, after.exif!.length, after.xmp, after.icc]).toEqual([
    6,
    32,
    undefined,
    before.icc,
  ])
  expect((await readFile(join(project.workspacePath, 'art/me.jpg'))).equals(jpeg)).toBe(true)

  const exported = await artifacts.build(project)
  expect((await unzip('-p', exported.file, 'art/me.jpg')).equals(jpeg)).toBe(true)
})

test('a picture that is damaged or has nothing to gain stays as it is', async () => {
  const png = await largePng()
  const badChecksum = Buffer.from(png).fill(7, 1000, 1004)
  for (const input of [
    badChecksum,
    png.subarray(0, -12),
    png.subarray(0, 5000),
    Buffer.from('no picture'),
    await compressPublishPng(png),
  ])
    expect(await compressPublishPng(input)).toBe(input)

  const upright = await photo(1)
  for (const input of [
    upright.subarray(0, 40),
    Buffer.of(0xff, 0xd8),
    await solidImage(8, 8).jpeg().toBuffer(),
  ])
    expect(stripPublishJpegMetadata(input)).toBe(input)
  expect((await sharp(stripPublishJpegMetadata(upright)).metadata()).exif).toBeUndefined()
})

test.each(['png', 'webp', 'avif'] as const)(
  'a published %s keeps its pixels and rotation, and no GPS place',
  async (format) => {
    const picture = await photo(6, format)
    const { file } = await (await builder()).create(await game({ 'index.html': PAGE, 'me.jpg.old': picture }))
    const packed = await unzip('-p', file, 'me.jpg.old')
    const [before, after] = await Promise.all([sharp(picture).metadata(), sharp(packed).metadata()])
    const told = ({ exif, xmp }: Metadata) => [exif?.includes(GPS_DIRECTORY_TAG), xmp?.includes('home')]
    expect(told(before)).toEqual([true, true])
    expect(told(after)).not.toContain(true)
    // An AVIF is rotated by a property of its own, never by its Exif.
    if (format !== 'avif') expect(after.orientation).toBe(6)
    const plain = (bytes: Buffer) => sharp(bytes).raw().toBuffer()
    expect(await plain(packed)).toEqual(await plain(picture))
  },
)

test.each(['mov', 'mp4', 'webm'])('a published %s keeps its frames, and tells no place', async (format) => {
  const folder = await temporaryFolder()
  const path = join(folder, `film.${format}`)
  const place = '+51.5000-000.1200/'
  const tags = [
    '-movflags',
    'use_metadata_tags',
    '-metadata',
    `com.apple.quicktime.location.ISO6709=${place}`,
  ]
  await ffmpeg('-f', 'lavfi', '-i', 'testsrc=size=64x48:duration=1', ...tags, path)
  // Editors keep a photo's or film's XMP in a box of this type.
  if (format === 'mp4') await appendFile(path, `\0\0\0\x2auuid${'x'.repeat(16)}${place}`)
  const frames = async () => {
    await ffmpeg('-i', path, '-f', 'framemd5', join(folder, 'frames'))
    return readFile(join(folder, 'frames'), 'utf8')
  }
  const [film, expected] = [await readFile(path), await frames()]
  const project = await game({ 'index.html': PAGE, film })
  await chmod(join(project.workspacePath, 'film'), 0o444)
  const { file } = await (await builder()).create(project)
  const packed = await unzip('-p', file, 'film')
  expect([film.includes(place), packed.includes(place)]).toEqual([true, false])
  await writeFile(path, packed)
  expect(await frames()).toBe(expected)
})

test('a published song keeps its texts', async () => {
  const path = join(await temporaryFolder(), 'song.m4a')
  await ffmpeg('-f', 'lavfi', '-i', 'sine', '-t', '1', '-metadata', 'title=Loop', path)
  const song = await readFile(path)
  const { file } = await (await builder()).create(await game({ 'index.html': PAGE, 'song.m4a': song }))
  expect((await unzip('-p', file, 'song.m4a')).equals(song)).toBe(true)
})

describe('archives', () => {
  test('take a game’s own files, in the order of their names', async () => {
    const left = [
      '.env',
      'src/.cache/x',
      'a/node_modules/x',
      'a/.git/x',
      'docs/AGENTS.md',
      'brivalto.json',
      'canvas/index.json',
      'canvas/boards/main.json',
      'canvas/boards/main.json.168fe81c-7ffd-4ec9-bdd6-c0efe4539f56.tmp',
    ]
    const taken = [
      'A.js',
      'b.js',
      'c/x.js',
      'canvas/sprite.png',
      'cart.p8',
      'D.js',
      'door.key',
      'light.env',
      'sub/brivalto.json',
    ]
    const secrets = [
      'aws/credentials',
      'cert.pem',
      'credentials.json',
      'env.local',
      'game-4f2a.json',
      'keys/id_rsa',
      'keys/id_rsa.bak',
      'me.asc',
      'prod.env',
      'secrets.json',
    ]
    const key = 'MIIEvQ'.repeat(10)
    const account = { private_key: `-----BEGIN PRIVATE KEY-----\n${key}\n` }
    const root = await folderWith({
      ...Object.fromEntries([...left, ...taken, ...secrets].map((path) => [path, ''])),
      'game-4f2a.json': account,
      'me.asc': `-----BEGIN PGP PRIVATE KEY BLOCK-----\nVersion: GnuPG v2\n\n${key}\n`,
      'light.env': '{"version":2}\0',
    })
    await symlink(join(root, 'b.js'), join(root, 'link.js'))
    await symlink(join(root, 'c'), join(root, 'linked'))
    expect(await filesIn(root)).toEqual(taken)
    expect(await leftOutOf(root)).toEqual(secrets)
  })

  test('stop at the size limit, at the reserved path and when told to, and leave no file', async () => {
    const dataDirectory = await temporaryFolder()
    const root = await folderWith({ '__brivalto/cover.webp': 'x', 'song.mp3': Buffer.alloc(2 ** 20) })
    const { byteLength, ...archive } = await createGameArchive(root, { dataDirectory })
    await archive.dispose()
    await (await createGameArchive(root, { dataDirectory, maxBytes: byteLength })).dispose()
    await expect(createGameArchive(root, { dataDirectory, maxBytes: byteLength - 1 })).rejects.toMatchObject({
      statusCode: 413,
    })
    await expect(createGameArchive(root, { dataDirectory, maxBytes: 2 ** 20 })).rejects.toThrow(
      'Publish artifact exceeds 1 MB',
    )
    await expect(createGameArchive(root, { dataDirectory, cover: Buffer.of(1) })).rejects.toThrow(
      'Publish output uses reserved path: __brivalto/cover.webp',
    )
    const media = { optimize: (path: string) => readFile(`${path}.gone`, 'utf8') }
    await expect(createGameArchive(root, { dataDirectory, media })).rejects.toMatchObject({
      code: 'file_changed',
    })
    const archives = () => readdir(join(dataDirectory, 'cache/game-archives'))
    await truncate(join(root, 'song.mp3'), 9e9) // takes no room, but a while to pack
    const stop = new AbortController()
    const packing = createGameArchive(root, { dataDirectory, signal: stop.signal })
    await expect.poll(archives).toHaveLength(1)
    stop.abort(new Error('Cancelled'))
    await expect(packing).rejects.toThrow('Cancelled')
    expect(await archives()).toEqual([])
  })

  test('of plugins keep their own folder, and store every file', async () => {
    const root = await folderWith({
      '.brivalto-plugin/plugin.json': '{}',
      '.env': '',
      'AGENTS.md': PAGE,
      'run.sh': PAGE,
    })
    await chmod(join(root, 'run.sh'), 0o700)
    const file = join(await temporaryFolder(), 'plugin.zip')
    await writeFile(file, await createPluginArchive(root, undefined, true))
    expect(await entryNames(file)).toEqual(['.brivalto-plugin/plugin.json', 'AGENTS.md', 'run.sh'])
    expect(String(await unzip('-Z', file))).toMatch(
      /-rw-r--r--.* stor .*AGENTS.md\n-rwxr-xr-x.* stor .*run.sh/,
    )
  })

  test('and folders that a crash left are swept, and nothing else', async () => {
    const data = await folderWith({
      [`cache/game-archives/brivalto-${randomUUID()}.zip`]: '',
      'cache/game-archives/mine.zip': '',
    })
    await clearStaleGameArchives(data)
    expect(await readdir(join(data, 'cache/game-archives'))).toEqual(['mine.zip'])
    const linked = await temporaryFolder()
    await symlink(join(data, 'cache'), join(linked, 'cache'))
    await expect(clearStaleGameArchives(linked)).rejects.toThrow('Invalid game archive cache directory')

    const [ended, running] = [spawnSync('true').pid, process.pid].map(
      (pid) => `brivalto-publish-build-${pid}-abc123`,
    )
    const temporary = await folderWith({ [`${ended}/x`]: '', [`${running}/x`]: '' })
    await clearAbandonedFolders(temporary)
    expect(await readdir(temporary)).toEqual([running])
  })
})

describe('building', () => {
  test('packs the output folder whose page it has written, also when it leaves that page as it was', async () => {
    const script = `fs.writeFileSync('out/level', process.env.BROWSER)
      if (!fs.existsSync('out/index.html')) fs.writeFileSync('out/index.html', '')
      require('node:child_process').spawn('sleep', ['600'], { stdio: 'inherit' }).unref()`
    const project = await game({ ...builtBy(script), 'build/index.html': 'old', 'out/old.js': '' })
    const artifacts = await builder()
    for (const destination of [await temporaryFolder(), await temporaryFolder()]) {
      await artifacts.buildFolder(project, destination)
      expect(await readdir(destination)).toEqual(['index.html', 'level', 'old.js'])
      expect(await readFile(join(destination, 'level'), 'utf8')).toBe('none')
    }
  })

  test.each<[string, string, Files, string[]]>([
    [
      'below "dist"',
      `for (const page of ['', 'about/']) {
        fs.mkdirSync('dist/game/browser/' + page, { recursive: true })
        fs.writeFileSync('dist/game/browser/' + page + 'index.html', '')
      }`,
      { 'dist/manual/index.html': 'built earlier' },
      ['about', 'index.html'],
    ],
    [
      'beside a page in "public"',
      `fs.writeFileSync('public/a.js', '')`,
      { 'public/index.html': '' },
      ['a.js', 'index.html'],
    ],
    [
      'beside a page at the root',
      `fs.writeFileSync('a.js', '')`,
      { 'index.html': '' },
      ['a.js', 'build.cjs', 'index.html', 'package.json'],
    ],
  ])('packs what the script has written %s', async (_where, script, files, packed) => {
    const project = await game({ ...files, ...builtBy(script) })
    const destination = await temporaryFolder()
    await (await builder()).buildFolder(project, destination)
    expect(await readdir(destination)).toEqual(packed)
  })

  test.each(['dist/client', 'public'])('packs what a script finds unchanged in "%s"', async (folder) => {
    const script = `const page = '${folder}/index.html'; if (!fs.existsSync(page)) fs.cpSync('page.html', page)`
    const project = await game({ ...builtBy(script), 'page.html': PAGE, '_config.yml': 'public_dir: public' })
    for (let builds = 0; builds < 2; builds++) {
      const destination = await temporaryFolder()
      await (await builder()).buildFolder(project, destination)
      expect(await readdir(destination)).toEqual(['index.html'])
    }
  })

  test('packs what Astro has built elsewhere than before', async () => {
    const project = await game({
      'package.json': { scripts: { build: 'node astro.js build' } },
      'astro.js': `require('node:fs').cpSync('page.html', 'docs/index.html')`,
      'page.html': PAGE,
      'dist/index.html': 'built earlier',
    })
    const destination = await temporaryFolder()
    await (await builder()).buildFolder(project, destination)
    expect(await readFile(join(destination, 'index.html'), 'utf8')).toBe(PAGE)
  })

  test.each<[string, Files]>([
    ['npm run build', {}],
    ['node vite.js build', { 'dist/index.html': 'built earlier' }],
  ])('from the root of a repository packs the page of the package that "%s" builds', async (build, files) => {
    const project = await game({
      ...files,
      'package.json': { scripts: { build: `cd apps/game && ${build}` } },
      'apps/game/package.json': { scripts: { build: 'node vite.js build' } },
      'apps/game/vite.js': `require('node:fs').cpSync('index.html', 'dist/index.html')`,
      'apps/game/index.html': 'Leap',
      'manual/package.json': {},
      'manual/dist/index.html': 'built earlier',
    })
    const destination = await temporaryFolder()
    await (await builder()).buildFolder(project, destination)
    expect(await readFile(join(destination, 'index.html'), 'utf8')).toBe('Leap')
  })

  test("Vite's own template is published for a folder, and a type error is told", async () => {
    const project = await game({
      'package.json': { type: 'module', scripts: { build: 'tsc && vite build' } },
      'tsconfig.json': { compilerOptions: { noEmit: true, strict: true, types: [] }, include: ['src'] },
      'index.html': '<!doctype html><title>Leap</title><script type="module" src="/src/main.ts"></script>',
      'src/main.ts': 'document.title += "!"',
    })
    await symlink(
      join(import.meta.dirname, '../../node_modules'),
      join(project.workspacePath, 'node_modules'),
    )
    const artifacts = await builder()
    const { file } = await artifacts.create(project)
    expect(String(await unzip('-p', file, 'index.html'))).toMatch(/src="\.\/assets\/index-/)

    const elsewhere = (outDir: string) =>
      writeFile(
        join(project.workspacePath, 'vite.config.js'),
        `export default { build: { outDir: '${outDir}' } }`,
      )
    await elsewhere('docs')
    await appendFile(join(project.workspacePath, 'index.html'), 'Level two')
    const moved = await artifacts.create(project)
    expect(String(await unzip('-p', moved.file, 'index.html'))).toContain('Level two')
    await elsewhere(await temporaryFolder())
    await expect(artifacts.build(project)).rejects.toMatchObject({ code: 'build_without_page' })

    await writeFile(join(project.workspacePath, 'src/main.ts'), 'const level: number = "one"')
    await expect(artifacts.build(project)).rejects.toMatchObject({
      code: 'build_failed',
      message: expect.stringMatching(/npm exited with \d\n[^]*src\/main\.ts\(1,7\): error TS2322/),
    })
  })

  test('addresses that the browser reads by itself become relative, and code stays as it is', async () => {
    const integrity = 'integrity="sha384-x"'
    const project = await game({
      'index.html': [
        `<head><!-- <img src="/art/a.png"> --><script type="importmap">{"imports":{"a":"/js/a.js"}}</script>`,
        `<script src="/js/a.js" ${integrity}></script><script src="/js/b.js" ${integrity}></script>`,
        '<script>let src = "/art/a.png"; import("/js/a.js")</script><style>b{background:url(/art/a.png)}</style>',
        '<img src=/art/a.png srcset="/art/a.png, /art/a.png 2x"><img src="/my fox.png"><a href="/">Home</a><a href="/art">Route</a>',
      ].join(''),
      'sub/page.html': '<html><base href="/"><img src="/art/a.png">',
      'art/a.png': '',
      'my fox.png': '',
      'js/a.js': 'import "/js/b.js"; Sprite.from("/art/a.png")',
      'js/b.js': 'fetch("." + "/art/a.png"), fetch("/api/art")',
      'main.css': '@import "/js/b.css"; b { background: url("/art/a.png") }',
    })
    const folder = await temporaryFolder()
    await (await builder()).buildFolder(project, folder)
    const read = (path: string) => readFile(join(folder, path), 'utf8')
    expect(await read('index.html')).toBe(
      [
        `<head><script src="./brivalto-addresses.js"></script><!-- <img src="/art/a.png"> -->`,
        `<script type="importmap">{"imports":{"a":"./js/a.js"}}</script>`,
        `<script src="./js/a.js"></script><script src="./js/b.js" ${integrity}></script>`,
        '<script>let src = "/art/a.png"; import("./js/a.js")</script><style>b{background:url(./art/a.png)}</style>',
        '<img src=./art/a.png srcset="./art/a.png, ./art/a.png 2x"><img src="./my fox.png"><a href="./">Home</a><a href="/art">Route</a>',
      ].join(''),
    )
    expect(await read('sub/page.html')).toBe(
      '<script src="../brivalto-addresses.js"></script><html><base href="../"><img src="./art/a.png">',
    )
    expect(await read('js/a.js')).toBe('import "../js/b.js"; Sprite.from("/art/a.png")')
    expect(await read('js/b.js')).toBe('fetch("." + "/art/a.png"), fetch("/api/art")')
    expect(await read('main.css')).toBe('@import "./js/b.css"; b { background: url("./art/a.png") }')
  })

  test.each([
    [`const ROOT = '/'`, true],
    ['const env = { BASE_URL: "/" }', true],
    ['load.setBaseURL("/")', true],
    ['location.origin + "/" + name', true],
    ['fetch("../art/" + name)', true],
    ['folder + "/" + name, path.split("/"), path === "/", fetch("/api/art")', false],
  ])('code that may ask for files at the root gets help in a folder: %s', async (code, isHelped) => {
    const folder = await folderWith({ 'index.html': `<script>${code}</script>`, 'art/a.png': '' })
    const { changed } = await gameAddresses({ folder, isBuilt: false, isExport: false })
    expect([...changed.keys()]).toEqual(isHelped ? ['brivalto-addresses.js', 'index.html'] : [])
  })

  // The Finder writes "é" as two characters, and only a Mac's disk also finds one.
  test.each([
    { what: 'composed', files: ['Ku\u0308che/e\u0301.png'], addresses: ['K\u00fcche/\u00e9.png'] },
    { what: 'decomposed', files: ['Ku\u0308che/e\u0301.png'], addresses: ['Ku\u0308che/e\u0301.png'] },
    { what: 'encoded', files: ['Ku\u0308che/e\u0301.png'], addresses: ['Ku%CC%88che/e%CC%81.png'] },
    { what: 'both', files: ['e\u0301.png', '\u00e9.png'], addresses: ['e\u0301.png', '\u00e9.png'] },
  ])('a page finds its pictures on a web host by $what names', async ({ files, addresses }) => {
    const pictures = Object.fromEntries(files.map((path) => [path, path]))
    const page = addresses.map((address) => `<img src="/${address}">`).join('')
    const folder = await temporaryFolder()
    await (await builder()).buildFolder(await game({ 'index.html': page, ...pictures }), folder)
    const built = await readFile(join(folder, 'index.html'), 'utf8')
    const found = Array.from(built.matchAll(/<img src="([^"]*)"/g), ([, address]) =>
      readFile(join(folder, decodeURI(address!)), 'utf8'),
    )
    expect(await Promise.all(found)).toEqual(files)
    expect((await filesIn(folder)).filter((path) => path.endsWith('.png'))).toHaveLength(files.length)
  })

  test.each(['Z\\u030celva', 'Z\\u030Celva'])(
    'a picture that code names "%s" keeps its name',
    async (escaped) => {
      const folder = await folderWith({ 'game.js': `load("${escaped}.png")`, 'Z\u030celva.png': '' })
      expect((await gameAddresses({ folder, isBuilt: true, isExport: true })).renamed).toEqual(new Map())
    },
  )

  test('a build for another folder of a server loses that base', async () => {
    const project = await game({
      ...builtBy(''),
      'dist/index.html': '<link href="/my-game/a.css"><script src="/my-game/js/a.js"></script>',
      'dist/page.html': '<base href="/my-game/"><script src="js/a.js"></script>',
      'dist/a.css': 'b { background: url(/my-game/js/a.png) }',
      'dist/js/a.js': '',
    })
    const folder = await temporaryFolder()
    await (await builder()).buildFolder(project, folder)
    expect(await readFile(join(folder, 'index.html'), 'utf8')).toBe(
      '<link href="./a.css"><script src="./js/a.js"></script>',
    )
    expect(await readFile(join(folder, 'page.html'), 'utf8')).toBe(
      '<base href="./"><script src="js/a.js"></script>',
    )
    expect(await readFile(join(folder, 'a.css'), 'utf8')).toBe('b { background: url(./js/a.png) }')
  })

  const page = { 'index.html': PAGE }
  const rooms = (declared: object | undefined, built: object | undefined) => ({
    ...page,
    'multiplayer.json': { multiplayer: declared },
    'manifest.json': { multiplayer: built },
  })
  const elsewhere = { ...ROOMS, serverUrl: 'https://elsewhere.example' }
  test.each<['create' | 'createLocal' | 'build', string, Files]>([
    ['create', 'Project has no build script or static index.html yet', {}],
    ['create', 'package.json is not valid JSON', { 'package.json': '{' }],
    [
      'create',
      'need a non-empty scripts.build command',
      { 'index.html': PAGE, 'package.json': { scripts: { dev: 'vite' } } },
    ],
    [
      'create',
      'need a non-empty scripts.build command',
      { 'index.html': PAGE, 'package.json': { scripts: { start: 'parcel index.html' } } },
    ],
    ['build', 'did not produce a static index.html', builtBy('')],
    [
      'build',
      'did not produce a static index.html',
      {
        ...builtBy(`fs.cpSync('a/index.html', 'a/dist/index.html')`),
        'a/index.html': '',
        'a/package.json': {},
      },
    ],
    ['build', 'npm exited with 3', builtBy('process.exit(3)')],
    ['build', 'No level one', builtBy('console.error("No level one"); process.exit(1)')],
    [
      'create',
      'loads /a/b.js from',
      { ...builtBy(''), 'dist/index.html': '<script src="/a/b.js"></script>', 'dist/a/c.js': '' },
    ],
    [
      'create',
      'loads /_app/immutable/start-1.js from',
      {
        ...builtBy(''),
        'dist/index.html':
          '<script type="module">import { start } from "/_app/immutable/start-1.js"</script>',
        'dist/_app/immutable/start-1.js': '',
      },
    ],
    ['create', 'manifest.json must contain a JSON object.', { ...page, 'manifest.json': '[]' }],
    ['build', 'multiplayer.json must contain a JSON object.', { ...page, 'multiplayer.json': '{' }],
    ['build', 'The build dropped the multiplayer manifest.', rooms(ROOMS, undefined)],
    ['create', 'Set BRIVALTO_GAME_SERVICE_URL.', rooms(ROOMS, ROOMS)],
    ['create', 'Run multiplayer_setup again', rooms({ ...ROOMS, maxClients: 3 }, ROOMS)],
    ['build', 'The source, build and requested multiplayer', rooms({ ...ROOMS, maxClients: 3 }, ROOMS)],
    [
      'create',
      'The multiplayer configuration is invalid.',
      rooms(undefined, { ...ROOMS, serverUrl: 'http://x.example' }),
    ],
    ['create', 'requires a configured game service URL.', rooms(elsewhere, elsewhere)],
    ['createLocal', 'Multiplayer deployment check failed', rooms(ROOMS, ROOMS)],
  ])('%s refuses: %s', async (method, message, files) => {
    const failure = { statusCode: 409, message: expect.stringContaining(message) }
    await expect((await builder())[method](await game(files))).rejects.toMatchObject(failure)
  })

  test('points the manifest at the real services, and never at this computer', async () => {
    const manifest = { version: 1, account: { issuer: LOCAL }, cloud: { serverUrl: LOCAL, gameId: 'p' } }
    const project = await game({
      ...page,
      'manifest.json': manifest,
      'node_modules/x/x.js': '',
      '.git/HEAD': '',
    })
    const artifacts = await builder({ account: ISSUER, gameServiceUrl: GAME_SERVICE })
    const prepared = await artifacts.prepare(project)
    onTestFinished(() => prepared.dispose())
    expect(await manifestOf(await prepared.package('g'))).toEqual({
      version: 1,
      account: ISSUER,
      cloud: { serverUrl: GAME_SERVICE, gameId: 'g' },
    })
    expect(await readdir(await prepared.folder())).toEqual(['index.html', 'manifest.json'])
    expect(await manifestOf(await artifacts.build(project))).toEqual({ version: 1, account: ISSUER })
    expect(await manifestOf(await (await builder()).create(project))).toEqual({ version: 1 })
    expect(await manifestOf(await artifacts.createLocal(project))).toEqual(manifest)
  })

  test.each([
    ['<script src="node_modules/three/three.js"></script>', ''],
    ['<script type="importmap">{"imports":{"three":"./node_modules/three/three.js"}}</script>', ''],
    ['<script src="game.js">', 'import "./node_modules/three/three.js"'],
    ['<script src="./js/start.js">', 'import "./node_modules/three/three.js"'],
    ['<base href="js/"><script src="start.js">', 'import "./node_modules/three/three.js"'],
  ])('is refused where the page loads a package: %s %s', async (html, code) => {
    const project = await game({
      'index.html': html,
      'js/start.js': 'import "../game.js"',
      'game.js': code,
      'node_modules/three/three.js': '',
    })
    await expect((await builder()).build(project)).rejects.toMatchObject({ code: 'build_needs_package' })
  })

  test('leaves alone what only tests and comments load from packages', async () => {
    const project = await game({
      'index.html':
        '<script src="game.js"></script><a href="index.html">Again</a><a href="//a.example/index.html">More</a>',
      'game.js': `// import "./node_modules/three/three.js"
        console.warn('see https://b.example/test/index.html')`,
      'test/index.html': '<script src="../node_modules/mocha/mocha.js"></script>',
      'game.test.js': 'import "./node_modules/chai/chai.js"',
    })
    await (await builder()).build(project)
  })

  test('puts the manifest of a game without a build beside its page', async () => {
    const project = await game({
      ...page,
      'public/manifest.json': { version: 1, cloud: { serverUrl: LOCAL } },
    })
    const archive = await (await builder()).create(project)
    expect(await manifestOf(archive)).toEqual({ version: 1 })
  })

  test('neither reads nor writes through a linked manifest', async () => {
    const keys = join(await folderWith({ 'keys.json': { key: 'secret' } }), 'keys.json')
    const project = await game(page)
    await symlink(keys, join(project.workspacePath, 'manifest.json'))
    const archive = await (await builder({ account: ISSUER })).create(project)
    expect(await entryNames(archive.file)).toEqual(['index.html'])
    expect(await readFile(keys, 'utf8')).toBe('{"key":"secret"}')
  })
})

test('the contents are those of a static game or of the last build', async () => {
  const levels = Object.fromEntries(
    Array.from({ length: 9 }, (_, n) => [`dist/l${n}/map`, 'x'.repeat(n + 2)]),
  )
  const built = await publishContents(
    await game({ ...builtBy(''), ...levels, 'dist/l0/art': 'x'.repeat(9), 'dist/index.html': 'x' }),
  )
  expect(built).toMatchObject({ source: 'build', files: 11, bytes: 64 })
  expect(built.folders.map(({ path }) => path)).toEqual([0, 8, 7, 6, 5, 4, 3, 2].map((n) => `l${n}/`))
  expect(built.largest.slice(0, 3).map(({ path }) => path)).toEqual(['l8/map', 'l0/art', 'l7/map'])
  const rooms = { 'manifest.json': { multiplayer: { ...ROOMS, serverUrl: LOCAL } } }
  expect(await publishContents(await game({ 'index.html': 'x', ...rooms }))).toMatchObject({
    hasLocalRooms: true,
  })
  const scripts = { dev: 'lite-server', start: 'electron .', test: 'node --test' }
  const plain = await game({
    'index.html': 'x',
    'dist/index.html': 'an old build',
    'package.json': { scripts, dependencies: { electron: '*' } },
  })
  expect(await publishContents(plain)).toMatchObject({ source: 'files', opensFromFolder: true })
  for (const page of [
    '<script type="module" src="game.js"></script>',
    '<a href="./">Menu</a>',
    `<script>document.querySelector('canvas').getContext('webgl2')</script>`,
  ])
    expect((await publishContents(await game({ 'index.html': page }))).opensFromFolder).toBeUndefined()
  const withTools = await game({ 'index.html': 'x', 'package.json': { scripts: { dev: 'vite' } } })
  const served = await game({ 'index.html': 'x', 'package.json': { scripts: { start: 'node server.js' } } })
  for (const project of [plain, served, { ...withTools, previewMode: 'static' as const }]) {
    const folder = await temporaryFolder()
    await (await builder()).buildFolder(project, folder)
    expect(await readFile(join(folder, 'index.html'), 'utf8')).toBe('x')
  }

  const lost = await game({ ...builtBy(''), 'dist/index.html': '<script src="/my-game/a.js"></script>' })
  await (await (await builder()).build(lost)).dispose()
  expect(await publishContents(lost)).toMatchObject({
    rootAddress: { file: 'index.html', path: '/my-game/a.js' },
  })
  for (const [code, hasPathRoutes] of [
    [`import { BrowserRouter as Router } from 'react-router'`, true],
    [`import { BrowserRouter } from 'react-router'; <BrowserRouter basename={location.pathname}>`, undefined],
    [`import { HashRouter } from 'react-router'`, undefined],
    [`import { Route, Switch } from 'wouter'`, true],
    [
      `import { Router } from 'wouter'; import { useHashLocation } from 'wouter/use-hash-location'`,
      undefined,
    ],
    [`import { createRouter } from '@tanstack/react-router'`, true],
    [`import { Route, Router } from '@solidjs/router'`, true],
    [`import { HashRouter, Route } from '@solidjs/router'`, undefined],
  ] as const) {
    const [, router = ''] = /from '([^']+)'/.exec(code)!
    const manifest = { scripts: { build: 'vite build' }, dependencies: { [router]: '1' } }
    const files = { 'package.json': manifest, 'src/main.jsx': code, 'lib/three.js/LICENSE': '' }
    const routed = await game(files)
    expect((await publishContents(routed)).hasPathRoutes).toBe(hasPathRoutes)
  }
  const linked = await game(builtBy(''))
  await symlink(await folderWith({ 'index.html': 'private' }), join(linked.workspacePath, 'dist'))
  for (const project of [
    linked,
    await game(builtBy('')),
    await game({ 'package.json': '{' }),
    { ...(await game({})), startupDirectory: 'gone' },
  ])
    expect(await publishContents(project)).toEqual({
      source: 'pending',
      bytes: 0,
      files: 0,
      folders: [],
      largest: [],
    })
  await expect(publishContents({ ...(await game({})), type: 'godot-game' })).rejects.toThrow(
    'Build requires a Web Game or General Game project',
  )
})

test('published games get only HTTPS services, and none that nobody configured', () => {
  expect(['https://accounts.example//', LOCAL, undefined].map(publishedGameAccount)).toEqual([
    ISSUER,
    undefined,
    undefined,
  ])
  expect(['https://rooms.example//', LOCAL, undefined].map(publishedGameService)).toEqual([
    GAME_SERVICE,
    undefined,
    undefined,
  ])
  expect(gameServiceUrlFor({ MULTIPLAYER_PUBLISH_SERVER_URL: ` ${GAME_SERVICE}` }, undefined)).toBe(
    GAME_SERVICE,
  )
  expect(gameServiceUrlFor({}, undefined)).toBeUndefined()
})
