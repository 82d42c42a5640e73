import { closeSync, openSync } from 'node:fs'
import { readdir, readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { ZipWriter } from '../zip-writer.ts'
import { windowsPath } from './entry-writer.ts'
import { extractArchive, extractTarball, type ExtractionOptions } from './index.ts'

type File = [path: string, text: string, mode?: number]

const LINK = 0o120777
const options: ExtractionOptions = {
  maxBytes: 5000,
  maxEntries: 5,
  error: (reason) => new Error(reason),
}

async function zip(files: File[], change: (archive: Buffer) => void = () => {}) {
  const path = join(await temporaryFolder(), 'a.zip')
  const file = openSync(path, 'wx')
  const writer = new ZipWriter(file)
  for (const [name, text, mode = 0o100644] of files)
    writer.addText({ path: name, mode, compress: text.length > 100 }, text)
  writer.end()
  closeSync(file)
  const archive = await readFile(path)
  change(archive)
  await writeFile(path, archive)
  return path
}

/** Clears the flag of names in UTF-8, 8 bytes after each signature of the central directory, and writes one in GBK. */
function hideEncoding(archive: Buffer) {
  for (let at = -1; (at = archive.indexOf('PK\x01\x02', at + 1)) !== -1;) archive.writeUInt16LE(0, at + 8)
  const chinese = Buffer.from([0xb2, 0xe2, 0xca, 0xd4])
  for (let at = -1; (at = archive.indexOf('GBK4', at + 1)) !== -1;) chinese.copy(archive, at)
}

test('a ZIP file gives its chosen files and folders, also as other programs name them', async () => {
  const files: File[] = [
    ['./', ''],
    ['./a//Grüße.txt', 'text'],
    ['run', 'x'.repeat(4000), 0o100755],
    ['GBK4\\', ''],
    ['skipped/link', 'a', LINK],
    ['link', '/etc/passwd', LINK],
  ]
  const folder = await temporaryFolder()
  const include = (path: string) => !path.startsWith('skipped')
  const onLink = vi.fn()
  const limits = { ...options, maxEntries: 6 }
  await extractArchive(await zip(files, hideEncoding), folder, { ...limits, include, onLink })
  expect(onLink.mock.calls).toEqual([['link']])
  const found = await readdir(folder, { recursive: true })
  expect(found.toSorted()).toEqual(['a', 'a/Grüße.txt', 'run', '测试'])
  expect(await readFile(join(folder, 'run'), 'utf8')).toBe('x'.repeat(4000))
  expect((await stat(join(folder, 'run'))).mode & 0o777).toBe(0o755)
  expect((await stat(join(folder, 'a/Grüße.txt'))).mode & 0o111).toBe(0)
})

test.each([
  ['What now?.txt', 'What now_.txt'],
  ['a:b/.. /x. ', 'a_b/.._/x._'],
  ['aux/NUL.tar.gz/console/', 'aux_/NUL_.tar.gz/console/'],
])('on Windows %s becomes %s', (path, name) => {
  expect(windowsPath(path)).toBe(name)
})

/** The declared size is in the central directory record, 24 bytes after its signature. */
const stateSize = (size: number) => (archive: Buffer) =>
  void archive.writeUInt32LE(size, archive.indexOf('PK\x01\x02') + 24)

test.each<{ what: string; files?: File[]; change?: (archive: Buffer) => void; reason: string }>([
  { what: 'a climbing path', files: [['../evil', 'x']], reason: 'invalid-path' },
  { what: 'an absolute path', files: [['/etc/x', 'x']], reason: 'invalid-path' },
  { what: 'a drive', files: [['C:/x', 'x']], reason: 'invalid-path' },
  { what: 'a climbing path of Windows', files: [['a\\..\\..\\b', 'x']], reason: 'invalid-path' },
  { what: 'a dot', files: [['a/./b', 'x']], reason: 'invalid-path' },
  { what: 'a name that no file can have', files: [['x'.repeat(300), 'x']], reason: 'invalid-path' },
  { what: 'a link', files: [['a', '/etc/passwd', LINK]], reason: 'symbolic-link' },
  {
    what: 'a path twice',
    files: [
      ['a', '1'],
      ['a', '2'],
    ],
    reason: 'duplicate-path',
  },
  {
    what: 'a file as a folder',
    files: [
      ['a', '1'],
      ['a/b', '2'],
    ],
    reason: 'duplicate-path',
  },
  {
    what: 'too many entries',
    files: ['a', 'b', 'c', 'd', 'e', 'f'].map((name) => [name, '']),
    reason: 'too-large',
  },
  { what: 'too much data', files: [['a', 'x'.repeat(5001)]], reason: 'too-large' },
  { what: 'a size stated too small', change: stateSize(10), reason: 'unreadable' },
  { what: 'a size stated too large', change: stateSize(4500), reason: 'unreadable' },
  { what: 'damaged data', change: (archive) => void archive.fill(0xff, 35, 45), reason: 'unreadable' },
  { what: 'no ZIP file', change: (archive) => void archive.fill(0), reason: 'invalid-zip' },
])('a ZIP file with $what is refused', async ({ files, change, reason }) => {
  const archive = await zip(files ?? [['a', 'text '.repeat(800)]], change)
  await expect(extractArchive(archive, await temporaryFolder(), options)).rejects.toThrow(reason)
})

interface TarFile {
  name: string
  data?: string
  type?: string
  mode?: string
  prefix?: string
  size?: Buffer
}

function tar(...files: TarFile[]) {
  const blocks = files.map(({ name, data = '', type = '0', mode = '644', prefix = '', size }) => {
    const header = Buffer.alloc(512)
    header.write(name, 0)
    header.write(mode, 100)
    header.write(data.length.toString(8), 124)
    size?.copy(header, 124)
    header.write(' '.repeat(8) + type, 148)
    header.write('ustar', 257)
    header.write(prefix, 345)
    header.write(`${header.reduce((sum, byte) => sum + byte, 0).toString(8)}\0`.padEnd(8), 148)
    return Buffer.concat([header, Buffer.from(data), Buffer.alloc((512 - (data.length % 512)) % 512)])
  })
  return Buffer.concat([...blocks, Buffer.alloc(1024)])
}

async function extract(archive: Buffer) {
  const path = join(await temporaryFolder(), 'a.tgz')
  await writeFile(path, gzipSync(archive))
  const folder = await temporaryFolder()
  await extractTarball(path, folder, options)
  return folder
}

test('a tar file gives files and folders under their full names', async () => {
  const long = `${'n'.repeat(120)}.txt`
  const record = (length: number) => `${length} path=pax/${long}\n`
  const folder = await extract(
    tar(
      { name: './', type: '5' },
      { name: './run', data: 'x', mode: '755' },
      { name: 'file', prefix: 'deep/folder' },
      { name: 'x', type: 'x', data: record(record(100).length) },
      { name: 'short', data: 'pax' },
      { name: 'L', type: 'L', data: `${long}\0` },
      { name: 'short', data: 'long' },
    ),
  )
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile()).map(({ name }) => name)
  expect(files.toSorted()).toEqual(['file', long, long, 'run'])
  expect(await readFile(join(folder, 'pax', long), 'utf8')).toBe('pax')
  expect((await stat(join(folder, 'run'))).mode & 0o777).toBe(0o755)
  expect(await readdir(await extract(Buffer.alloc(1024)))).toEqual([])
})

test.each<{ what: string; archive: Buffer; reason: string }>([
  { what: 'a climbing path', archive: tar({ name: '../x' }), reason: 'invalid-path' },
  { what: 'a hard link', archive: tar({ name: 'a', type: '1' }), reason: 'symbolic-link' },
  { what: 'a device', archive: tar({ name: 'a', type: '3' }), reason: 'invalid-tar' },
  { what: 'a wrong checksum', archive: tar({ name: 'a' }).fill('b', 0, 1), reason: 'invalid-tar' },
  { what: 'a huge size', archive: tar({ name: 'a', size: Buffer.from([0x80]) }), reason: 'too-large' },
  { what: 'too much data', archive: tar({ name: 'a', data: 'x'.repeat(5001) }), reason: 'too-large' },
  { what: 'a bomb', archive: Buffer.alloc(1e6), reason: 'too-large' },
  { what: 'missing data', archive: tar({ name: 'a', data: 'x' }).subarray(0, 512), reason: 'invalid-tar' },
])('a tar file with $what is refused', async ({ archive, reason }) => {
  await expect(extract(archive)).rejects.toThrow(reason)
})
