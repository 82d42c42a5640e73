import { isUtf8 } from 'node:buffer'
import { mkdir, open, readFile } from 'node:fs/promises'
import { createWriteToolDefinition } from '@earendil-works/pi-coding-agent'
import type { DiffLine } from '#shared/core/line-diff.ts'
import { lineDiff } from '#shared/core/line-diff.ts'
import { ifMissing, isMissing } from '../core/files/if-missing.ts'
import { overwriteFile } from '../core/files/overwrite-file.ts'
import { changeText, MAX_CHANGE_BYTES } from './file-line-changes.ts'
import { fileRevision, type SeenFiles } from './seen-files.ts'

type WriteTool = ReturnType<typeof createWriteToolDefinition>

/**
 * The agent's tool for writing whole files, which also reports the lines it changed, as its edit tool does.
 * Loads the agent framework, so import this module only where an agent session is built.
 */
export function createTrackedWriteTool(workspace: string, seen: SeenFiles) {
  const tool = createWriteToolDefinition(workspace)
  const { renderResult } = tool
  return {
    ...tool,
    // The framework draws results of this tool without details.
    ...(renderResult && {
      renderResult: (...[result, ...rest]: Parameters<typeof renderResult>) =>
        renderResult({ ...result, details: undefined }, ...rest),
    }),
    async execute(...call: Parameters<WriteTool['execute']>) {
      let patch: string | undefined
      const tracked = createWriteToolDefinition(workspace, {
        operations: {
          mkdir: async (folder) => {
            await mkdir(folder, { recursive: true })
          },
          writeFile: async (path, content) => {
            assertSeen(seen.get(path), await fileRevision(path))
            await assertNotMisread(path, content)
            const before = await textBefore(path)
            const text = withLineEndingsOf(before, content)
            await overwriteFile(path, text)
            seen.set(path, await fileRevision(path))
            const after = changeText(Buffer.from(text))
            if (before !== undefined && after !== undefined) patch = toPatch(lineDiff(before, after))
          },
        },
      })
      const result = await tracked.execute(...call)
      return { ...result, details: patch === undefined ? undefined : { patch } }
    },
  }
}

/** What a person saved while the agent works is in no checkpoint yet. */
function assertSeen(seen: string | undefined, current: string | undefined) {
  if (!seen || !current || seen === current) return
  throw new Error(
    'This file has changed since you last read it, perhaps by the person. Nothing was written. ' +
      'Read it again, and keep what is new in it.',
  )
}

/** An agent that read a file in another encoding got U+FFFD for its letters. Writing those back would destroy them. */
async function assertNotMisread(path: string, content: string) {
  if (!content.includes('\uFFFD') || isUtf8(await readFile(path).catch(ifMissing(Buffer.alloc(0))))) return
  throw new Error(
    'This file is not UTF-8 text, and the new content has replacement characters in place of its letters. ' +
      'Nothing was changed. Change it with a command that keeps its encoding.',
  )
}

/** The file's text before it is overwritten. A failure to read it never stops the write. */
async function textBefore(path: string): Promise<string | undefined> {
  try {
    await using file = await open(path)
    const buffer = Buffer.alloc(MAX_CHANGE_BYTES + 1)
    let length = 0
    while (length < buffer.length) {
      const { bytesRead } = await file.read(buffer, length, buffer.length - length, length)
      if (bytesRead === 0) break
      length += bytesRead
    }
    return changeText(buffer.subarray(0, length))
  } catch (error) {
    return isMissing(error) ? '' : undefined
  }
}

/** Models write LF; in a file with CRLF throughout, git would then show each line as changed. */
function withLineEndingsOf(before: string | undefined, content: string): string {
  const isCrlf = before?.includes('\r\n') && !/(?<!\r)\n/.test(before)
  return isCrlf ? content.replace(/\r?\n/g, '\r\n') : content
}

const SIGNS = { same: ' ', removed: '-', added: '+' }

function toPatch(hunks: DiffLine[][]): string {
  return hunks
    .flatMap((hunk) => {
      const before = hunk.flatMap((line) => line.before ?? [])
      const after = hunk.flatMap((line) => line.after ?? [])
      const header = `@@ -${before[0] ?? 0},${before.length} +${after[0] ?? 0},${after.length} @@`
      return [header, ...hunk.map(({ kind, text }) => SIGNS[kind] + text)]
    })
    .join('\n')
}
