/*
 * Tests plugin pictures at three levels: the validator on bytes alone, the readers that take a
 * path inside a package, and the HTTP routes. The pictures are built in the tests, so a case shows
 * what makes it pass or fail. Refusals are matched by message, which keeps a case from passing for
 * the wrong reason. The route test brings its own readers and so covers parameters, headers and
 * caching without looking up a package.
 */
import { execFileSync } from 'node:child_process'
import { symlink } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import { EXAMPLE_PLUGIN, writePlugin } from '../../../tests/plugins/plugin-folders.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { createHttpServer } from '../../core/http/http-server.ts'
import { registerPluginIconRoutes } from './image-routes.ts'
import { readPluginIconAsset, readPluginScreenshot, validatePluginIconImage } from './plugin-icons.ts'

const NOT_STATIC = 'Use a static SVG icon'
const WRONG_TYPE = 'Choose a PNG, WebP, or static SVG plugin icon'

/**
 * The height stays at 64, so only `width` can take a picture past the size limit.
 */
const picture = (format: 'png' | 'webp' | 'jpeg', width = 64) =>
  sharp({ create: { width, height: 64, channels: 3, background: 'red' } })
    .toFormat(format)
    .toBuffer()
/**
 * The default `viewBox` is valid, so a refusal of `svg(content)` comes from the content.
 */
const svg = (content = '', attributes = 'viewBox="0 0 24 24"') =>
  `<svg xmlns="http://www.w3.org/2000/svg" ${attributes}>${content}</svg>`
const readIcon = (root: string, path: string) => readPluginIconAsset(root, { type: 'asset', path })

// These mark how far the rules stretch: `URL(` in capitals, references to an id in the same file,
// and a `viewBox` with commas and extra spaces. 2,047 elements plus the `svg` around them make
// 2,048, the most that passes.
test.for([
  `<?xml version="1.0"?>\n<!-- a -->${svg('<title>A <![CDATA[b]]></title><!-- c -->')}\n`,
  svg('<defs><linearGradient id="g"/></defs><path fill="URL(#g)" stroke="rgb(0, 0, 0)" mask="none"/>'),
  svg('<use href="#a"/><use xmlns:xlink="http://www.w3.org/1999/xlink" xlink:href="#a"/>'),
  svg('<g/>'.repeat(2047), 'viewBox=" 0, 0  2048 2048" width="512px" height=".5"'),
])('static SVG %# passes', async (text) => {
  expect(await validatePluginIconImage(Buffer.from(text))).toMatchObject({ mediaType: 'image/svg+xml' })
})

// 2,048 elements inside the `svg` make 2,049, one too many. The 100,000 nested groups must end in
// the ordinary message and not in a stack overflow. In Latin-1 the `é` is a single byte, which is
// not valid UTF-8 in that place.
test.for<[string, string | Buffer]>([
  ...[
    '<script/>',
    '<style/>',
    '<g style=""/>',
    '<g onload="a()"/>',
    '<g xmlns="http://www.w3.org/1999/xhtml"/>',
    '<g xmlns:a="b"/>',
    '<use href="other.svg#a"/>',
    '<g fill="url(other.svg#g)"/>',
    '<g clip-path="url(https://a.test/#g)"/>',
    '<g id=unquoted/>',
    '<g id="a" id="b"/>',
    '<g>',
    'text',
    '<title>&unknown;</title>',
    '<?a b?>',
    '<g/>'.repeat(2048),
    '<g>'.repeat(100_000) + '</g>'.repeat(100_000),
  ].map((content): [string, string] => [NOT_STATIC, svg(content)]),
  [NOT_STATIC, `<!DOCTYPE svg>${svg()}`],
  [NOT_STATIC, `<?xml-stylesheet href="a.css"?>${svg()}`],
  [NOT_STATIC, `${svg()}text`],
  [NOT_STATIC, '<svg viewBox="0 0 1 1"/>'],
  [NOT_STATIC, 'GIF89a'],
  [NOT_STATIC, Buffer.from(svg('<title>é</title>'), 'latin1')],
  [NOT_STATIC, svg('', 'viewBox="0 0 24"')],
  [NOT_STATIC, svg('', 'viewBox="0 0 24 24" width="100%"')],
  ['SVG icon viewBox must be at most 2048 × 2048 units', svg('', 'viewBox="0 0 4096 24"')],
  ['SVG icons must be at most 2048 × 2048 pixels', svg('', 'viewBox="0 0 24 24" height="2049"')],
  ['Plugin icons must be between 1 byte and 1 MB', ''],
])('icon %# is refused: %s', async ([message, content]) => {
  await expect(validatePluginIconImage(Buffer.from(content))).rejects.toThrow(message)
})

