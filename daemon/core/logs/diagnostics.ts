import { readdir, readFile } from 'node:fs/promises'
import { cpus, release, totalmem } from 'node:os'
import { join } from 'node:path'
import { diagnosticsFileName } from '#shared/core/diagnostics.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import type { LogRedactor } from '#shared/core/redaction/log-redaction.ts'
import { ifMissing } from '../files/if-missing.ts'
import { zipBuffers } from '../files/zip-buffers.ts'
import type { HttpServer } from '../http/http-server.ts'
import { route } from '../http/route.ts'

const LOG_FILE = /^(?:main|daemon)(?:\.\d+)?\.log$/
const GIB = 1024 ** 3

interface DiagnosticsOptions {
  version: string
  logDirectory?: string
  redact: LogRedactor
  /** The application's state. A failing section doesn't fail the archive. */
  summary: () => Promise<Record<string, unknown>>
  /** Versions of the desktop shell's platform, where one builds the archive. */
  versions?: Record<string, string>
}

export function diagnosticsRoutes(server: HttpServer, options: DiagnosticsOptions) {
  route(server, 'POST /diagnostics/export', async (_request, reply) => {
    const now = new Date()
    const archive = await diagnosticsArchive(options, now)
    return reply
      .type('application/zip')
      .header('content-disposition', `attachment; filename="${diagnosticsFileName(now)}"`)
      .send(archive)
  })
}

/** The result of one part of the archive, or its failure as data. */
export async function diagnosticSection<T>(load: () => Promise<T> | T): Promise<T | { error: string }> {
  try {
    return await load()
  } catch (error) {
    return { error: errorMessage(error) }
  }
}

/** Logs and a summary of the computer and the application; never settings, conversations or project files. */
export async function diagnosticsArchive(options: DiagnosticsOptions, now: Date): Promise<Buffer> {
  const { version, versions, logDirectory, redact, summary } = options
  const [logs, details] = await Promise.all([
    diagnosticSection(() => (logDirectory ? readLogs(logDirectory) : [])),
    summary().catch((error: Error) => ({ summaryError: error.message })),
  ])
  const files = Array.isArray(logs) ? logs : []
  const system = {
    format: 1,
    createdAt: now.toISOString(),
    app: { version },
    system: {
      platform: process.platform,
      arch: process.arch,
      release: release(),
      locale: new Intl.DateTimeFormat().resolvedOptions().locale,
      cpus: cpus().length,
      memoryGb: Math.round(totalmem() / GIB),
    },
    runtime: { node: process.versions.node, ...versions, uptimeSeconds: Math.round(process.uptime()) },
    logs: !logDirectory ? 'not recorded' : Array.isArray(logs) ? files.map(({ name }) => name) : logs,
    ...details,
  }
  const text = JSON.stringify(
    system,
    (_key, value: unknown) => (typeof value === 'string' ? redact(value) : value),
    2,
  )

  return zipBuffers([
    ...files.map(({ name, content }) => ({ name: `logs/${name}`, bytes: content, mtime: now })),
    { name: 'system.json', bytes: Buffer.from(`${text}\n`), mtime: now },
  ])
}

async function readLogs(folder: string) {
  const names = await readdir(folder).catch(ifMissing([]))
  const logs = names.filter((name) => LOG_FILE.test(name)).toSorted((left, right) => (left < right ? -1 : 1))
  const files = await Promise.all(
    logs.map(async (name) => {
      const content = await readFile(join(folder, name)).catch(ifMissing(undefined)) // rotated away meanwhile
      return content && { name, content }
    }),
  )
  return files.filter((file) => file !== undefined)
}
