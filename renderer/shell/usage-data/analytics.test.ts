/*
 * Checks that the scrubber turns local addresses into app routes, and that `UsageAnalytics` loads
 * and identifies only with consent. The scrubber tests pass in all they need. The consent test
 * uses the stubbed `window` and imports its modules dynamically, with a small fake client in place
 * of the real one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AnalyticsEventScrubber, type AnalyticsEvent } from './event-scrubber.ts'

/**
 * The encoded space matters: the first test also passes the decoded form, and both must be
 * recognised.
 */
const PATH = '/C:/Users/ada/Brivalto%20app/index.html'
const PAGE = `file://${PATH}`
const conversation = `${PAGE}#/projects/p1/conversations/c1`

test('an event names pages and nothing on this computer', () => {
  const scrubber = new AnalyticsEventScrubber(PATH)
  const event: AnalyticsEvent = {
    event: '$autocapture',
    properties: {
      $current_url: conversation,
      $pathname: PATH,
      text: `${PAGE}#/settings/about ${PAGE}`,
      list: [{ link: PAGE }, 3, 'http://127.0.0.1:4100/#/projects/p1'],
    },
    $set_once: { $initial_current_url: `${PAGE}#/skills`, $initial_pathname: decodeURIComponent(PATH) },
  }
  scrubber.scrub(event, conversation)
  // A bare path carries no route, so `$pathname` is expected to follow the current page, and
  // `$initial_pathname` the initial address beside it.
  expect(event).toEqual({
    event: '$autocapture',
    properties: {
      $current_url: 'app://brivalto/projects/:id/conversations/:id',
      $pathname: '/projects/:id/conversations/:id',
      text: 'app://brivalto/settings/about app://brivalto/',
      list: [{ link: 'app://brivalto/' }, 3, 'app://brivalto/projects/:id'],
    },
    $set_once: { $initial_current_url: 'app://brivalto/skills', $initial_pathname: '/skills' },
  })
})

test('a page view knows the one before it', () => {
  const scrubber = new AnalyticsEventScrubber(PATH)
  const view = (hash: string) => {
    // Each view reports the same file path as its predecessor, so the right answer can only come
    // from what the scrubber remembers. The views must therefore go through one scrubber in order.
    const event: AnalyticsEvent = { event: '$pageview', properties: { $prev_pageview_pathname: PATH } }
    scrubber.scrub(event, PAGE + hash)
    return event.properties.$prev_pageview_pathname
  }
  expect([view('#/'), view('#/settings/general'), view('#/projects')]).toEqual([
    undefined,
    '/',
    '/settings/general',
  ])
})

beforeEach(() => {
  vi.stubGlobal('window', { location: { pathname: PATH, href: PAGE } })
  vi.resetModules()
})
afterEach(() => vi.unstubAllGlobals())

test('nothing is loaded or told without consent', async () => {
  const { UsageAnalytics } = await import('./analytics.ts')
  const { setUsageDataConsent } = await import('./consent.ts')
  await setUsageDataConsent(false)
  const told: string[] = []
  let optedOut = false
  let identity = 'anonymous'
  // Refuses everything until the loaded client hands over the real `prepare`.
  let send: (event: AnalyticsEvent) => boolean = () => false
  const load = async () => {
    told.push('load')
    return (prepare: typeof send) => {
      send = prepare
      return {
        isOptedOut: () => optedOut,
        optIn: () => void (optedOut = false),
        optOut: () => void (optedOut = true),
        distinctId: () => identity,
        isIdentified: () => identity !== 'anonymous',
        identify: (id: string) => void (identity = id),
        reset: () => void (identity = 'anonymous'),
      }
    }
  }
  const analytics = new UsageAnalytics()
  // Set before there is a client; the user is kept and applied once one has opened.
  analytics.setUser('u1')
  analytics.start(load)
  expect(told).toEqual([])

  await setUsageDataConsent(true)
  // `start` and the consent change don't wait for the loading, so the test polls for its result.
  await vi.waitFor(() => expect(identity).toBe('u1'))
  expect(send({ event: 'click', properties: {} })).toBe(true)
  await setUsageDataConsent(false)
  // Withdrawal works twice over: the client is opted out, and `prepare` itself refuses the event.
  expect([optedOut, send({ event: 'click', properties: {} })]).toEqual([true, false])
  await setUsageDataConsent(true)
  analytics.setUser(null)
  // A single `load` shows that renewed consent reuses the client.
  expect([optedOut, identity, told]).toEqual([false, 'anonymous', ['load']])
})
