import { createServer, type RequestListener } from 'node:http'
import { expect, onTestFinished, test } from 'vitest'
import { closeServer, listen } from '../../core/http/loopback.ts'
import { pageText } from './page-text.ts'
import { fetchWebPage } from './web-fetch.ts'

async function serve(answer: RequestListener) {
  const server = createServer(answer)
  const url = await listen(server, 0)
  onTestFinished(() => closeServer(server))
  return url
}

const page = (body: string) => pageText({ html: body, url: 'https://example.com/a/' })

test.each([
  { html: '<title> The \n Title </title><p>One<p>Two', text: 'One\n\nTwo', title: 'The Title' },
  { html: '<nav>No</nav><main><header>No</header>Yes</main><p>No', text: 'Yes' },
  { html: '<article>Yes</article>No', text: 'Yes' },
  { html: '<p hidden>No</p><p aria-hidden="true">No</p><p aria-hidden="false">Yes', text: 'Yes' },
  { html: '<a href="docs">Docs</a>', text: 'Docs (https://example.com/a/docs)' },
  { html: '<a href="mailto:a@b.c">Mail</a> <a href="/x"></a>', text: 'Mail' },
  { html: '<table><tr><td>A</td><td>B</td></tr></table>', text: 'A B' },
  { html: 'A<br>B<script>no()</script><template>no</template>', text: 'A\n\nB' },
])('the text of $html', ({ html, text, title }) => {
  expect(page(html)).toEqual({ text, ...(title && { title }) })
})

test('a page is read at the end of its redirects', async () => {
  const url = await serve(({ url: path = '', headers }, response) => {
    const left = Number(path.slice(1))
    if (left > 0) return response.writeHead(302, { location: `${left - 1}` }).end()
    expect(headers.cookie).toBeUndefined()
    response.writeHead(200, { 'content-type': 'Text/HTML; charset=utf-8' })
    response.end(`<title>End</title><p>${'x'.repeat(1001)}`)
  })
  expect(await fetchWebPage(`${url}/5`, 1000)).toEqual({
    url: `${url}/0`,
    title: 'End',
    text: 'x'.repeat(1000),
    truncated: true,
  })
  expect(await fetchWebPage(`${url}/0`, 1001)).toMatchObject({ truncated: false })
  await expect(fetchWebPage(`${url}/6`, 1000)).rejects.toThrow('The page redirected more than 5 times')
})

const html = { 'content-type': 'text/html' }
const untyped = 'web_fetch cannot read an unknown content type; use the browser or download the file'
const TOO_LARGE = 'The page exceeds the 2 MiB text download limit'
test.each([
  { answer: [300, {}], problem: 'The page returned HTTP 300' },
  { answer: [302, {}], problem: 'The page redirected without a destination' },
  {
    answer: [302, { location: 'http://me:secret@example.com/' }],
    problem: 'web_fetch requires an HTTP or HTTPS URL without credentials',
  },
  {
    answer: [302, { location: 'file:///etc/passwd' }],
    problem: 'web_fetch requires an HTTP or HTTPS URL without credentials',
  },
  {
    answer: [200, { 'content-type': 'image/png' }],
    problem: 'web_fetch cannot read image/png; use the browser or download the file',
  },
  { answer: [200, {}], problem: untyped },
  { answer: [200, { ...html, 'content-length': '2097153' }], problem: TOO_LARGE },
  { answer: [200, html], body: 'x'.repeat(2_097_153), problem: TOO_LARGE },
] as const)('$answer is refused: $problem', async ({ answer: [status, headers], body, problem }) => {
  const url = await serve((_, response) => {
    response.writeHead(status, headers).write(body ?? ' ')
    if (body) response.end()
  })
  await expect(fetchWebPage(url, 1000)).rejects.toThrow(problem)
})

test('a call that is cancelled ends at once, and one that fails says why', async () => {
  const cancel = new AbortController()
  const url = await serve((_, response) => {
    response.writeHead(200, html).write('a')
    cancel.abort(new Error('Stopped'))
  })
  await expect(fetchWebPage(url, 1000, cancel.signal)).rejects.toThrow('Stopped')
  await expect(fetchWebPage('http://localhost:1/', 1000)).rejects.toThrow(
    'localhost:1 could not be reached: bad port',
  )
  await expect(fetchWebPage(url, 999)).rejects.toThrow('maxCharacters must be between 1000 and 50000')
})

test('a page that takes minutes to read ends with its call', async () => {
  const tags = Array.from({ length: 500 }, (_, id) => `<font color="${id}">`)
  const cancel = new AbortController()
  const body = new ReadableStream({
    start(stream) {
      stream.enqueue(new TextEncoder().encode(`<p>${tags.join('')}</p>${'<p>x</p>'.repeat(100_000)}`))
    },
    pull(stream) {
      stream.close()
      setImmediate(() => cancel.abort(new Error('Stopped'))) // its thread has the page by then
    },
  })
  const request = async () => new Response(body, { headers: html })
  await expect(fetchWebPage('http://a.example/', 1000, cancel.signal, request)).rejects.toThrow('Stopped')
})
