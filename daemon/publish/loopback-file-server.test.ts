/*
 * Mounts a temporary folder on a real `LoopbackFileServer` and asks for its files with `fetch`,
 * comparing status, content type and body as one string.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { LoopbackFileServer } from './loopback-file-server.ts'

test('a mounted folder is open to whoever knows its address, and to reading alone', async () => {
  const folder = await temporaryFolder()
  await mkdir(join(folder, 'game/levels'), { recursive: true })
  await writeFile(join(folder, 'game/index.html'), '<h1>')
  await writeFile(join(folder, 'game/levels/index.html'), '<h2>')
  await writeFile(join(folder, 'game/Cover.PNG'), 'png')
  await writeFile(join(folder, 'game/engine.wasm'), 'code')
  await writeFile(join(folder, 'secret'), 'x')
  const server = new LoopbackFileServer()
  onTestFinished(() => server.close())
  let entries = 0
  // Throwing after the count shows that a failing callback doesn't keep the page from opening.
  const { token, url } = await server.mount(join(folder, 'game'), () => {
    entries++
    throw new Error('counted')
  })
  const answer = async (path: string, init?: RequestInit) => {
    const reply = await fetch(url + path, init)
    return `${reply.status} ${reply.headers.get('content-type')} ${await reply.text()}`
  }
  const page = '200 text/html; charset=utf-8 <h1>'
  const missing = '404 text/plain; charset=utf-8 Not found'
  expect(await answer('')).toBe(page)
  expect(await answer('index.html', { headers: { 'sec-purpose': 'Prefetch' } })).toBe(page)
  expect(await answer('', { method: 'HEAD' })).toBe('200 text/html; charset=utf-8 ')
  // Of the three requests so far only the first counts: the second calls itself a prefetch and the
  // third is a HEAD.
  expect(entries).toBe(1)
  expect(await answer('levels/')).toBe('200 text/html; charset=utf-8 <h2>')
  expect(await answer('Cover.PNG')).toBe('200 image/png png')
  expect(await answer('engine.wasm')).toBe('200 application/wasm code')
  expect(await answer('', { method: 'POST' })).toContain('405 text/plain; charset=utf-8 Method not allowed')
  // `fetch` resolves `%2e%2e/` itself and asks for `/secret`, while `..%2fsecret` arrives as
  // written and becomes `..` only when decoded. `levels` is a folder without its slash, and a lone
  // `%` can't be decoded.
  for (const path of ['%2e%2e/secret', '..%2fsecret', 'levels', 'none', '%'])
    expect(await answer(path)).toBe(missing)
  server.unmount(token)
  expect(await answer('')).toBe(missing)
})
