/*
 * Checks which addresses `openExternalLink` hands to `window.open` when there is no desktop
 * bridge, with a stubbed `window` that has nothing but `open`.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { openExternalLink } from './external-links.tsx'

test.each([
  { url: 'https://example.com/sign-in?code=1', opens: true },
  { url: 'http://127.0.0.1:1455/', opens: true },
  { url: ' JavaScript:alert(1)', opens: false },
  { url: 'file:///etc/passwd', opens: false },
  { url: '/relative', opens: false },
])('a plain browser opens $url: $opens', async ({ url, opens }) => {
  const open = vi.fn()
  vi.stubGlobal('window', { open })
  onTestFinished(() => void vi.unstubAllGlobals())
  // `allSettled` turns a rejection into a value, so one assertion covers both outcomes.
  const [{ status }] = await Promise.allSettled([openExternalLink(url)])
  expect([status, open.mock.calls.length]).toEqual(opens ? ['fulfilled', 1] : ['rejected', 0])
})
