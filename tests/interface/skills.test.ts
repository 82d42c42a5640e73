/*
 * Drives the Skills pages in a browser against a test service, and checks the outcome in the
 * requests that a scripted model receives, in the service's answers and on the disk. The longest
 * test is one continuous story, in which later stages build on the Skills that earlier ones left
 * installed. Another adds and removes hundreds of Skills in one go, and the last lets the agent
 * write one. Skill folders on disk come from one helper, and what the model knows is read back
 * from its latest request with tools.
 */
import { execFileSync } from 'node:child_process'
import { access, mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { addSkills } from '../../scripts/skill-market.ts'
import { joinConversation, type TestConversation } from '../outside-agents/conversation.ts'
import { startPluginHosts } from '../plugins/market/plugin-hosts.ts'
import { skillText } from '../plugins/plugin-folders.ts'
import { accessibilityProblems, sharedInterface } from '../support/browser.ts'
import { connectModel } from '../support/connected-model.ts'
import { solidImage } from '../support/media/sample-media.ts'
import { openProjectWindow } from '../support/project-window.ts'
import type { ScriptedModelServer } from '../support/scripted-model-server.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService } from '../support/test-service.ts'

const app = sharedInterface()

/**
 * Offers are made under this address, and the service is told to read `index.json` below it. The
 * two must agree, or the service looks for an index that no offer went into.
 */
const MARKET = 'https://market.test/skills'
/**
 * Put into a README, an SVG and an HTML page. If one of them ran it, the parent window would open
 * an alert, which `readPixel` would record as a dialog.
 */
const SCRIPT = '<script>parent.alert(1)</script>'

/**
 * Writes a Skill's folder below `parent` and returns its path. The given files are spread after
 * the default, so a `SKILL.md` among them replaces the text from `skillText`, while other paths
 * are added beside it.
 */
async function writeSkill(parent: string, name: string, files: Record<string, string | Uint8Array> = {}) {
  const folder = join(parent, name)
  for (const [path, content] of Object.entries({ 'SKILL.md': skillText(name), ...files })) {
    await mkdir(dirname(join(folder, path)), { recursive: true })
    await writeFile(join(folder, path), content)
  }
  return folder
}

const OURS = ['hud', 'level', 'light', 'map', 'pixel', 'sound']

/** Sends a message, and returns what the model is told of these Skills by name. Others come with the application. */
async function toldOfSkills(chat: TestConversation, model: ScriptedModelServer) {
  model.reply({ text: 'Hi.' })
  await chat.turn('Hello')
  // Only requests that offer tools count; a later one without them is passed over. The first
  // message is the one that lists the Skills. If no request had tools, this throws instead of
  // returning an empty object.
  const [{ content }] = model.requests.findLast(({ body }) => body.tools)!.body.messages
  // The dot doesn't match a line break, so a name or description that runs over several lines
  // isn't found.
  const skills = String(content).matchAll(/<name>(.*?)<\/name>\s*<description>(.*?)<\/description>/g)
  const described = Array.from(skills, ([, name = '', description]) => [name, description] as const)
  // The order is fixed here because callers compare `Object.keys` with a list: `light`, `level`,
  // `hud` come back as `hud`, `level`, `light`.
  return Object.fromEntries(
    described.filter(([name]) => OURS.includes(name)).toSorted(([a], [b]) => a.localeCompare(b)),
  )
}

// The stages depend on their order. Level and Light come from the market, HUD from GitHub, Pixel
// from a folder and Sound from a ZIP; then Sound is removed, HUD is switched off for the project,
// and Light changes across a restart.
test(
  'Skills from a market, GitHub, a ZIP and a folder reach the agent, and so does every change to them',
  { timeout: 240_000 },
  async () => {
    const [folder, dataDirectory] = [await temporaryFolder(), await temporaryFolder()]
    const hosts = await startPluginHosts(folder)
    onTestFinished(() => hosts[Symbol.asyncDispose]())
    await hosts.trust(dataDirectory)
    // Offering the same name twice writes over its `SKILL.md` and adds it to the market again.
    // That is how Light gets its update later.
    const offer = (name: string, text: string) =>
      writeSkill(join(folder, 'offered'), name, { 'SKILL.md': text }).then((source) =>
        addSkills({ keyFile: join(folder, 'market.pem'), out: hosts.out('skills'), url: MARKET }, [source]),
      )
    await offer('light', skillText('light'))
    // Level refers to Light's file. Only Level is added by hand below, and the model must be told
    // of both.
    await offer('level', skillText('level', 'See ../light/SKILL.md'))

    // Both starts use the same data directory, so the second service finds the project, the
    // conversation and the Skills of the first.
    const start = async () => {
      const options = await hosts.serviceOptions(dataDirectory)
      const environment = { ...options.environment, BRIVALTO_SKILL_INDEX_URL: `${MARKET}/index.json` }
      return startTestService({ ...options, environment })
    }
    const service = await start()
    const model = await connectModel(service, { aside: 'Fox' })
    const project = await service.call('POST /projects', { body: { name: 'Leap', type: 'general' } })
    const { id } = await service.ask<{ id: string }>(`/projects/${project.id}/conversations`, {})
    const chat = await joinConversation(service, project, id)
    const { page, errors } = await app.openPage('#/', { service })
    // A dialog's button can bear the same name as one on the page behind it, so the last in the
    // document is taken. `exact` has no effect on a pattern such as `/^Level/`.
    const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).last().click()
    const choose = (name: string) => page.getByRole('menuitem', { name, exact: true }).click()
    const opened = (name: string) => page.getByRole('article', { name, exact: true }).waitFor()

    await page.getByRole('navigation').getByRole('button', { name: 'Skills' }).click()
    await press(/^Level/)
    expect(await accessibilityProblems(page, '[role=dialog]')).toEqual([])
    await press('Add to…')
    await choose('Every project')
    await opened('Level')
    expect(await toldOfSkills(chat, model)).toEqual({ level: 'About level.', light: 'About light.' })

    await hosts.push({
      files: { 'skills/hud/SKILL.md': skillText('hud'), 'skills/map/SKILL.md': skillText('map') },
    })
    await press('Add')
    await choose('Add from GitHub…')
    await page.locator('input[type=url]:focus').waitFor()
    await page.keyboard.type('https://github.com/acme/kit')
    await page.keyboard.press('Enter')
    await page.getByText('2 skills found').waitFor()
    // Both Skills start out chosen, and Space takes Map out again. That is why `map` stands in
    // `OURS` but in none of the expected lists.
    await page.getByRole('checkbox', { name: /Map/ }).press('Space')
    expect(await accessibilityProblems(page, '[role=dialog]')).toEqual([])
    await page.getByRole('dialog').getByRole('button', { name: 'Add', exact: true }).press('Enter')
    await opened('HUD')

    const picture = await solidImage(64, 36, 'teal').png().toBuffer()
    // The first picture lies in the Skill's folder, the second two levels above the README,
    // outside of it. `readPixel` expects the one to be drawn and the other to be marked as
    // missing.
    const pixel = await writeSkill(folder, 'pixel', {
      'README.md': `# Pixels\n\n${SCRIPT}\n\n![Hero](preview/hero.png) ![Outside](../../secret.png)`,
      'preview/hero.png': picture,
      'preview/logo.svg': `<svg xmlns="http://www.w3.org/2000/svg" width="64" height="36" onload="parent.alert(1)">${SCRIPT}</svg>`,
      'page.html': SCRIPT,
    })
    await press('Add')
    await choose('Add from this computer…')
    await page.getByRole('textbox', { name: 'Folder' }).fill(pixel)
    await page.getByRole('combobox', { name: 'Use in' }).click()
    await page.getByRole('option', { name: 'Leap' }).click()
    await press('Continue')
    await page.getByText('For the project “Leap”').waitFor()
    await page.getByRole('dialog').getByRole('button', { name: 'Add', exact: true }).click()
    await opened('Pixel')

    const sound = await writeSkill(folder, 'sound')
    execFileSync('python3', ['-m', 'zipfile', '-c', 'sound.zip', 'sound'], { cwd: dirname(sound) })
    await press('Add')
    await choose('Add from this computer…')
    await page.locator('input[type=file]').setInputFiles(join(folder, 'sound.zip'))
    await press('Continue')
    await page.getByText('For every project', { exact: true }).waitFor()
    await page.getByRole('dialog').getByRole('button', { name: 'Add', exact: true }).click()
    await opened('Sound')
    await page.getByText('ZIP file “sound”').waitFor()
    expect(Object.keys(await toldOfSkills(chat, model))).toEqual(['hud', 'level', 'light', 'pixel', 'sound'])

    await readPixel(page)

    await page.getByRole('button', { name: 'More actions for Pixel' }).click()
    await choose('Move to every project')
    await page.waitForURL('**/#/skills/global/pixel')
    await page
      .getByRole('navigation', { name: 'Installed' })
      .getByRole('button', { name: /^Sound/ })
      .click()
    await page.getByRole('button', { name: 'More actions for Sound' }).click()
    await choose('Remove')
    expect(await accessibilityProblems(page, '[role=dialog]')).toEqual([])
    await press('Remove')
    await page.getByRole('button', { name: /^Sound/ }).waitFor({ state: 'detached' })
    // Moving must not leave the project's copy behind, and `ENOENT` shows that the path is gone.
    await expect(access(join(project.workspacePath, '.agents/skills/pixel'))).rejects.toThrow('ENOENT')

    await page.getByRole('navigation').getByRole('button', { name: 'Leap', exact: true }).click()
    await page.locator('.project-name').click()
    await choose('Skills')
    // Switching HUD off leaves it installed but keeps it from this project's agent. The names told
    // shrink from five to three, as Sound was removed before.
    await page.getByRole('switch', { name: 'HUD' }).press('Space')
    await page.getByRole('switch', { name: 'HUD', checked: false }).waitFor()
    expect(await accessibilityProblems(page, '.ui-sheet')).toEqual([])
    expect(Object.keys(await toldOfSkills(chat, model))).toEqual(['level', 'light', 'pixel'])
    // The new project has no cover, and the browser reports the picture's script, which it didn't run.
    expect(errors.filter((error) => !/404|has been blocked/.test(error))).toEqual([])

    // The replacement needs `About light.` in the text word for word; otherwise the offer would
    // equal the old one and there would be no update to find.
    await offer('light', skillText('light').replace('About light.', 'Brighter.'))
    await service.stop()
    const restarted = await start()
    // It reads the market's new index in the background.
    await expect.poll(() => restarted.call('GET /skills/market/updates')).toMatchObject([{ name: 'light' }])
    const later = await app.openPage('#/skills/global/light', { service: restarted })
    await later.page.locator('article').getByRole('button', { name: 'Update Light' }).click()
    await later.page.getByRole('article').getByText('Brighter.').waitFor()
    expect(await toldOfSkills(await joinConversation(restarted, project, id), model)).toMatchObject({
      light: 'Brighter.',
    })
  },
)

