/*
 * Tests the diagnostics archive by two routes: requested over HTTP from a running test service,
 * and built by `desktopDiagnosticsArchive` from a service state that the test makes up. Both tests
 * open the zip with `unpack`, which separates the parsed `system.json` from the log entries, so
 * that the summary and the logs can be compared on their own.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createLogRedactor } from '#shared/core/redaction/log-redaction.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { startTestService } from '../../tests/support/test-service.ts'
import { unzip } from '../../tests/support/unzip.ts'
import { desktopDiagnosticsArchive } from './desktop-diagnostics.ts'

test('the service packs its logs and a summary, without what belongs to the person', async () => {
  const logDirectory = await temporaryFolder()
  // Five files go in and three come out: `other.log` has another base name and `main.log.txt`
  // another ending, while the rotated `daemon.1.log` still counts as a log.
  const names = ['main.log', 'daemon.log', 'daemon.1.log', 'other.log', 'main.log.txt']
  await Promise.all(names.map((name) => writeFile(join(logDirectory, name), `lines of ${name}`)))
  const service = await startTestService({ logDirectory })
  // Gives the service a name that the last checks can look for: the summary may count this project
  // but not name it.
  await service.request('/projects', { body: { name: 'A secret plan' } })

  const response = await service.request('/diagnostics/export', { method: 'POST' })
  expect(response.headers.get('content-type')).toBe('application/zip')
  expect(response.headers.get('content-disposition')).toMatch(
    /^attachment; filename="brivalto-diagnostics-\d{8}-\d{6}\.zip"$/,
  )
  const { summary, ...logs } = await unpack(Buffer.from(await response.arrayBuffer()))
  // Comparing the entries as a list also fixes their order in the archive: `daemon.1.log` comes
  // before `daemon.log` because `1` sorts before `l`.
  expect(Object.entries(logs)).toEqual([
    ['logs/daemon.1.log', 'lines of daemon.1.log'],
    ['logs/daemon.log', 'lines of daemon.log'],
    ['logs/main.log', 'lines of main.log'],
  ])
  expect(summary).toMatchObject({
    format: 1,
    logs: ['daemon.1.log', 'daemon.log', 'main.log'],
    projects: { 'web-game': 1 },
    providers: expect.any(Array),
  })
  expect(JSON.stringify(summary)).not.toContain('secret')
  expect(JSON.stringify(summary)).not.toContain(service.token)
})

test('without a service the shell packs what it knows of it', async () => {
  const state = { status: 'error', generation: 2, recovered: true, error: 'In /home/anna/x' } as const
  const runtime = { url: 'http://127.0.0.1:1', token: 'secret', pluginUiUrl: '' }
  const pack = async (service: Parameters<typeof desktopDiagnosticsArchive>[0]['service']) => {
    // With this home folder the error text `In /home/anna/x` has to come out as `In ~/x`.
    const redact = createLogRedactor('/home/anna', 'linux')
    const options = { version: '1.0.0', logDirectory: '/none', logs: [], redact, service }
    return (await unpack(await desktopDiagnosticsArchive(options))).summary
  }
  expect(await pack(() => ({ ...state, runtime }))).toMatchObject({
    logs: [],
    exportedBy: 'desktop',
    service: { ...state, error: 'In ~/x' },
  })
  expect(await pack(() => undefined)).toMatchObject({ service: { status: 'not started' } })
})

/**
 * `summary` is spread last, so an archive entry of that very name could not take its place.
 */
async function unpack(archive: Buffer) {
  const texts = Object.entries(await unzip(archive)).map(([name, bytes]) => [name, String(bytes)])
  const { 'system.json': system = '', ...logs }: Record<string, string> = Object.fromEntries(texts)
  return { ...logs, summary: JSON.parse(system) as Record<string, unknown> }
}
