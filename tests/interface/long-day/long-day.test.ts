import { existsSync } from 'node:fs'
import { appendFile, mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { installFakeCodex, type FakeTurn } from '../../outside-agents/codex/fake-codex.ts'
import { EVERYTHING_SERVER } from '../../plugins/mcp-servers.ts'
import { EXAMPLE_MEDIA_PLUGIN, skillText } from '../../plugins/plugin-folders.ts'
import { launchChromium } from '../../support/launch-chromium.ts'
import { unzip } from '../../support/unzip.ts'
import { beginDay, KEYS, keysIn, type Ada, type Day } from './day.ts'
import { MAKE_NOTES_PANEL } from './notes-panel.ts'
import { MAKE_A_ROOM_FOR_TWO, MAKE_STAR_CATCHER, USE_THE_BLUE_STAR } from './star-catcher.ts'

test('from the first start to a published game, and through a power cut', { timeout: 600_000 }, async () => {
  const day = await beginDay()
  const ada = await day.openApplication()
  await connectModels(day, ada)
  await addAVendor(ada)
  await makeAGame(day, ada)
  await changeTheGame(day, ada)
  await addAPanel(day, ada)
  await addASkill(day, ada)
  await addAnMcpServer(ada)
  await askAnotherAgent(day, ada)
  await playTogether(day, ada)
  await exportTheGame(day, ada)
  await ada.application.close()

  await publish(day)
  await loseThePower(day, await day.openApplication())
  const evening = await day.openApplication()
  await findEverything(day, evening)
  await evening.application.close() // a browser that runs removes files while they are searched

  expect(await day.filesWithKeys()).toEqual(['agent/auth.json'])
  expect(day.consoleErrors()).toEqual([])
  expect(await day.loggedErrors()).toEqual([])
})

async function connectModels({ model }: Day, ada: Ada) {
  await ada.press('Continue')
  await ada.press('Add a custom provider')
  await ada.write('Display name', 'My models')
  await ada.write('Base URL', model.baseUrl)
  await ada.write('API key', KEYS.models)
  await ada.press('Connect')
  await ada.press('scripted')
  await ada.press('Add 1 model')
  await ada.press('Start making')
}

async function addAVendor(ada: Ada) {
  await ada.press('Plugins')
  await ada.press('Add a plugin…')
  await ada.press('This computer')
  await ada.write('Folder', EXAMPLE_MEDIA_PLUGIN)
  await ada.press('Continue')
  await ada.sees('Add Studio 1.0.0?')
  await ada.press('Add')
  await ada.press('Connect Studio')
  await ada.write('API key', KEYS.studio)
  await ada.press('Save')
  await ada.sees('42 credits')
  await ada.press('Close')
  await ada.press('Close')
}

async function makeAGame({ model }: Day, ada: Ada) {
  model.reply(...MAKE_STAR_CATCHER)
  await ada.press('Home')
  await ada.press(/^Web game/)
  await ada.say('A game in which I catch stars')
  await ada.sees('Catch the star!')
}

async function changeTheGame({ model, studio }: Day, ada: Ada) {
  studio.files.picture = studio.files.blue
  await ada.press('Canvas')
  const star = ada.page.getByRole('group', { name: 'Star', exact: true })
  const picture = () => star.getByAltText('Generated image').getAttribute('src')
  const golden = await picture()
  await star.getByText('Star').click()
  await ada.write('Image prompt', 'A blue star')
  await ada.page.keyboard.press('Enter')
  await expect.poll(picture).not.toBe(golden)

  await ada.press('Game')
  await ada.press('More actions')
  await ada.press('Tune the game')
  await ada.page.getByRole('slider', { name: 'Worth of a star' }).press('End')
  await ada.game.getByTitle('Worth 10').click()
  await ada.game.getByText('10 stars').waitFor()
  await ada.press('Save')
  await ada.sees('Saved to tuning.json')
  await ada.press('Close')

  model.reply(...USE_THE_BLUE_STAR)
  await ada.say('Put the new star into the game')
  await ada.sees('The star is blue now.')
  await ada.press(/^1 file changed/)
  await ada.press(/^star.png/)
  await ada.press('Undo')
  await ada.sees('1 file was put back.')
  await ada.press('Reapply')
  await ada.sees('1 file was changed again.')

  await ada.press('Add a panel')
  await ada.press('Code')
  await ada.press('tuning.json')
  await ada.sees('"value": 10')
}

async function addAPanel({ model }: Day, ada: Ada) {
  await ada.press('Brivalto, Home')
  await ada.press('Plugins')
  await ada.press('Create with AI')
  model.reply(...MAKE_NOTES_PANEL)
  await ada.say('A panel in which I keep ideas')
  await ada.sees('Write your ideas on the right.')
  await ada.press('Install')
  await ada.press('Try in a project')
  await ada.press(/^Star Catcher/)
  await ada.sees('Show me what Star notes can do.')

  await ada.press('Star notes')
  const notes = ada.page.frameLocator('.plugin-frame[aria-label="Star notes"]').frameLocator('iframe')
  await notes.getByLabel('Idea').fill('A moon that moves')
  await notes.getByText('Keep it').click()
  await notes.getByText('Kept in ideas.txt').waitFor()
}

async function addASkill({ home }: Day, ada: Ada) {
  const skill = join(home, 'twinkle')
  await mkdir(skill)
  await writeFile(join(skill, 'SKILL.md'), skillText('twinkle'))
  await ada.press('Brivalto, Home')
  await ada.press('Skills')
  await ada.press('Add')
  await ada.press('Add from this computer…')
  await ada.write('Folder', skill)
  await ada.press('Continue')
  await ada.sees('Add this skill?')
  await ada.press('Add')
  await ada.sees('Folder “twinkle”')
}

async function addAnMcpServer(ada: Ada) {
  const Everything = { command: 'node', args: [EVERYTHING_SERVER], env: { MY_TOKEN: KEYS.mcp } }
  await ada.page.keyboard.press('Control+,')
  await ada.press('MCP Connections')
  await ada.press('Add a connection')
  await ada.press('Connect by')
  await ada.press('Pasted JSON')
  await ada.write('Configuration', JSON.stringify({ mcpServers: { Everything } }))
  await ada.press('Add')
  await ada.press('Test')
  await ada.sees(/Connected · \d+ tools/)
  await ada.press('Back to app')
}

async function askAnotherAgent({ agents, model }: Day, ada: Ada) {
  const codex = await installFakeCodex(agents)
  onTestFinished(() => codex.close())
  await ada.page.keyboard.press('Control+,')
  await ada.press('Agents')
  await ada.press('Look again')
  await ada.press('Use Codex')
  await ada.press('Back to app')
  await ada.press('Star Catcher')
  await ada.press('Conversations')
  await ada.press(/^A game in which I catch stars/)

  await ada.press('Model')
  await ada.press('sol')
  const turn = codex.nextTurn()
  await ada.say('Make it night')
  await makeItNight(await turn, codex.sent('thread/start').at(-1).cwd)
  await ada.sees('It’s night now.')

  model.reply({ text: 'Codex made it night.' })
  await ada.press('Model')
  await ada.press('scripted')
  await ada.say('What changed?')
  await ada.sees('Codex made it night.')
  expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain('It’s night now.')
}

async function makeItNight(turn: FakeTurn, workspace: string) {
  turn.begin()
  await appendFile(
    join(workspace, 'index.html'),
    '<style>body { color: white; background: midnightblue }</style>',
  )
  turn.say('It’s night now.')
  turn.end()
}

async function playTogether({ model }: Day, ada: Ada) {
  model.reply(...MAKE_A_ROOM_FOR_TWO)
  await ada.say('Let two of us play')
  await ada.sees('Send a friend the address.')
  await ada.press('Game')
  await ada.press('More actions')
  await ada.press('Open in browser')
  await expect.poll(ada.application.openedLinks).toHaveLength(1)
  const [address] = await ada.application.openedLinks()
  await using browser = await launchChromium()
  const bob = await browser.newPage()
  await bob.goto(address!)

  await ada.game.getByText('Play together').click()
  await ada.game.getByText('Players: 1').waitFor() // until then, Bob would get a room of his own
  await bob.getByText('Play together').click()
  for (const game of [ada.game, bob]) await game.getByText('Players: 2').waitFor()
  await bob.getByAltText('Star').click()
  await ada.game.getByText('The other player has 10 stars').waitFor()
}

async function exportTheGame({ home }: Day, ada: Ada) {
  await ada.press('Publish')
  await ada.press('Export web build')
  await ada.sees('Exported “Star Catcher (web build).zip” to your downloads')
  const path = join(home, 'Downloads', 'Star Catcher (web build).zip')
  await expect.poll(() => existsSync(path)).toBe(true) // the browser moves it there when it is whole
  const files = await unzip(await readFile(path))
  expect(Object.keys(files)).toContain('star.png')
  expect(keysIn(Buffer.concat(Object.values(files)))).toEqual([])
}

async function publish(day: Day) {
  await using ada = await day.openWithCommunity()
  await ada.press('Star Catcher')
  await ada.press('Publish')
  await ada.press('Publish to the community')
  await ada.sees('Publish game')
  await ada.press('Publish')
  await ada.sees('Your game is published')
  await ada.press('View in the community')
  const published = ada.page.frameLocator('iframe[aria-label="Star Catcher"]')
  await published.getByAltText('Star').click()
  await published.getByText('10 stars').waitFor()
}

async function loseThePower({ model }: Day, ada: Ada) {
  model.reply({ text: 'A moon rises', until: new Promise(() => {}) })
  await ada.press('Star Catcher')
  await ada.say('Add a moon')
  await ada.sees('A moon rises')
  await ada.application.killAtOnce()
}

async function findEverything({ model }: Day, ada: Ada) {
  await ada.press('Star Catcher')
  await ada.sees('The answer was interrupted.')
  await ada.game.getByText('Play together').waitFor()
  await ada.press('Canvas')
  await ada.page.getByRole('group', { name: 'Star', exact: true }).getByAltText('Generated image').waitFor()
  await ada.press('Star notes')
  const echo = { server: 'connection-everything', tool: 'echo', args: { message: 'hi' } }
  model.reply({ calls: [{ name: 'mcp', args: echo }] }, { text: 'Here is the moon.' })
  await ada.say('Go on')
  await ada.sees('Here is the moon.')
  const told = JSON.stringify(model.requests.at(-1)!.body.messages)
  for (const text of ['Add a moon', 'twinkle', 'Echo: hi']) expect(told).toContain(text)
}