/** Everything that the Skill "pixel" brings is shown, and none of it runs. */
async function readPixel(page: Page) {
  // Listens before Pixel is opened, so that an alert on the first drawing isn't missed. Each
  // dialog is dismissed, because an open one holds up the page.
  const dialogs: string[] = []
  page.on('dialog', (dialog) => {
    dialogs.push(dialog.message())
    return dialog.dismiss()
  })
  await page
    .getByRole('navigation', { name: 'Installed' })
    .getByRole('button', { name: /^Pixel/ })
    .click()
  const article = page.getByRole('article', { name: 'Pixel' })
  await article.getByRole('img', { name: 'Hero' }).waitFor()
  await article.locator('.skill-media-missing', { hasText: 'Outside' }).waitFor()
  await article.getByRole('option', { name: 'preview/logo.svg' }).press('Enter')
  // The SVG is shown through an `img`, in which browsers run neither its `onload` nor its `script`
  // element.
  await article.locator('.skill-gallery-stage img[src^="data:image/svg+xml"]').waitFor()
  expect(await accessibilityProblems(page, 'main')).toEqual([])
  await article.getByRole('tab', { name: /^Files/ }).click()
  await article.getByRole('button', { name: 'page.html' }).click()
  await article.locator('pre', { hasText: SCRIPT }).waitFor()
  expect(await accessibilityProblems(page, 'main')).toEqual([])
  expect(dialogs).toEqual([])
}

