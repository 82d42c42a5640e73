/*
 * Plays a multiplayer game in two browser pages while its project is edited in the app's own
 * window. A scripted model turns a plain page into a game with custom rules and a build. After
 * that the test changes `index.html` before each round of bids, and both players must keep their
 * room through the reloads and see the same winners.
 */
import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { sharedInterface } from '../support/browser.ts'
import { openProjectWindow } from '../support/project-window.ts'
import { examples } from './guide-examples.ts'
import { PLAYTEST, press, pressInLobby, sharedBrowser, snapshot } from './pages.ts'

const app = sharedInterface()
const open = sharedBrowser()

test('a plain game gets a build and custom rules, and two others play it while the person goes on editing', async () => {
  const { page, prompt, project, workspacePath, model, ask } = await openProjectWindow(app, {
    files: { 'index.html': '<h1>A draft</h1>' },
  })
  // Must be done before the scripted `package.json` arrives, whose `dev` script needs a `vite`
  // command in the project.
  await linkVite(workspacePath)
  await page.getByRole('button', { name: 'Start the game' }).click()
  const game = page.frameLocator('.preview-frame')
  await game.getByText('A draft').waitFor()

  const write = ([path, content]: [string, string]) => ({ name: 'write', args: { path, content } })
  // The rules are taken out of the example because they are written first and with a change. The
  // other files follow once the multiplayer setup has run.
  const { 'server/rules.ts': rules, ...others } = examples.bids!
  const files = {
    ...others,
    ...examples.lobby,
    'package.json': JSON.stringify({ type: 'module', scripts: { dev: 'vite' } }),
  }
  // The replies are used in this order. The bidding time is made ten times as long, so that a slow
  // reload does not end a round before both have bid.
  model.reply(
    { calls: [write(['server/rules.ts', rules!.replace('BID_TIME = 30_000', 'BID_TIME = 300_000')])] },
    { calls: [{ name: 'multiplayer_setup', args: { adapterId: 'custom' } }] },
    { calls: Object.entries(files).map(write) },
    { text: 'Play it!' },
  )
  await prompt.fill('Make it a game for two')
  await prompt.press('Enter')
  await game.getByText('Press Play.').waitFor()

  const { preview } = await ask<ProjectRecord>(`/projects/${project.id}`)
  const url = `${preview.url}/${PLAYTEST}`
  const ann = await open(url)
  await pressInLobby(ann, 'Create a private room')
  await ann.getByText('waiting').waitFor()
  // The code in the address takes Bob to Ann's private room, so he only has to press Play.
  const bob = await open(`${url}&room=${(await snapshot(ann))!.room!.code}`)
  await pressInLobby(bob, 'Play')
  await press(ann, 'Start')

  for (const [round, bids] of [
    ['Bid 3', 'Bid 1'],
    ['Bid 1', 'Bid 2'],
    ['Bid 2', 'Bid 3'],
  ].entries()) {
    const heading = `<h1>Change ${round}</h1>`
    await writeFile(join(workspacePath, 'index.html'), examples.lobby!['index.html'] + heading)
    // Bids are made only when the new heading shows in the preview and in both players' pages. A
    // press before the reload could get lost with the old page.
    for (const shown of [game, ann, bob]) await shown.getByText(`Change ${round}`).waitFor()
    await Promise.all([press(ann, bids[0]!), press(bob, bids[1]!)])
  }
  for (const player of [ann, bob]) await player.getByText(/won by Guest/).waitFor()
  expect((await snapshot(ann))!.room!.result!.winners).toEqual((await snapshot(bob))!.room!.result!.winners)
})

/** As installed packages, without the package registry. */
async function linkVite(workspacePath: string) {
  // Resolved from the test's own dependencies. The package and its command are linked, not copied,
  // and `.bin` is where package scripts look for commands.
  const vite = dirname(createRequire(import.meta.url).resolve('vite/package.json'))
  await mkdir(join(workspacePath, 'node_modules/.bin'), { recursive: true })
  await symlink(vite, join(workspacePath, 'node_modules/vite'))
  await symlink(join(vite, 'bin/vite.js'), join(workspacePath, 'node_modules/.bin/vite'))
}
