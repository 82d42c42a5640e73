/*
 * Keeps what the browser panels save: one settings file in the data directory, and one record of
 * tabs and visits per project folder. Input is checked first and refused with a 400 if it doesn't
 * fit; then a change function goes to a `VersionedFile`, which queues it and writes the result.
 * Reads fall back to defaults while nothing usable is stored, with a `problem` beside them if the
 * file exists but can't be used.
 */
import { join } from 'node:path'
import { isBrowserUrl } from '#shared/core/browser-url.ts'
import { asRecord } from '#shared/core/record.ts'
import type { BrowserRecord, BrowserSettings, WithProblem } from '#shared/game/api.ts'
import {
  BROWSER_MAX_HIDDEN_PLUGIN_SHORTCUTS,
  BROWSER_MAX_SHORTCUTS,
  BROWSER_MAX_TABS,
  withVisit,
} from '#shared/game/browser.ts'
import { cutTitle, parseRecord, parseSettings, parseTabs } from './records.ts'
import { BrowserStoreError, VersionedFile } from './versioned-file.ts'

/**
 * Stands in as a whole while no settings are stored. Once a person has saved an empty shortcut
 * list, it stays empty.
 */
export const DEFAULT_BROWSER_SETTINGS: BrowserSettings = {
  shortcuts: [
    { title: 'MDN Web Docs', url: 'https://developer.mozilla.org/' },
    { title: 'itch.io', url: 'https://itch.io/' },
    { title: 'OpenGameArt', url: 'https://opengameart.org/' },
    { title: 'Kenney', url: 'https://kenney.nl/assets' },
    { title: 'Freesound', url: 'https://freesound.org/' },
  ],
  hiddenPluginShortcuts: [],
  searchEngine: 'bing',
}
const EMPTY_RECORD: BrowserRecord = { tabs: [], visits: [] }

/** What the Browser panels of all projects share. */
export class BrowserSettingsStore {
  #file: VersionedFile<BrowserSettings>

  constructor(dataDirectory: string) {
    this.#file = new VersionedFile(join(dataDirectory, 'browser-settings.json'), parseSettings)
  }

  async get(): Promise<WithProblem<BrowserSettings>> {
    // `value` is absent both without a file and with an unusable one. Only the second case also
    // has a `problem`.
    const { value = DEFAULT_BROWSER_SETTINGS, problem } = await this.#file.read()
    return { ...value, problem }
  }

  async set(input: unknown): Promise<BrowserSettings> {
    const settings = parseSettings(input)
    if (!settings) {
      throw new BrowserStoreError(
        `Shortcuts need a title and a web address, at most ${BROWSER_MAX_SHORTCUTS} of them. Hidden plugin shortcuts need valid keys and are limited to ${BROWSER_MAX_HIDDEN_PLUGIN_SHORTCUTS}.`,
      )
    }
    // The parser made a new object, so this writes even when the settings equal the stored ones.
    return await this.#file.update(() => settings)
  }
}

/** Each project's tabs and visits. `folder` is the project's storage folder. */
export class ProjectBrowserStore {
  /**
   * One instance per folder, because the write queue and the kept content live in it. Two on the
   * same file would miss each other's changes.
   */
  #files = new Map<string, VersionedFile<BrowserRecord>>()

  async get(folder: string): Promise<WithProblem<BrowserRecord>> {
    const { value = EMPTY_RECORD, problem } = await this.#file(folder).read()
    return { ...value, problem }
  }

  async setTabs(folder: string, input: unknown): Promise<BrowserRecord> {
    const given = asRecord(input)
    const tabs = parseTabs(given.tabs)
    if (!tabs)
      throw new BrowserStoreError(
        `Tabs need an id and a web address or none, at most ${BROWSER_MAX_TABS} of them.`,
      )
    // An `active` that names none of the given tabs becomes undefined, which JSON leaves out.
    const active = tabs.find(({ id }) => id === given.active)?.id
    // The visits come from the record as it is when this change gets its turn, so a visit queued
    // before it isn't lost.
    return await this.#file(folder).update(({ visits } = EMPTY_RECORD) => ({ tabs, active, visits }))
  }

  async visit(folder: string, address: unknown, title: unknown) {
    const url = visitedUrl(address)
    // Starting from the empty record lets a project's first visit create the file.
    await this.#file(folder).update((record = EMPTY_RECORD) => ({
      ...record,
      visits: withVisit(record.visits, url, cutTitle(title)),
    }))
  }

  async clearVisits(folder: string) {
    // Handing back the same record, or undefined without a file, tells `update` that there is
    // nothing to write.
    await this.#file(folder).update((record) => (record?.visits.length ? { ...record, visits: [] } : record))
  }

  async forget(folder: string, address: unknown) {
    const url = visitedUrl(address)
    await this.#file(folder).update((record) =>
      record?.visits.some((visit) => visit.url === url)
        ? { ...record, visits: record.visits.filter((visit) => visit.url !== url) }
        : record,
    )
  }

  /**
   * Lookup and insertion have no await between them, so two simultaneous calls for a new folder
   * share one instance.
   */
  #file(folder: string) {
    const file = this.#files.get(folder) ?? new VersionedFile(join(folder, 'browser.json'), parseRecord)
    this.#files.set(folder, file)
    return file
  }
}

function visitedUrl(url: unknown) {
  if (typeof url !== 'string' || !isBrowserUrl(url))
    throw new BrowserStoreError('A visit needs a web address.')
  return url
}
