/*
 * Switches on the access for other agents and follows it from the printed commands to the list of
 * those that connected. The test reads the endpoint file from the service's data directory,
 * introduces two clients over HTTP with the token found there, and reloads the page to see them.
 * The file is read after the switch is on and the commands have appeared.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { startTestService } from '../../support/test-service.ts'
import { openSettings } from './settings-window.ts'

const app = sharedInterface()

test('the switch shows how agents connect, and which have', async () => {
  // The path contains a space, so the printed commands have to quote it.
  const command = '/home/fox/Application Support/bin/brivalto-mcp'
  const service = await startTestService({ externalMcpLauncher: { command, args: [], env: {} } })
  const { page, errors } = await openSettings(app, 'mcp-server', { service })
  const toggle = page.getByRole('switch', { name: 'Let other agents use Brivalto' })
  expect(await page.getByText('claude mcp add').count()).toBe(0)
  await toggle.click()
  await page.getByText(`claude mcp add --scope user brivalto-studio -- "${command}"`).waitFor()
  await page.getByText(`codex mcp add brivalto-studio -- "${command}"`).waitFor()

  const { url, token } = JSON.parse(
    await readFile(join(service.dataDirectory, 'external-mcp', 'endpoint.json'), 'utf8'),
  )
  // A name with markup and 157 characters, to show that it is displayed as text and does not break
  // the layout checks.
  const params = { clientInfo: { name: `<b>${'long '.repeat(30)}</b>` } }
  for (const clientInfo of [{ name: 'Codex CLI' }, params.clientInfo])
    await fetch(url, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      body: JSON.stringify({ id: 1, method: 'initialize', params: { clientInfo } }),
    })
  await page.reload()
  await page.getByText('Codex', { exact: true }).last().waitFor()
  // Introducing itself does not count as a call, so both clients stand at 0.
  expect(await page.getByText('now · 0 calls').count()).toBe(2)
  expect(await accessibilityProblems(page, 'main')).toEqual([])

  await toggle.click()
  await expect.poll(() => page.getByText('claude mcp add').count()).toBe(0)
  expect(errors).toEqual([])
})
