import { createWriteStream } from 'node:fs'
import { rm } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { text } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { parseJson } from '#shared/core/parse-json.ts'
import type { ServiceRuntime } from '#shared/core/runtime-service.ts'
import type { ServiceDownloadResult } from '#shared/desktop/bridge.ts'
import { pathBeside, replaceFile } from '../../daemon/core/files/atomic-file.ts'
import { openServiceReply } from '../service/ask-service.ts'

const COLLECT_AFTER_BYTES = 4 * 1024 * 1024

interface ServiceDownloadOptions {
  /** `undefined` while the service isn't ready. */
  runtime: Pick<ServiceRuntime, 'url' | 'token'> | undefined
  path: string
  version?: string
  fileName: string
  chooseFile: (suggestedName: string) => Promise<string | undefined>
}

/** The value, if it is the route of a project's archive or web build. */
export function serviceDownloadPath(value: unknown): string | undefined {
  return typeof value === 'string' && /^\/projects\/[^/?#]+\/(?:export|build)$/.test(value)
    ? value
    : undefined
}

/** Streams a file from the service to where the person chooses. The service is asked first, so a refusal shows no dialog. */
export async function saveServiceDownload({
  runtime,
  path,
  version,
  fileName,
  chooseFile,
}: ServiceDownloadOptions): Promise<ServiceDownloadResult> {
  if (!runtime) throw new Error('The background service is not running.')
  const headers = version === undefined ? undefined : { 'x-workspace-version': version }
  const response = await openServiceReply(runtime, path, { method: 'POST', headers })
  try {
    const code = response.statusCode!
    if (code >= 300)
      return { status: 'refused', code, body: parseJson(await text(response).catch(() => '')) ?? {} }
    if (code === 204) throw new Error('The background service sent an empty file.')
    const target = await chooseFile(safeFileName(fileName))
    if (!target) return { status: 'canceled' }
    await saveWhole(response, target)
    const leftOut = response.headers['x-left-out']
    return { status: 'saved', ...(leftOut && { leftOut: decodeURIComponent(String(leftOut)) }) }
  } finally {
    response.destroy()
  }
}

async function saveWhole(content: IncomingMessage, target: string) {
  // A name of its own: "<target>.download" may be the person's file, or another save's.
  const partial = pathBeside(target, 'download')
  const file = createWriteStream(partial, { flags: 'wx' })
  const closed = new Promise<void>((resolve) => file.once('close', resolve))
  try {
    await pipeline(content, collectingGarbage, file)
    await replaceFile(partial, target)
  } finally {
    await closed // a stream that fails at once may still be creating its file
    await rm(partial, { force: true })
  }
}

/** Every chunk is a new buffer outside the heap, and V8 by itself lets 64 MB of spent ones pile up. */
async function* collectingGarbage(chunks: AsyncIterable<Buffer>) {
  setFlagsFromString('--expose-gc')
  const collect = runInNewContext('gc') as (options: { type: 'minor' }) => void
  let passed = 0
  for await (const chunk of chunks) {
    yield chunk
    passed += chunk.length
    if (passed < COLLECT_AFTER_BYTES) continue
    collect({ type: 'minor' })
    passed = 0
  }
}

function safeFileName(suggested: string) {
  const name = suggested.split(/[\\/]/).at(-1)!
  // oxlint-disable-next-line no-control-regex -- no file system takes them
  return name.replace(/[<>:"|?*\0-\x1F]/g, '_').trim() || 'download.zip'
}
