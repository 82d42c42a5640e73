import { createServer } from 'node:http'
import type { Page } from 'playwright-core'
import type { DesktopBridge } from '#shared/desktop/bridge.ts'
import { closeServer, listen } from '../../daemon/core/http/loopback.ts'

/** A site of these pages, all of which but "/framed" forbid frames. A page tells what happened in it with `log(text)`. Dispose of it. */
export async function startSite(pages: Record<string, string>) {
  const logged: string[] = []
  const head = `<!doctype html><meta charset="utf-8"><style>body { margin: 0 }</style>
    <script>function log(text) { fetch('/log?' + encodeURIComponent(text)) }</script>`
  const server = createServer(({ url = '' }, response) => {
    const [path = '', query = ''] = url.split('?')
    if (path === '/log') logged.push(decodeURIComponent(query))
    if (path === '/redirect') return response.writeHead(302, { location: query }).end()
    if (path.endsWith('.zip')) return response.writeHead(200, { 'content-type': 'application/zip' }).end('PK')
    if (path === '/never')
      return response.writeHead(200, { 'content-type': 'text/html' }).write(head.padEnd(2000) + 'so far')
    response
      .writeHead(200, {
        'content-type': 'text/html',
        ...(path !== '/framed' && { 'x-frame-options': 'deny' }),
      })
      .end(head + (pages[path] ?? ''))
  })
  const url = await listen(server, 0)
  return { url, logged, [Symbol.asyncDispose]: () => closeServer(server) }
}

/** Asks the service of the application that this window belongs to. */
export async function askService<Answer>(window: Page, method: string, path: string, body?: object) {
  const { daemonUrl, token } = await window.evaluate<DesktopBridge['runtime']>('brivaltoDesktop.runtime')
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
  const response = await fetch(daemonUrl + path, { method, headers, body: JSON.stringify(body) })
  if (!response.ok) throw new Error(`${method} ${path}: ${await response.text()}`)
  return (await response.json()) as Answer
}

/** Makes a project and shows its window. */
export async function openNewProject(window: Page) {
  await askService(window, 'PUT', '/settings/onboarding', { status: 'skipped', step: 'welcome' })
  const { id } = await askService<{ id: string }>(window, 'POST', '/projects', {
    name: 'Leap',
    type: 'web-game',
  })
  await window.evaluate(`location.hash = '#/projects/${id}'`)
  await window.reload()
  return id
}

/** Brings the Browser panel forward as a person does, and types an address into it. */
export async function browseTo(window: Page, url: string) {
  const address = window.getByRole('textbox', { name: 'Address', exact: true })
  if (!(await address.isVisible())) {
    await window.getByRole('textbox', { name: 'Prompt' }).press('ControlOrMeta+k')
    await window.getByRole('option', { name: /Show Browser/ }).click()
    await window.getByRole('tablist', { name: 'Tabs' }).getByRole('tab').first().waitFor()
  }
  await address.fill(url)
  await address.press('Enter')
}