test('a picture is judged by its bytes, and read only from inside its package', async () => {
  const png = await picture('png', 2048)
  // Some names disagree with their bytes: `png.webp` holds a PNG, `jpeg.png` a JPEG and `svg.png`
  // an SVG. `cut.png` starts like a good picture but lacks its last 40 bytes, and `large.png` is
  // one byte over 1 MB.
  const root = await writePlugin(await temporaryFolder(), {
    files: {
      'art/a.png': png,
      'a.webp': await picture('webp'),
      'png.webp': png,
      'jpeg.png': await picture('jpeg'),
      'wide.png': await picture('png', 2049),
      'cut.png': png.subarray(0, -40),
      'large.png': Buffer.alloc(1024 * 1024 + 1),
      'svg.png': svg(),
    },
  })
  // `linked/a.png` leads to a picture that is accepted under its direct path.
  await symlink('art', join(root, 'linked'))
  // Opening a pipe to read normally waits for a writer, so a reader that treated it as a plain
  // file could hang here.
  execFileSync('mkfifo', [join(root, 'pipe.png')])

  expect(await readIcon(root, './art/a.png')).toMatchObject({ bytes: png, mediaType: 'image/png' })
  expect(await readIcon(root, './a.webp')).toMatchObject({ mediaType: 'image/webp' })
  expect(await readPluginIconAsset(root, undefined)).toBeUndefined()
  const refusals = {
    './png.webp': WRONG_TYPE, // although the same bytes have just passed
    './jpeg.png': WRONG_TYPE,
    './wide.png': 'Plugin icons must be at most 2048 × 2048 pixels',
    './cut.png': /png/i,
    './large.png': 'Plugin images must be files up to 1 MB',
    './pipe.png': 'Plugin images must be files up to 1 MB',
    './linked/a.png': 'Plugin images must not contain symbolic links',
    './art/../a.webp': 'Invalid plugin icon path',
  }
  for (const [path, message] of Object.entries(refusals))
    await expect(readIcon(root, path)).rejects.toThrow(message)

  // The file that was refused as an icon passes as a screenshot, with the type taken from its
  // bytes and not from `.png`.
  expect(await readPluginScreenshot(root, './jpeg.png')).toMatchObject({ mediaType: 'image/jpeg' })
  await expect(readPluginScreenshot(root, './svg.png')).rejects.toThrow(
    'Plugin screenshots must be PNG, JPEG or WebP',
  )
  // With `art` as the root, the path leads to a real picture one folder above it.
  await expect(readPluginScreenshot(join(root, 'art'), './../a.webp')).rejects.toThrow(
    'Plugin image must be inside its package',
  )
})

test('the routes send a picture so that nothing in it runs, and hide why one is refused', async () => {
  const server = createHttpServer()
  onTestFinished(() => server.close())
  const icon = (await readIcon(EXAMPLE_PLUGIN, './icon.svg'))!
  // For other ids the icon reader is sent to `./gone.svg`, and the route must answer as it does
  // for readers that give `undefined`.
  registerPluginIconRoutes(server, {
    icon: (id) => readIcon(EXAMPLE_PLUGIN, id === 'a/b' ? './icon.svg' : './gone.svg'),
    // This would accept 100 as well, so the 404 for that index has to come from the route's own
    // limit of two digits.
    screenshot: async (_, index) => (index >= 7 ? icon : undefined),
    providerIcon: () => undefined,
    agentIcon: () => undefined,
    cover: () => undefined,
  })
  // The default tag matches no picture, so a request without `tags` gets the full answer.
  const get = (url: string, tags = '"other"') => server.inject({ url, headers: { 'if-none-match': tags } })

  const headers = {
    'content-type': 'image/svg+xml',
    'cache-control': 'private, no-cache',
    etag: `"${icon.revision}"`,
    'x-content-type-options': 'nosniff',
    'content-security-policy': "default-src 'none'; sandbox",
  }
  // `%2F` keeps the slash inside one path segment, and the reader receives `a/b`. `07` arrives as
  // 7.
  for (const url of ['/plugins/a%2Fb/icon', '/plugins/a%2Fb/screenshots/07']) {
    expect(await get(url)).toMatchObject({ statusCode: 200, headers, rawPayload: icon.bytes })
  }
  // A weak tag within a list and `*` both count as known, and the 304 repeats the headers without
  // a body.
  for (const tags of [`"other", W/${headers.etag}`, '*']) {
    expect(await get('/plugins/a%2Fb/icon', tags)).toMatchObject({ statusCode: 304, headers, body: '' })
  }
  const missing = {
    '/plugins/a%2Fc/icon': 'Plugin icon not found',
    '/plugins/a%2Fb/screenshots/100': 'Plugin screenshot not found',
    '/plugins/a%2Fb/project-types/c/cover': 'Project type cover not found',
    '/plugin-agents/a/icon': 'Agent icon not found',
    '/plugin-providers/a/icon': 'Provider icon not found',
  }
  // The body must be exactly the route's fixed text, so nothing about the cause can slip in.
  for (const [url, error] of Object.entries(missing)) {
    expect(await get(url)).toMatchObject({ statusCode: 404, body: JSON.stringify({ error }) })
  }
})
