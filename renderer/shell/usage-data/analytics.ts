import { onUsageDataConsent, readUsageDataConsent } from './consent.ts'
import { AnalyticsEventScrubber, type AnalyticsEvent } from './event-scrubber.ts'

/** Prepares an event for sending. Returns false to drop it. */
export type PrepareEvent = (event: AnalyticsEvent) => boolean

export interface AnalyticsClient {
  isOptedOut(): boolean
  /** Opts in without sending an opt-in event. */
  optIn(): void
  optOut(): void
  distinctId(): string
  isIdentified(): boolean
  identify(userId: string): void
  reset(): void
}

/** Loads the client's code, and returns what configures it. */
type LoadAnalytics = () => Promise<(prepare: PrepareEvent) => AnalyticsClient>

/** Sends usage analytics while the person consents. */
export class UsageAnalytics {
  #load: LoadAnalytics | undefined
  #client: AnalyticsClient | undefined
  #loading = false
  /** The signed-in account; `null` when signed out, `undefined` while unknown. */
  #user: string | null | undefined

  /** Enables sending. Without `load`, nothing is ever sent. */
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
      if (!readUsageDataConsent()) return // loaded again when consent is given again
      this.#client = configure((event) => {
        if (!readUsageDataConsent()) return false
        scrubber.scrub(event, window.location.href)
        return true
      })
      this.#alignUser()
    } catch {
      // The client failed to load, so nothing is sent.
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

const { VITE_ANALYTICS_KEY: key, VITE_ANALYTICS_ENDPOINT: endpoint } = import.meta.env
/** A build without a key sends nothing. */
export const HAS_ANALYTICS = Boolean(key && endpoint)

/** Call when the window is idle. */
export function startUsageAnalytics() {
  const load: LoadAnalytics = async () => {
    const { configureAnalytics } = await import('./analytics-service.ts')
    return (prepare) => configureAnalytics(key, endpoint, prepare)
  }
  analytics.start(HAS_ANALYTICS ? load : undefined)
}
