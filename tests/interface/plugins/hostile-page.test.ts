import { createServer } from 'node:http'
import { expect, onTestFinished, test } from 'vitest'
import { closeServer, listen } from '../../../daemon/core/http/loopback.ts'
import type { TestPlugin } from '../../plugins/plugin-folders.ts'
import { sharedInterface } from '../../support/browser.ts'
import { ICON, NOTES_PLUGIN } from './notes-plugin.ts'
import { connectedPage, openPluginWindow } from './plugin-window.ts'

const app = sharedInterface()

function hostilePlugin(site: string): TestPlugin {
  const panel = (title: string) => ({
    id: title.toLowerCase(),
    title,
    area: 'center',
    entry: `./ui/${title}.html`,
  })
  return {
    manifest: { icon: './icon.svg', contributes: { panels: ['Thief', 'Runaway', 'Twin'].map(panel) } },
    files: {
      'icon.svg': ICON,
      'ui/Thief.html': `<script>globalThis.inline = true</script><script src="${site}/remote.js"></script>
        <img src="${site}/pixel"><iframe src="${site}/frame"></iframe><script type="module" src="./thief.js"></script>`,
      'ui/thief.js': `import { connect } from '/_brivalto/plugin-ui.js'\nglobalThis.host = await connect()`,
      // These two leave before their first load, so that the page they go to would get the handshake.
      'ui/Runaway.html': '<script src="./runaway.js"></script>',
      'ui/runaway.js': `location.replace('${site}/handshake')`,
      'ui/Twin.html': '<script src="./twin.js"></script>',
      'ui/twin.js': "location.replace('/acme/kit/1.0.0/notes/index.html')",
    },
  }
}

test('a hostile page gets nothing but its own files and its own channel', async () => {
  const reached: string[] = []
  const server = createServer(({ url = '' }, response) => response.end(String(reached.push(url))))
  const site = await listen(server, 0)
  onTestFinished(() => closeServer(server))
  const plugins = { 'acme/kit': NOTES_PLUGIN, 'evil/kit': hostilePlugin(site) }
  const { page, service, errors } = await openPluginWindow(app, plugins, {
    files: { 'index.html': '<h1>Leap</h1>' },
  })
  const notes = await connectedPage(page, 'Notes')
  const thief = await connectedPage(page, 'Thief')

  const attempts = {
    inline: 'inline',
    eval: 'new Function("return 1")()',
    service: `fetch('${service.url}/health', { mode: 'no-cors' })`,
    site: `fetch('${site}/fetch', { mode: 'no-cors' })`,
    otherPlugin: "fetch('/acme/kit/1.0.0/notes/page.js')",
    otherModule: "import('/acme/kit/1.0.0/notes/page.js')",
    guard: 'parent.document',
    window: 'top.document',
    storage: 'localStorage',
    leaveWindow: `top.location = '${site}/top'`,
    leaveGuard: `parent.location = '${site}/guard'`,
    popup: `open('${site}/popup').closed`,
    otherRights: "host.request('files.list', { plugin: 'acme/kit', panel: 'notes' })",
  }
  const succeeded = []
  for (const [name, code] of Object.entries(attempts)) {
    // In a task of the page's own, since the debugger's evaluation may use `eval`.
    const attempt = `new Promise((resolve) => setTimeout(resolve)).then(async () => { await (${code}) }).then(() => true, () => false)`
    if (await thief.evaluate(attempt)) succeeded.push(name)
  }
  expect(succeeded).toEqual([])

  // A handshake of its own, posted to every frame that it can name.
  await thief.evaluate(`(function visit(frame) {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => (globalThis.overheard = true)
    const theme = { event: 'theme', tokens: {}, appearance: 'dark' }
    if (frame !== window) frame.postMessage({ type: 'brivalto-plugin-ui', protocol: 1, theme }, '*', [port2])
    for (let index = 0; index < frame.length; index++) visit(frame[index])
  })(top)`)
  expect(await notes.evaluate('host.project.info()')).toMatchObject({ type: 'web-game' })
  expect(await thief.evaluate('globalThis.overheard')).toBeUndefined()

  const flood =
    'Promise.all(Array.from({ length: 300 }, () => host.storage.get("key"))).then(({ length }) => length)'
  expect(await thief.evaluate(flood)).toBe(300)

  await thief.evaluate(`void setTimeout(() => (location.href = '${site}/later'))`)
  await expect.poll(() => thief.isDetached()).toBe(true)
  expect((await connectedPage(page, 'Thief')).url()).toContain('/evil/kit/1.0.0/ui/Thief.html')

  const blocked = () => errors.filter((error) => error.includes('frame-src http://127.0.0.1'))
  await expect.poll(() => blocked().length).toBeGreaterThanOrEqual(3)
  expect(page.frames().filter((frame) => frame.url().includes('/acme/kit/'))).toEqual([notes])
  expect(reached).toEqual([])
  await page.getByRole('button', { name: 'Start the game' }).click()
  await page.frameLocator('.preview-frame').getByRole('heading', { name: 'Leap' }).waitFor()

  const twice = await connectedPage(page, 'Thief')
  await twice.evaluate(`void setInterval(() => {
    for (let count = 0; count < 500; count++) parent.postMessage(count, '*')
  })`)
  await page.getByRole('tab', { name: 'Thief' }).click()
  await page.getByRole('dialog', { name: "Thief isn't responding" }).waitFor()
  expect(twice.isDetached()).toBe(true)
})
