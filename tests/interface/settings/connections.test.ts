/*
 * Adds tool servers through the connections page, tests them, signs in where needed and then has
 * an agent call one of their tools, so a connection is proven from the form to the conversation.
 * The first test also follows a secret through answers and files, the second goes through both
 * ways to finish a sign-in. The agent's model is scripted, but the tool calls reach running
 * servers.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { itemsOf, joinConversation } from '../../outside-agents/conversation.ts'
import { EVERYTHING_SERVER, startHttpMcpServer } from '../../plugins/mcp-servers.ts'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { connectModel } from '../../support/connected-model.ts'
import { startTestService, type TestService } from '../../support/test-service.ts'
import { choose, openSettings } from './settings-window.ts'

const app = sharedInterface()
const SECRET = 'hunter-two-4711'

/** What the agent of a new project gets from a server's tool. */
async function callAsAgent(service: TestService, server: string, tool: string, args = {}) {
  const model = await connectModel(service, { aside: 'Fox' })
  const project = await service.call('POST /projects', { body: { name: 'Fox' } })
  const { id } = await service.ask<{ id: string }>(`/projects/${project.id}/conversations`, {})
  const chat = await joinConversation(service, project, id)
  // The first scripted reply makes the tool call and the second ends the turn once its output is
  // in.
  model.reply({ calls: [{ name: 'mcp', args: { server, tool, args } }] }, { text: 'Done.' })
  const [call] = itemsOf(await chat.turn(`Call ${tool}`), 'mcpToolCall')
  return call!.output
}

test('pasted JSON adds a server with a secret, its tools are counted, and the agent calls one', async () => {
  const service = await startTestService()
  const { page, errors } = await openSettings(app, 'connections', { service })
  // Collects the bodies of all connection answers from here on, to be searched for the secret at
  // the end. A body that can no longer be read, for instance after the reload, counts as empty.
  const answers: Promise<string>[] = []
  page.on('response', (response) => {
    if (response.url().includes('/connections')) answers.push(response.text().catch(() => ''))
  })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const dialog = page.getByRole('dialog')
  const everything = { command: 'node', args: [EVERYTHING_SERVER], env: { MY_TOKEN: SECRET } }
  // The comment and the trailing commas are not valid JSON, so the form has to accept the looser
  // notation.
  const pasted = (second: object) => `{
    "servers": { // as a README prints it
      "Everything": ${JSON.stringify(everything)},
      "Second": ${JSON.stringify(second)},
    }
  }`

  await button('Add a connection').click()
  await choose(page, 'Connect by', 'Pasted JSON')
  await dialog.getByLabel('Configuration').fill('{"mcpServers":[]}')
  await button('Add').click()
  await dialog.getByRole('alert').getByText('No servers found').waitFor()
  // A command of blanks makes the second definition invalid. The list checked further down must
  // hold each server once, with nothing left over from this attempt.
  await dialog.getByLabel('Configuration').fill(pasted({ command: ' ' }))
  await button('Add').click()
  await dialog.getByRole('alert').getByText('Invalid MCP server definition').waitFor()
  await dialog
    .getByLabel('Configuration')
    .fill(pasted({ serverUrl: 'http://127.0.0.1:9/mcp', disabled: true }))
  await button('Add').click()
  await dialog.waitFor({ state: 'detached' })
  await page.getByText('HTTP · Disabled').waitFor()
  expect((await service.call('GET /connections')).map(({ id }) => id)).toEqual(['everything', 'second'])

  await button('Test').click()
  await page.getByText(/^Connected · \d\d tools/).waitFor()
  await page.getByText(/Local command · Connected · \d\d tools/).waitFor()
  await button('Edit').click()
  // The editor shows a reference in place of the secret. Its name comes from the place of the
  // value: server, env and MY_TOKEN become `server-env-my-token`.
  expect(await page.getByLabel('Configuration').inputValue()).toContain(
    '"MY_TOKEN": "${config.server-env-my-token}"',
  )
  expect(await accessibilityProblems(page, 'main')).toEqual([])
  await button('Cancel').click()

  expect(await callAsAgent(service, 'connection-everything', 'echo', { message: 'hi' })).toBe('Echo: hi')
  // The tool count has to be there again after a reload without another test.
  await page.reload()
  await page.getByText(/Local command · Connected · \d\d tools/).waitFor()

  await button('Manage').first().click()
  const secret = page.getByLabel('server / env / MY_TOKEN *')
  // Typing and then emptying the field is no change, so there is nothing to save. Removing a
  // stored value takes the separate button.
  await secret.fill('typed')
  await secret.fill('')
  expect(await button('Save settings').isDisabled()).toBe(true)
  await button('Clear the saved value').click()
  await button('Save settings').click()
  await page.getByText('Still to fill in: server / env / MY_TOKEN').waitFor()
  await page.getByText('Local command · Needs settings').waitFor()

  await button('Delete').click()
  await dialog.getByRole('button', { name: 'Delete' }).click()
  await expect.poll(() => page.getByText('Everything').count()).toBe(0)
  // The button that had the focus is gone with the connection, so the focus has to move to the
  // heading instead of being lost.
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe('H1')
  expect((await Promise.all(answers)).join()).not.toContain(SECRET)
  const files = await readdir(service.dataDirectory, { recursive: true, withFileTypes: true })
  // Latin-1 turns every byte into one character, so binary files can be searched for the secret as
  // well. The file name is passed along to show in a failure.
  for (const file of files.filter((each) => each.isFile()))
    expect(await readFile(join(file.parentPath, file.name), 'latin1'), file.name).not.toContain(SECRET)
  expect(errors).toEqual([expect.stringContaining('400')]) // the refused definition
})

test('a server behind a sign-in shows the way to it, and serves the agent once signed in', async () => {
  const [service, { url }] = await Promise.all([startTestService(), startHttpMcpServer()])
  const { page } = await openSettings(app, 'connections', { service })
  await page.getByRole('button', { name: 'Add a connection' }).click()
  await page.getByLabel('Name').fill('Private')
  await page.getByLabel('Server address').fill(`${url}/private`)
  await page.getByRole('button', { name: 'Add', exact: true }).click()

  await page.getByRole('button', { name: 'Test', exact: true }).click()
  await page.getByText('requires OAuth authentication.').waitFor()
  expect(await page.getByText('mcp(').count()).toBe(0) // words for a model

  await page.getByRole('button', { name: 'Sign in' }).click()
  const link = page.getByRole('link', { name: 'Open the sign-in page' })
  // `fetch` follows redirects, so this one request goes through the sign-in and back to the
  // service, as a browser would.
  const finished = await fetch((await link.getAttribute('href'))!)
  expect(await finished.text()).toContain('return to <span class="app">Brivalto</span>')
  await page.getByText('HTTP · Connected · 1 tool', { exact: true }).waitFor()
  expect(await link.count()).toBe(0)

  await page.getByRole('button', { name: 'Sign in' }).click()
  // Stops at the redirect instead, as if the browser couldn't reach the service. The address it
  // would have gone to is then pasted by hand.
  const answer = await fetch((await link.getAttribute('href'))!, { redirect: 'manual' })
  await page.getByLabel('If the browser ends').fill(answer.headers.get('location')!)
  await page.getByRole('button', { name: 'Complete sign-in' }).click()
  await page.getByText('Connected · 1 tool', { exact: true }).waitFor()
  expect(await link.count()).toBe(0)
  // The agent has to get through with the sign-in made on the page, as this conversation does none
  // of its own.
  expect(await callAsAgent(service, 'connection-private', 'ping')).toBe('pong')
})
