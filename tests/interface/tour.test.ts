/*
 * Opens the application's pages one after another, has `tour` press the controls it finds there,
 * and expects no problem and no missing route. A table gives each page its address, what must be
 * started or prepared first, and a control that has to be among those pressed. Each row becomes a
 * test with a project window of its own. A last test turns this round: it serves a page with known
 * faults and expects `tour` to name them, so that an empty list of problems means something.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ExampleSummary } from '#shared/projects/examples.ts'
import { panelPlugin } from '../plugins/panel-plugin.ts'
import { skillText, writePlugin } from '../plugins/plugin-folders.ts'
import { startPublishCloud } from '../publish/publish-cloud.ts'
import { sampleGame } from '../publish/sample-games.ts'
import { sharedInterface } from '../support/browser.ts'
import { writeDocumentCanvas } from '../support/canvas-files.ts'
import { openProjectWindow } from '../support/project-window.ts'
import { startTestService } from '../support/test-service.ts'
import { tour } from './tour.ts'

const app = sharedInterface()

/**
 * Within this module the name stands for the opened project window, not for the browser's global
 * type.
 */
type Window = Awaited<ReturnType<typeof openProjectWindow>>

interface Place {
  name: string
  /** `:project` stands for the id of a web game project. */
  address: string | ((window: Window) => Promise<string>)
  /** Starts what the service needs, and gives the variables that name it. */
  environment?: () => Promise<NodeJS.ProcessEnv>
  /** Brings about what the page should show. The project's window is open. */
  prepare?: (window: Window) => Promise<unknown>
  /** Part of the name of a control that the tour must get to, so that it can't pass by finding nothing. */
  reaches: string
  /** Where other lines cover the rest of the window: the controls to pass over instead of `SKIPPED`. */
  skip?: RegExp
}