// The counts show whether each step worked. Of 350 Skills found, all are chosen and one is taken
// out, so 349 are installed. Those 349 start out chosen for removal, one is spared, and 348 go,
// which leaves 1.
test(
  'of a large ZIP the person chooses what they need, and removes it again at once',
  { timeout: 240_000 },
  async () => {
    const folder = await temporaryFolder()
    // Longer together than the 16 KB that Node takes of a request's address by itself.
    const names = Array.from({ length: 350 }, (_, at) => `what-an-agent-should-know-about-level-${at}`)
    await Promise.all(names.map((name) => writeSkill(join(folder, 'kit'), name)))
    execFileSync('python3', ['-m', 'zipfile', '-c', 'kit.zip', 'kit'], { cwd: folder })
    const service = await startTestService()
    const { page } = await app.openPage('#/skills', { service })
    const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
    const installed = async () => (await service.call('GET /skills')).global.length
    const choose = async () => {
      await press('Continue')
      await page.getByText('0 of 350 chosen').waitFor()
      await press('All')
      await page.getByRole('checkbox').first().press('Space')
    }
    await press('Add')
    await page.getByRole('menuitem', { name: 'Add from this computer…' }).click()
    await page.locator('input[type=file]').setInputFiles(join(folder, 'kit.zip'))
    await choose()
    const source = { type: 'directory', path: join(folder, 'kit', names[5]!) } as const
    // Installs one of the chosen Skills while the dialog is open, so that adding runs into one
    // that exists. It is the sixth name and not the first, whose box was cleared; otherwise
    // nothing would clash.
    await service.call('POST /skills', { body: { source, scope: 'global' } })
    await press('Add 349 skills')
    await expect.poll(() => isInView(page.getByRole('alert'))).toBe(true)
    expect(await accessibilityProblems(page, '[role=dialog]')).toEqual([])
    await press('Back')
    await choose()
    await press('Replace')
    await expect.poll(installed).toBe(349)

    await page
      .getByRole('article')
      .getByRole('button', { name: /^More actions/ })
      .click()
    await page.getByRole('menuitem', { name: 'Remove several…' }).click()
    await page.getByText('349 of 349 chosen').waitFor()
    expect(await accessibilityProblems(page, '[role=dialog]')).toEqual([])
    await page.getByRole('checkbox').first().press('Space')
    await press('Remove 348 skills')
    await expect.poll(installed).toBe(1)
  },
)

