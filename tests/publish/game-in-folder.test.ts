/*
 * Builds small games into folders, opens them in Chromium and checks that addresses written for
 * the root of a site still lead to files inside the folder. `playInFolders` gives each test its
 * own builder, file server and page; a test then exports a project with `exported` and shows the
 * result with `open`. The games report back from inside the page, as the text "found" or through
 * the document title. Exported folders are also exported a second time, since an export can itself
 * become a project.
 */
import { mkdir, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { DependencyInstalls } from '../../daemon/preview/project-dependencies/index.ts'
import { ArtifactBuilder } from '../../daemon/publish/artifact/artifact-builder.ts'
import { LoopbackFileServer } from '../../daemon/publish/loopback-file-server.ts'
import { launchChromium } from '../support/launch-chromium.ts'
import { folderWith, temporaryFolder } from '../support/temporary-folder.ts'
import { testEnvironment } from '../support/test-service.ts'

/**
 * The files are awkward on purpose. The policy allows no `eval`, and its `blob:` is what lets the
 * worker made from `LISTEN` start. Once `Element.prototype` is frozen its members can't be
 * replaced, so a patch to them has to come before `game.js`. The space in `fox 1.svg` tests
 * encoding. `lib/found.js` starts with a `#!` line, which is a syntax error anywhere but at the
 * very start of a script. `listener.js` declares its own `self`, so code placed above it in the
 * same script can't read `self` without throwing.
 */
const GAME = {
  'index.html': `<!doctype html><html><head>
    <meta http-equiv="Content-Security-Policy" content="default-src 'self' 'unsafe-inline' blob:">
    <script defer src="/js/game.js"></script></head><body></body></html>`,
  'js/game.js': `
    const FOX = 'url("/art/fox 1.svg")'
    Object.freeze(Element.prototype)
    const TRUSTED = trustedTypes.createPolicy('p', { createHTML: String, createScriptURL: String })
    const TEMPLATE = document.createElement('template') // as Svelte makes one
    TEMPLATE.innerHTML = TRUSTED.createHTML('<img src="/art/fox 1.svg">')
    const asset = (path) => '.' + path
    const found = async (scene) => (await import(scene)).default
    const level = async (request) => (await (await request).json()).name
    const loaded = (element) => new Promise((resolve, reject) => {
      element.onload = element.oncanplay = () => resolve('found')
      element.onerror = () => reject(new Error(element.src))
    })
    const heard = (worker) => new Promise((resolve) => {
      worker.onmessage = ({ data }) => resolve(data)
      worker.postMessage('/levels/1.json')
    })
    const LISTEN = "importScripts('" + new URL('lib/found.js', location) + "');" +
      "onmessage = async ({ data }) => say((await (await fetch(data)).json()).name)"`,
  'worker.js': `importScripts('/lib/found.js')
    onmessage = async () => say((await (await fetch('/levels/1.json')).json()).name === found && found)`,
  'listener.js': `const self = globalThis
    self.onmessage = async ({ data }) => self.postMessage((await (await fetch(data)).json()).name)`,
  'speaker.js': `fetch('/levels/1.json').then((file) => file.json()).then(({ name }) => postMessage(name))`,
  'voice.js': `class Voice extends AudioWorkletProcessor {
      constructor() { super(); this.port.postMessage('/levels/1.json') }
    }
    registerProcessor('voice', Voice)`,
  'lib/found.js': '#!/usr/bin/env node\nvar found = "found", say = (text) => postMessage(text)',
  'lib/scene.js': 'export { default } from "./next.js"',
  'lib/next.js': 'export default "found"',
  'levels/1.json': { name: 'found' },
  'art/fox 1.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>',
  'level2.html': '<title>found</title>',
  'tuning.json': { name: 'found' },
}

/** Each loads a file, and results in "found". */
const WAYS = [
  `level(fetch('/levels/1.json'))`,
  `level(fetch('../levels/1.json'))`,
  `level(fetch(asset('/levels/1.json')))`,
  `level(fetch('/levels/1.json'.slice(1)))`,
  `level(fetch(location.pathname.replace(/[^/]*$/, '') + 'levels/1.json'))`,
  `level(fetch(location.origin + '/levels/' + 1 + '.json'))`,
  `level(fetch(new URL('/levels/1.json', location.href)))`,
  `level(fetch(new Request('/levels/1.json')))`,
  `new Promise((resolve) => {
    const request = new XMLHttpRequest()
    request.open('GET', '/levels/1.json')
    request.onload = () => resolve(JSON.parse(request.response).name)
    request.send()
  })`,
  `loaded(Object.assign(new Image(), { src: '/art/fox 1.svg' }))`,
  `loaded(Object.assign(new Image(), { srcset: '/art/fox%201.svg 2x' }))`,
  `(() => {
    const source = Object.assign(document.createAttribute('src'), { value: '/art/fox 1.svg' })
    const image = new Image()
    image.setAttributeNode(source)
    return loaded(image)
  })()`,
  `(() => {
    const drawing = document.body.appendChild(document.createElementNS('http://www.w3.org/2000/svg', 'svg'))
    const image = drawing.appendChild(document.createElementNS(drawing.namespaceURI, 'image'))
    image.href.baseVal = '/art/fox 1.svg'
    return loaded(image)
  })()`,
  `document.body.innerHTML = '<img src="/art/fox 1.svg">', loaded(document.images[0])`,
  `document.body.replaceChildren(TEMPLATE.content.cloneNode(true)), loaded(document.images[0])`,
  `loaded(document.head.appendChild(Object.assign(document.createElement('script'), {
    src: TRUSTED.createScriptURL('/lib/found.js'),
  })))`,
  `loaded(document.head.appendChild(Object.assign(document.createElement('script'), { src: '/lib/found.js' })))`,
  `document.querySelector('img[src="/art/fox 1.svg"]').getAttribute('src') === '/art/fox 1.svg' && 'found'`,
  `document.querySelector('script[src^="/js"]').getAttribute('src') === '/js/game.js' && 'found'`,
  `document.body.style.backgroundImage = FOX,
    Promise.resolve().then(() => /\\/.+\\/art/.test(document.body.style.backgroundImage) && 'found')`,
  `document.head.appendChild(document.createElement('style')).append('body { background: url(/art/a.svg) }'),
    Promise.resolve().then(() => /\\/.+\\/art/.test(document.querySelector('style').textContent) && 'found')`,
  `heard(new Worker('/worker.js'))`,
  `heard(new Worker('/listener.js'))`,
  `heard(new Worker('/speaker.js'))`,
  `found('/lib/scene.js')`,
  `new OfflineAudioContext(1, 1, 8000).audioWorklet.addModule('/voice.js').then(() => 'found')`,
  `heard(new Worker(URL.createObjectURL(new Blob([LISTEN]))))`,
  `new Request('/api/levels').url === location.origin + '/api/levels' && new Audio().src === '' && 'found'`,
]

/**
 * Call it inside a running test, because `onTestFinished` ties the server and the browser to that
 * test. Each is registered as soon as it exists, so it is closed even if a later step fails.
 */
async function playInFolders() {
  const builder = new ArtifactBuilder({
    installs: new DependencyInstalls(),
    environment: testEnvironment(),
    dataDirectory: await temporaryFolder(),
  })
  const server = new LoopbackFileServer()
  onTestFinished(() => server.close())
  const browser = await launchChromium()
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  return {
    page,
    exported: async (workspacePath: string) => {
      // The apostrophe, spaces and brackets of this name have a meaning in quoted strings,
      // addresses or CSS `url()`, so a folder address inserted without escaping would break the
      // page. The fresh parent folder lets one test export several times under the same name.
      const folder = join(await temporaryFolder(), "Ana's game (1)")
      await mkdir(folder)
      await builder.buildFolder({ id: 'p', type: 'web-game', workspacePath }, folder)
      return folder
    },
    open: async (folder: string) => page.goto((await server.mount(folder)).url),
  }
}

test('a game finds its files in a folder, however it makes their addresses', async () => {
  const { page, exported, open } = await playInFolders()
  const folder = await exported(await folderWith(GAME))
  await open(folder)

  const results = []
  // The ways run one after another in the same page, and some need what an earlier one left: the
  // `img[src=...]` query finds the image that the cloned template put into the body. A failure
  // becomes text, so the remaining ways still run and the comparison shows which one failed. The
  // two style checks wait for a microtask, then want something before `/art`: `/x/art/a.svg`
  // matches, `/art/a.svg` does not.
  for (const way of WAYS) results.push([way, await page.evaluate(way).catch(String)])
  expect(results).toEqual(WAYS.map((way) => [way, 'found']))
  // This leaves the page for another document, so it comes after the ways, which need the helpers
  // of `game.js`.
  await page.evaluate(`location = '/level2.html'`)
  await page.waitForFunction(`document.title === 'found'`)

  await open(await exported(folder)) // it was brought back into a project
  expect(await page.evaluate(`found('/lib/scene.js')`)).toBe('found')
  // The selector is the address as the game wrote it, which has to keep matching after two
  // exports.
  expect(await page.evaluate(`document.querySelector('[src="/js/game.js"]') && 'found'`)).toBe('found')

  // From here the page is opened straight from disk, where a leading slash means the root of the
  // file system and no server can map it to the folder.
  await page.goto(pathToFileURL(join(folder, 'index.html')).href)
  expect(await page.evaluate(`level(fetch('/tuning.json'))`)).toBe('found')
  const inQuotes = `document.body.innerHTML = "<img src='/art/fox 1.svg'>", loaded(document.images[0])`
  expect(await page.evaluate(inQuotes)).toBe('found')

  // An init script runs before the scripts of each page loaded afterwards, so it must be added
  // before `open`. The link is then followed without the Navigation API.
  await page.addInitScript('delete globalThis.navigation') // as in older browsers
  await open(folder)
  await page.evaluate(
    `document.body.innerHTML = '<a href="/level2.html">Next</a>', document.links[0].click()`,
  )
  await page.waitForFunction(`document.title === 'found'`)
})

test('a router finds the base of its page in a folder', async () => {
  const { page, exported, open } = await playInFolders()
  // These are the settings in which the two routers look for their base, written as for a game at
  // the root of a site.
  const routers = `<script>__remixContext = {"basename":"/"}; __sveltekit_x = { base: "" }</script>`
  const game = {
    'index.html': `<base href="/">${routers}<script src="game.js"></script>`,
    'levels/index.html': routers,
    'game.js': `const routes = [{ path: '/' }]
      const base = document.querySelector('base').getAttribute('href')
      document.title = new URL(base, location).href === new URL('.', location).href ? 'found' : base`,
  }
  await open(await exported(await folderWith(game)))
  expect(await page.title()).toBe('found')
  // With a folder of `/x/`, `basename` must be `/x/` and the other base `/x`, without its last
  // slash. The page in `levels/` must name the game's folder too, not its own, and an address that
  // ends in `index.html` must lose that name before a router reads it.
  const { pathname: folder } = new URL(page.url())
  for (const address of ['', 'index.html', 'levels/']) {
    await page.goto(new URL(folder + address, page.url()).href)
    expect(await page.evaluate('__remixContext.basename')).toBe(folder)
    expect(await page.evaluate('__sveltekit_x.base + "/"')).toBe(folder)
    expect(await page.evaluate('location.pathname')).not.toContain('index.html')
  }
})

test('a game that was built for a folder of its own also plays in another, and once it was brought back', async () => {
  const { page, exported, open } = await playInFolders()
  // The build is told that the game lives at `/leap/`, and its script asks for
  // `/leap/levels/1.json`, although the file lies at `levels/1.json` in the export. The title
  // becomes `OK` only if that request succeeds.
  const project = await folderWith({
    'package.json': { type: 'module', scripts: { build: 'vite build' } },
    'vite.config.js': `export default { base: '/leap/' }`,
    'index.html': '<script type="module" src="/game.js"></script>',
    'game.js': `fetch('/leap/levels/1.json').then((file) => { document.title = file.statusText })`,
    'public/levels/1.json': {},
  })
  // The build script runs `vite`, which the project finds through this link to the repository's
  // own packages.
  await symlink(join(import.meta.dirname, '../../node_modules'), join(project, 'node_modules'))
  const leap = await exported(project)
  // The second folder is built from the first one's output, which tests addresses that have been
  // through an export already.
  for (const folder of [leap, await exported(leap)]) {
    await open(folder)
    await page.waitForFunction(`document.title === 'OK'`)
  }
})
