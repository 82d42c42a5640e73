/*
 * Measures in one browser page how long a plugin's panel takes to get ready again, and how long a
 * plain iframe takes with the plugin's page. A service with the bundled plugin is set up through
 * its routes, and its project is opened. The plugin's folder and the SDK files that the service
 * answers are then copied to a folder for `sirv`. Both loads alternate in that page, and their
 * medians make the single row.
 */
import { cp, mkdir, mkdtempDisposable, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import sirv from 'sirv'
import { closeServer, listen } from '../daemon/core/http/loopback.ts'
import { NOTES_PLUGIN } from '../tests/interface/plugins/notes-plugin.ts'
import { writePlugin } from '../tests/plugins/plugin-folders.ts'
import type { Bench } from './run.ts'
import { startBenchService } from './support/bench-service.ts'
import { openBuiltInterface } from './support/built-interface.ts'
import { median } from './support/timing.ts'

const LOADS = 21
const SDK_FILES = ['/_brivalto/plugin-ui.css', '/_brivalto/plugin-ui.js', '/_brivalto/ui/1/index.js']

/** From the creation of a panel's frame until its page says "ready", beside a bare sandboxed frame on a static server. */
const bench: Bench = async () => {
  await using folder = await mkdtempDisposable(join(tmpdir(), 'brivalto-bench-'))
  const bundled = join(folder.path, 'bundled')
  const plugin = await writePlugin(join(bundled, 'kit'), NOTES_PLUGIN)
  await using service = await startBenchService({
    BRIVALTO_BUNDLED_PLUGINS_DIR: bundled,
    BRIVALTO_PLUGIN_FRAME_ANCESTORS: 'http://127.0.0.1:*',
  })
  await service.send('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  const created = await service.send('/projects', { name: 'Leap', type: 'web-game' })
  const { id } = (await created.json()) as { id: string }
  await service.send(`/projects/${id}/plugins/acme/kit`, { on: true }, 'PUT')
  await using app = await openBuiltInterface()
  const { page } = await app.openPage(`#/projects/${id}`, { service })
  await page.locator('.plugin-frame[data-ready]').waitFor()
  await page.context().unrouteAll() // interception would pass every file through this process

  const site = join(folder.path, 'site')
  await cp(plugin, site, { recursive: true })
  const address = await page.evaluate<string>(`${PAGE_FRAME}.src`)
  // An SDK path starts with a slash, so it replaces the whole path of the panel's address and
  // keeps its origin. The copies lie at the same paths under `site`.
  for (const path of SDK_FILES) {
    await mkdir(dirname(join(site, path)), { recursive: true })
    await writeFile(join(site, path), await (await fetch(new URL(path, address))).bytes())
  }
  const serve = sirv(site, {
    dev: true,
    // Without `allow-same-origin` the bare frame has an opaque origin, so its module scripts and
    // fetches need this header even from their own server.
    setHeaders: (response) => response.setHeader('access-control-allow-origin', '*'),
  })
  const server = createServer(serve)
  const origin = await listen(server, 0)
  const ours: number[] = []
  const reference: number[] = []
  for (let load = 0; load < LOADS; load++) {
    ours.push(await reloadPanel(page))
    reference.push(await loadBareFrame(page, `${origin}/notes/index.html`))
  }
  await closeServer(server)
  return [
    {
      what: "A plugin's panel is ready",
      ours: median(ours),
      reference: median(reference),
      referenceName: 'sirv',
      limit: 1.5,
    },
  ]
}
export default bench

/**
 * An expression rather than an element, because a reload replaces the inner frame and it has to be
 * looked up again.
 */
const PAGE_FRAME = "document.querySelector('.plugin-frame').contentDocument.querySelector('iframe')"

/** A second load event makes the window create the frame anew. */
function reloadPanel(page: Page) {
  // `dispatchEvent` returns after the listeners have run, and observing begins then, so a change
  // they make to `data-ready` at once does not end the measurement. The time is the first argument
  // and is taken before `disconnect` runs.
  return page.evaluate<number>(`new Promise((resolve) => {
    const start = performance.now()
    ${PAGE_FRAME}.dispatchEvent(new Event('load'))
    const observer = new MutationObserver(() => resolve(performance.now() - start, observer.disconnect()))
    observer.observe(document.querySelector('.plugin-frame'), { attributeFilter: ['data-ready'] })
  })`)
}

/** As in a reload of the panel, the frame before it is removed first. */
function loadBareFrame(page: Page, url: string) {
  // The frame counts as ready when its page answers over the port it was handed, not when it
  // loads. The target is `*` because an opaque origin cannot be named. `url` stands between single
  // quotes in the script and must hold none.
  return page.evaluate<number>(`new Promise((resolve) => {
    const start = performance.now()
    document.querySelector('#bare')?.remove()
    const frame = Object.assign(document.createElement('iframe'), { id: 'bare', sandbox: 'allow-scripts', src: '${url}' })
    frame.style = 'position: fixed; inset: 0; width: 340px; height: 800px'
    frame.onload = () => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = ({ data }) => data.event === 'ready' && resolve(performance.now() - start)
      const theme = { event: 'theme', tokens: {}, appearance: 'light' }
      const handshake = { type: 'brivalto-plugin-ui', protocol: 1, plugin: {}, locale: 'en', theme }
      frame.contentWindow.postMessage(handshake, '*', [port2])
    }
    document.body.append(frame)
  })`)
}