/** Every page has a line here. Panels, menus and dialogs need none: the tour finds them. */
const PLACES: Place[] = [
  { name: 'Home', address: '#/', reaches: 'Start blank' },
  { name: 'the projects', address: '#/projects', reaches: 'Duplicate' },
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
  { name: 'a project’s window', address: '#/projects/:project', prepare: playOneTurn, reaches: 'Show Game' },
  {
    name: 'a canvas',
    address: '#/projects/:project/design',
    reaches: 'New board',
    skip: /^dialog Commands|^(?!dialog|popover|button "(Board|Add node|Select|Pan|Zoom|Rename|Expand|Reset size))|"[^"]*(remove|delete)/i,
  },
  {
    name: 'the design panel',
    address: '#/projects/:project',
    prepare: writeDesignDocument,
    reaches: 'Document options',
    skip: /^(?!radio|.*"(Add a panel|Design|Switch doc|Document opt|New doc|Plan|Goal|Reference|Make main|Download Mark))/,
  },
  { name: 'the settings', address: '#/settings/general', reaches: 'Last project' },
  {
    name: 'the first set-up',
    address: '#/',
    prepare: ({ ask }) => ask('/settings/onboarding', { status: 'pending', step: 'welcome' }, 'PUT'),
    reaches: 'Continue',
  },
]

/** What removes something, opens a dialog of the system, signs in, or changes the language that these names are in. */
const SKIPPED = /"[^"]*(remove|delete|archive|discard|a folder|sign in|sign out|中文)[^"]*"$/i

/**
 * One set is handed to each tour in this module, so what one records there is still known to the
 * next. A place that is run alone starts with it empty.
 */
const seenInDialogs = new Set<string>()

/**
 * Runs before the project window is opened, because the service gets the cloud's address from its
 * environment. One of the sample games must have the id `game-1`, which two of the addresses use.
 */
async function startCloud() {
  const { url, games } = await startPublishCloud()
  for (const game of [sampleGame(1), sampleGame(2)]) games.set(game.id, game)
  return { CLOUD_API_URL: url }
}

/** A workspace whose draft has a part of many kinds. */
async function prepareDraft(window: Window) {
  // Uses up the scripted answer `It jumps.`, so that the replies lined up further down belong to
  // the message about the kit.
  await playOneTurn(window)
  const { page, service, model, prompt } = window
  // The session comes with a project of its own. The draft has to be written into that project's
  // workspace, not into the one whose window is open.
  const { id, projectId } = await service.call('POST /plugins/setup-sessions', { body: undefined })
  const { workspacePath } = await service.call('GET /projects/:projectId', { params: { projectId } })
  const configuration = { mood: { type: 'text', title: 'Mood' } }
  const contributes = { skills: './skills' }
  const kit = panelPlugin({ id: 'personal/kit', configuration, contributes })
  const files = { ...kit.files, 'skills/caves/SKILL.md': skillText('caves') }
  await writePlugin(join(workspacePath, 'kit'), { ...kit, files })

  // The page goes there already, as the draft is prepared by talking to the agent. The caller sets
  // the same hash again, which changes nothing.
  const address = `#/plugins/builder/${id}`
  await page.evaluate((hash) => (location.hash = hash), address)
  await page.getByText('What should your plugin do?').waitFor()
  const prepare = { name: 'plugin_manage', args: { action: 'prepare', input: { path: 'kit' } } }
  // Two replies for one message: the first calls the tool on the `kit` folder, the second ends the
  // turn with the text that is waited for.
  model.reply({ calls: [prepare] }, { text: 'Have a look.' })
  await prompt.fill('Make a kit')
  await prompt.press('Enter')
  await page.getByText('Have a look.').waitFor()
  return address
}

async function playOneTurn({ page, prompt }: Window) {
  await prompt.fill('Make it jump')
  await prompt.press('Enter')
  await page.getByText('It jumps.').waitFor()
}

async function writeDesignDocument({ workspacePath }: Window) {
  await writeDocumentCanvas(workspacePath, '# Leap\n\n## Goal\n\nReach the top.\n')
}

test.for(PLACES)(
  'every control of $name can be pressed',
  { timeout: 480_000 },
  async ({ address, environment, prepare, reaches, skip = SKIPPED }) => {
    const projectWindow = await openProjectWindow(app, {
      files: { 'index.html': '<h1>Leap</h1>' },
      steps: [{ text: 'It jumps.' }],
      environment: await environment?.(),
    })
    const { page, project, ask } = projectWindow
    const examples = await ask<ExampleSummary[]>('/examples')
    const names = [project, ...examples].map(({ name }) => name).join('|')
    await prepare?.(projectWindow)
    // Comes after `prepare`, since an address that is a function does work in the window too. In a
    // fixed address `:project` gives way to the id, and one without it, such as `#/plugins`, stays
    // as it is.
    const hash = typeof address === 'string' ? address : await address(projectWindow)
    await page.evaluate((next) => (location.hash = next), hash.replace(':project', project.id))

    // `varying` matches the parts of a name that differ from run to run. In `Open Leap now` it
    // matches from `Leap` to the end, in `Board 12 of many` only the `12`.
    const { pressed, problems, missingRoutes } = await tour(page, {
      shortcuts: ['Control+k'],
      skip,
      seenInDialogs,
      varying: new RegExp(`(${names}|Leap|Untitled|Make it jump|·).*|\\d+`),
    })
    expect(problems).toEqual([])
    expect(missingRoutes).toEqual([])
    expect(pressed).toContainEqual(expect.stringContaining(reaches))
  },
)

test('the tour notices each kind of fault', async () => {
  // The body of the service's own answer to an unknown path. The faulty page gets it for
  // `/api/nowhere`, so that the tour meets a missing route as the service reports it.
  const noRoute = await (await (await startTestService()).request('/nowhere')).text()
  const { page } = await app.openPage('kit.html')
  // Each button causes one fault when it is pressed. Four of them end up among the problems, while
  // `Ask` counts as a missing route, listed without its `/api`.
  const body = `
    <button onclick="throw new Error('Broken')">Throw</button>
    <button onclick="fetch('/failing')">Fail</button>
    <button onclick="fetch('/api/nowhere')">Ask</button>
    <button onclick="this.title = 'common.nothing'">Name</button>
    <button onclick="this.className = 'pane-error-boundary'">Crash</button>`
  await page.route('**/faults', (route) => route.fulfill({ body, contentType: 'text/html' }))
  await page.route('**/failing', (route) => route.fulfill({ status: 500, body: 'Oops' }))
  await page.route('**/nowhere', (route) => route.fulfill({ status: 404, body: noRoute }))
  await page.goto(new URL('faults', page.url()).href)
  // `toMatchObject` compares arrays by length and order, so a fault too many fails here just as
  // one too few does.
  expect(await tour(page, { skip: SKIPPED, varying: /\d+/, seenInDialogs })).toMatchObject({
    missingRoutes: ['GET /nowhere'],
    problems: [
      'thrown: Broken (after button "Throw")',
      '500: GET /failing Oops (after button "Fail")',
      'text key: common.nothing (after button "Name")',
      'error screen (after button "Crash")',
    ],
  })
})