/** Whether it lies in its dialog's visible part. */
async function isInView(element: Locator) {
  return element.evaluate((node) => {
    const { top, bottom } = node.getBoundingClientRect()
    const body = node.closest('.ui-dialog-body')!.getBoundingClientRect()
    return top >= body.top && bottom <= body.bottom
  })
}

// One message uses up both scripted steps: the agent writes the file with its tool, then answers.
// Nobody adds the Skill through a dialog, so the notice must come from the written file.
test('the agent makes a Skill of a conversation, and the person is shown it', async () => {
  const { page, prompt, project } = await openProjectWindow(app, {
    steps: [
      {
        calls: [
          { name: 'write', args: { path: '.agents/skills/jump/SKILL.md', content: skillText('jump') } },
        ],
      },
      { text: 'Call it with $jump.' },
    ],
  })
  await page.evaluate(() => (location.hash = '#/skills'))
  await page.getByRole('button', { name: 'Add', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Make with AI' }).click()
  await page.getByRole('dialog', { name: 'Make with AI' }).getByRole('button', { name: project.name }).click()
  await page.getByText('Skill from this conversation').waitFor()
  await prompt.fill('How the hero jumps')
  await prompt.press('Enter')
  await page.getByText('New skill: Jump').waitFor()
  await page.getByRole('button', { name: 'View', exact: true }).click()
  await page.getByRole('article', { name: 'Jump' }).getByText('Do it well.').waitFor()
})
