import { onUsageDataConsent, readUsageDataConsent } from './consent.ts'
import { AnalyticsEventScrubber, type AnalyticsEvent } from './event-scrubber.ts'

/** Readies an event for sending, or refuses it. */
export type PrepareEvent = (event: AnalyticsEvent) => boolean

export interface AnalyticsClient {
  isOptedOut(): boolean
  /** Without an event that says so. */
  optIn(): void
  optOut(): void
  distinctId(): string
  isIdentified(): boolean
  identify(userId: string): void
  reset(): void
}

/** Loads the client's code, and gives what configures it. */
type LoadAnalytics = () => Promise<(prepare: PrepareEvent) => AnalyticsClient>

/** Tells how the application is used, while the person agrees. */
export class UsageAnalytics {
  #load: LoadAnalytics | undefined
  #client: AnalyticsClient | undefined
  #loading = false
  /** The signed-in account, null without one. Nothing until that is known. */
  #user: string | null | undefined

  /** From now on it may tell. Without something to load, it never does. */
  start(load: LoadAnalytics | undefined) {
    this.#load = load
    onUsageDataConsent(() => this.#followConsent())
    this.#followConsent()
  }

  setUser(userId: string | null) {
    this.#user = userId
    this.#alignUser()
  }

  #followConsent() {
    if (!readUsageDataConsent()) return this.#client?.optOut()
    if (this.#client) return this.#alignUser()
    if (this.#load && !this.#loading) void this.#open(this.#load)
  }

  async #open(load: LoadAnalytics) {
    this.#loading = true
    const scrubber = new AnalyticsEventScrubber(window.location.pathname)
    try {
      const configure = await load()
      if (!readUsageDataConsent()) return // the next change of mind loads it again
      this.#client = configure((event) => {
        if (!readUsageDataConsent()) return false
        scrubber.scrub(event, window.location.href)
        return true
      })
      this.#alignUser()
    } catch {
      // Then nothing is told.
    } finally {
      this.#loading = false
    }
  }

  #alignUser() {
    const client = this.#client
    if (!client || !readUsageDataConsent()) return
    if (client.isOptedOut()) client.optIn()
    if (this.#user && this.#user !== client.distinctId()) client.identify(this.#user)
    if (this.#user === null && client.isIdentified()) client.reset()
  }
}

const analytics = new UsageAnalytics()

export function setAnalyticsUser(userId: string | null) {
  analytics.setUser(userId)
}

/** Once the window has nothing better to do. A build without a key tells nothing. */
export function startUsageAnalytics() {
  const { VITE_ANALYTICS_KEY: key, VITE_ANALYTICS_ENDPOINT: endpoint } = import.meta.env
  const load: LoadAnalytics = async () => {
    const { configureAnalytics } = await import('./analytics-service.ts')
    return (prepare) => configureAnalytics(key, endpoint, prepare)
  }
  analytics.start(key && endpoint ? load : undefined)
}
