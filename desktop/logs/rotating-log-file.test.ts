/*
 * Checks log writing with real files in temporary folders, and line splitting and message
 * formatting in memory. A fixed clock and a tiny size limit make the exact content of each file
 * predictable.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { LineBuffer } from './line-buffer.ts'
import { rendererConsoleLines } from './log-lines.ts'
import { RotatingLogFile } from './rotating-log-file.ts'

const now = () => new Date(0)
const stamped = (text: string) => `1970-01-01T00:00:00.000Z ${text}\n`

test('the newest lines stay, in a few files of bounded size', async () => {
  const directory = join(await temporaryFolder(), 'logs')
  const log = new RotatingLogFile({
    directory,
    name: 'main',
    now,
    maxBytes: 80,
    redact: (text) => text.slice(0, 20),
  })
  // Each call writes 63 bytes: 33 for the `entry` line and 30 for `more`, both with a 25-character
  // time prefix. A second call would exceed 80, so each file holds one call, and the three files
  // left are those of entries 9, 8 and 7.
  for (let count = 1; count <= 9; count++) log.line(`entry ${count}\r\nmore`)
  await log.idle()
  expect((await readdir(directory)).toSorted()).toEqual(['main.1.log', 'main.2.log', 'main.log'])
  expect(await readFile(log.path, 'utf8')).toBe(stamped('entry 9') + stamped('more'))

  log.line('last words')
  // `line` defers its write to a microtask, so the entry is still waiting here and `flushSync`
  // appends it itself, without rotating.
  log.flushSync()
  expect(await readFile(log.path, 'utf8')).toContain(stamped('last words'))
  await log.close()
})

test('a log that can not be written says nothing', async () => {
  const file = join(await temporaryFolder(), 'file')
  await writeFile(file, '')
  // The log's folder is an existing file, so creating it fails at the first write. The log then
  // switches itself off, and the second `line` returns at once.
  const log = new RotatingLogFile({ directory: file, name: 'main' })
  log.line('lost')
  await log.idle()
  log.line('lost too')
  await log.close()
})

test('a process’s output becomes whole lines', () => {
  const lines: string[] = []
  const buffer = new LineBuffer((line) => lines.push(line))
  const text = Buffer.from('é\r\nnext')
  // `é` takes two bytes in UTF-8, and the cut falls between them.
  buffer.write(text.subarray(0, 1))
  buffer.write(text.subarray(1))
  buffer.flush()
  // Too long without a newline, so the marker is given at once, and the next chunk is dropped up
  // to its first newline.
  buffer.write('x'.repeat(70_000))
  buffer.write('still the same line\nafter it\n')
  expect(lines).toEqual(['é', 'next', '[diagnostic text omitted: too long]', 'after it'])
})

test('only warnings and errors of the interface are logged', () => {
  const message = { message: 'Broken', sourceId: 'http://x/assets/main.js?v=1', lineNumber: 3 }
  const lines = (level: string) => rendererConsoleLines({ ...message, level }, (text) => text)
  expect([lines('info'), lines('warning')]).toEqual([[], ['[renderer warning] Broken (main.js:3)']])
})
