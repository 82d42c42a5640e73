import { decodePercent } from '#shared/core/decode-percent.ts'
import { urlRoutePattern } from './route-patterns.ts'

type Properties = Record<string, unknown>

export interface AnalyticsEvent {
  event: string
  properties: Properties
  $set?: Properties
  $set_once?: Properties
}

/** Stands for the folder that the application runs from. */
const ANALYTICS_APP_ORIGIN = 'app://brivalto'
/** Of a page on this computer: a file in an installed application, a local server's page elsewhere. */
const LOCAL_ADDRESS = /(?:file:\/\/|https?:\/\/(?:127\.0\.0\.1|localhost|\[::1\])(?=[:/]))[^\s"'<>]+/g

/** Each path property, with the URL property that it is derived from. */
const ADDRESS_OF_PATH: Record<string, string> = {
  $pathname: '$current_url',
  $initial_pathname: '$initial_current_url',
  $session_entry_pathname: '$session_entry_url',
}

/** Removes from events what would reveal the application's location on disk, or what the person works on. */
export class AnalyticsEventScrubber {
  #localPaths: string[]
  #previousView: string | undefined

  /** `pagePath` is the path of the page that the interface runs in. */
  constructor(pagePath: string) {
    this.#localPaths = [pagePath, decodePercent(pagePath) ?? pagePath]
  }

  /** Mutates the event. */
  scrub(event: AnalyticsEvent, address: string) {
    const page = urlRoutePattern(address)
    event.properties = this.#scrubRecord(event.properties, page)
    if (event.$set) event.$set = this.#scrubRecord(event.$set, page)
    if (event.$set_once) event.$set_once = this.#scrubRecord(event.$set_once, page)
    if (event.event !== '$pageview') return

    if (this.#previousView === undefined) delete event.properties.$prev_pageview_pathname
    else event.properties.$prev_pageview_pathname = this.#previousView
    this.#previousView = page
  }

  #scrubRecord(record: Properties, page: string): Properties {
    const entries = Object.entries(record).map(([key, value]) => {
      const address = record[ADDRESS_OF_PATH[key] ?? '']
      return [
        key,
        this.#scrubValue(value, page, typeof address === 'string' ? urlRoutePattern(address) : page),
      ]
    })
    return Object.fromEntries(entries)
  }

  #scrubValue(value: unknown, page: string, ownPage = page): unknown {
    if (typeof value === 'string') {
      if (this.#localPaths.includes(value)) return ownPage
      return value.replace(LOCAL_ADDRESS, (address) => ANALYTICS_APP_ORIGIN + urlRoutePattern(address))
    }
    if (Array.isArray(value)) return value.map((item) => this.#scrubValue(item, page))
    if (isPlainObject(value)) return this.#scrubRecord(value, page)
    return value
  }
}

/** Dates and the like stay as they are. */
function isPlainObject(value: unknown): value is Properties {
  return typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype
}
