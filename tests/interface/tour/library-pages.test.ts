/*
 * Registers the tour of the pages around a project: plugins, Skills, the Plugin Builder, the
 * community and the settings. The shared `pressEveryControl` turns each entry into a test, opens a
 * project window for it and runs its preparation before the tour. The helpers here supply what two
 * kinds of page lack by themselves, a cloud with games and a plugin draft.
 */
import { join } from 'node:path'
import { panelPlugin } from '../../plugins/panel-plugin.ts'
import { skillText, writePlugin } from '../../plugins/plugin-folders.ts'
import { startPublishCloud } from '../../publish/publish-cloud.ts'
import { sampleGame } from '../../publish/sample-games.ts'
import { playOneTurn, pressEveryControl, type Window } from './press-every-control.ts'

pressEveryControl([
  {
    name: 'the plugins',
    address: '#/plugins',
    reaches: 'This computer',
    skip: /^(?!tab |popover|dialog (Add a plugin|Market)|\w+ "(Add"|Add a plugin|Market|Discover))/,
  },
  {
    name: 'the Skills',
    address: '#/skills',
    reaches: 'Make with AI',
    // The code in a guide can look like a text key.
    skip: /^dialog Commands|\.md"$|"[^"]*(remove|delete|discard|a folder|sign in)/i,
  },
  {
    name: 'the Plugin Builder',
    address: prepareDraft,
    reaches: 'Try Kit',
    skip: /^dialog (Commands|Web game)|^(?!dialog|popover (Kit|Try)|button "(Change the icon|Refresh|Install|Allow|Run|Save|Try|Kit))|"[^"]*(delete|sign in|uninstall)/i,
  },
  { name: 'the community', address: '#/community/games', environment: startCloud, reaches: 'Like Game' },
  {
    name: 'a community game',
    address: '#/community/games/game-1',
    environment: startCloud,
    reaches: 'Copy link',
  },
  {
    name: 'a creator’s page',
    address: '#/community/creators/bo',
    environment: startCloud,
    reaches: 'Refresh',
  },
  { name: 'the settings', address: '#/settings/general', reaches: 'Last project' },
])

/**
 * Called anew for each community page, so no test sees what another did to the games. The returned
 * variable must be known before the service starts.
 */
async function startCloud() {
  const { url, games } = await startPublishCloud()
  for (const game of [sampleGame(1), sampleGame(2)]) games.set(game.id, game)
  return { CLOUD_API_URL: url }
}

/** A workspace whose draft has a part of many kinds. */
async function prepareDraft(window: Window) {
  // Takes the window's only scripted answer first; otherwise the message about the kit would get
  // `It jumps.` as its reply.
  await playOneTurn(window)
  const { page, service, model, prompt } = window
  const { id, projectId } = await service.call('POST /plugins/setup-sessions', { body: undefined })
  const { workspacePath } = await service.call('GET /projects/:projectId', { params: { projectId } })
  const configuration = { mood: { type: 'text', title: 'Mood' } }
  const contributes = { skills: './skills' }
  const kit = panelPlugin({ id: 'personal/kit', configuration, contributes })
  // Spread over the kit's own files, since the `./skills` folder named in `contributes` needs a
  // Skill in it.
  const files = { ...kit.files, 'skills/caves/SKILL.md': skillText('caves') }
  await writePlugin(join(workspacePath, 'kit'), { ...kit, files })

  const address = `#/plugins/builder/${id}`
  await page.evaluate((hash) => (location.hash = hash), address)
  await page.getByText('What should your plugin do?').waitFor()
  const prepare = { name: 'plugin_manage', args: { action: 'prepare', input: { path: 'kit' } } }
  // The tool call must come first: it prepares the draft, and the text after it shows that the
  // turn is over.
  model.reply({ calls: [prepare] }, { text: 'Have a look.' })
  await prompt.fill('Make a kit')
  await prompt.press('Enter')
  await page.locator('.turn').getByText('Have a look.').waitFor()
  return address
}
