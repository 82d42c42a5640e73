/*
 * Checks how file contents become text, how the details of a tool result become counts and a
 * preview, and what the write tool reports as it rewrites a file. The first two need no disk; the
 * write tool works in a temporary folder.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { changeText, fileChangeMetadata, MAX_CHANGE_BYTES } from './file-line-changes.ts'
import { createTrackedWriteTool } from './tracked-write-tool.ts'

// Each `a` is one byte, so the first two cases sit on either side of the limit. The byte 0xff
// can't occur in UTF-8, and decoding drops a leading byte-order mark.
test.each([
  {
    name: 'text up to the limit',
    content: Buffer.alloc(MAX_CHANGE_BYTES, 'a'),
    expected: 'a'.repeat(MAX_CHANGE_BYTES),
  },
  { name: 'one byte more', content: Buffer.alloc(MAX_CHANGE_BYTES + 1, 'a'), expected: undefined },
  { name: 'a zero byte', content: Buffer.from('a\0b'), expected: undefined },
  { name: 'invalid UTF-8', content: Buffer.from([0x61, 0xff]), expected: undefined },
  { name: 'a byte-order mark', content: Buffer.from('\uFEFFa'), expected: 'a' },
  { name: 'nothing', content: undefined, expected: undefined },
])('the text of $name', ({ content, expected }) => {
  expect(changeText(content)).toBe(expected)
})

describe('metadata of a tool result', () => {
  test.each([
    { name: 'no details', details: undefined, expected: {} },
    {
      name: 'an empty patch',
      details: { patch: '' },
      expected: { lineChanges: { added: 0, removed: 0 }, fileDiff: { hunks: [] } },
    },
    {
      name: "an unreadable patch with the tool's own counts",
      details: { patch: 'what?', lineChanges: { added: 3, removed: 1 } },
      expected: { lineChanges: { added: 3, removed: 1 } },
    },
    {
      name: 'a patch',
      details: { patch: '--- a\n+++ b\n@@ -4,2 +4,2 @@ name\n x\n-y\n+z\n\\ No newline at end of file' },
      expected: {
        lineChanges: { added: 1, removed: 1 },
        fileDiff: {
          hunks: [
            [
              { kind: 'same', text: 'x', before: 4, after: 4 },
              { kind: 'removed', text: 'y', before: 5 },
              { kind: 'added', text: 'z', after: 5 },
            ],
          ],
        },
      },
    },
    {
      name: 'a numbered diff',
      details: { diff: '+ 1 a\n  1 b\n   ...\n- 9 c' },
      expected: {
        lineChanges: { added: 1, removed: 1 },
        fileDiff: {
          hunks: [
            [
              { kind: 'added', text: 'a', after: 1 },
              { kind: 'same', text: 'b', before: 1, after: 2 },
            ],
            [{ kind: 'removed', text: 'c', before: 9 }],
          ],
        },
      },
    },
  ])('$name', ({ details, expected }) => {
    expect(fileChangeMetadata(details)).toEqual(expected)
  })

  // 400 short rows meet the limit of 300 lines. One row of 40,000 characters meets the other limit
  // and is cut at 32 * 1024 = 32,768.
  test.each([
    { name: 'many lines', rows: Array<string>(400).fill('+x'), kept: 300, characters: 300 },
    { name: 'a long line', rows: ['+' + 'x'.repeat(40_000)], kept: 1, characters: 32_768 },
  ])('the preview is bounded, the counts are not: $name', ({ rows, kept, characters }) => {
    // The header announces a single line, but only its start numbers are used, so the rows that
    // follow all count.
    const { lineChanges, fileDiff } = fileChangeMetadata({ patch: ['@@ -0,0 +1 @@', ...rows].join('\n') })
    expect(lineChanges).toEqual({ added: rows.length, removed: 0 })
    const lines = fileDiff!.hunks.flat()
    expect([lines.length, lines.map(({ text }) => text).join('').length]).toEqual([kept, characters])
    expect(fileDiff!.truncated).toBe(true)
  })
})

describe('the tracked write tool', () => {
  let workspace: string
  beforeEach(async () => (workspace = await mkdtemp(join(tmpdir(), 'brivalto-write-'))))
  afterEach(() => rm(workspace, { recursive: true }))

  // Writes the file through the tool, checks what reached the disk and returns the reported
  // details. `written` is given where the line endings on disk differ from those passed in.
  const write = async (content: string, written = content) => {
    const path = 'levels/one.txt'
    const call = ['call', { path, content }, undefined, undefined, undefined] as unknown
    const { details } = await createTrackedWriteTool(workspace, new Map()).execute(
      ...(call as Parameters<ReturnType<typeof createTrackedWriteTool>['execute']>),
    )
    expect(await readFile(join(workspace, path), 'utf8')).toBe(written)
    return details
  }

  test('reports the lines that a rewrite changed', async () => {
    expect(await write('a\nb\nc\n')).toEqual({ patch: '@@ -0,0 +1,3 @@\n+a\n+b\n+c' })
    // An empty patch says that nothing changed, while `undefined` further down says that the
    // change can't be told.
    expect(await write('a\nb\nc\n')).toEqual({ patch: '' })
    expect(await write('a\nB\nc\n')).toEqual({ patch: '@@ -1,3 +1,3 @@\n a\n-b\n+B\n c' })
    // Here the new content is one byte too large; in the next case the old content holds a zero
    // byte. Either side is enough to leave out the details.
    expect(await write('x'.repeat(MAX_CHANGE_BYTES + 1))).toBeUndefined()
    await writeFile(join(workspace, 'levels/one.txt'), 'a\0')
    expect(await write('text')).toBeUndefined()
  })

  test('keeps CRLF in a file that has it throughout', async () => {
    await write('a\r\nb\r\n')
    // The tool gets LF and the file keeps CRLF. The patch shows only `b` as changed, without
    // carriage returns.
    expect(await write('a\nB\n', 'a\r\nB\r\n')).toEqual({ patch: '@@ -1,2 +1,2 @@\n a\n-b\n+B' })
    // The file on disk still has CRLF throughout, so text with mixed endings is written with CRLF
    // on both lines.
    await write('a\r\nb\n', 'a\r\nb\r\n')
  })
})
