/*
 * Holds the rules for browser data, whether it comes from a client or from disk. A schema check
 * decides if the input fits, and the parsers for settings and tabs then build new objects from the
 * fields they know. Each parser returns `undefined` for a refusal and leaves the error to its
 * caller.
 */
import { Type } from 'typebox'
import { isBrowserUrl } from '#shared/core/browser-url.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import type { BrowserRecord, BrowserSettings, SavedTab } from '#shared/game/api.ts'
import {
  BROWSER_MAX_HIDDEN_PLUGIN_SHORTCUTS,
  BROWSER_MAX_SHORTCUTS,
  BROWSER_MAX_TABS,
  BROWSER_MAX_VISITS,
  BROWSER_SEARCH_ENGINES,
} from '#shared/game/browser.ts'
import { isPluginId } from '#shared/plugins/plugin-id.ts'

const MAX_TITLE_LENGTH = 300

const text = (isValid: (value: string) => boolean) => Type.Refine(Type.String(), isValid)

const checkSettings = jsonCheck(
  Type.Object({
    shortcuts: Type.Array(
      Type.Object({
        title: text((title) => title.trim() !== '' && title.length <= MAX_TITLE_LENGTH),
        url: text(isBrowserUrl),
      }),
      { maxItems: BROWSER_MAX_SHORTCUTS },
    ),
    hiddenPluginShortcuts: Type.Optional(
      Type.Array(text(isPluginShortcutKey), { maxItems: BROWSER_MAX_HIDDEN_PLUGIN_SHORTCUTS }),
    ),
    searchEngine: Type.Enum(BROWSER_SEARCH_ENGINES),
  }),
)
/**
 * A title may be of any type here, since `cutTitle` later turns whatever isn't a string into an
 * empty one. An empty address stands for a tab without a page.
 */
const checkTabs = jsonCheck(
  Type.Array(
    Type.Object({
      id: Type.String({ pattern: '^[\\w-]{1,100}$' }),
      url: text((url) => url === '' || isBrowserUrl(url)),
      title: Type.Optional(Type.Unknown()),
    }),
    { maxItems: BROWSER_MAX_TABS },
  ),
)
/**
 * `tabs` is left open because `parseRecord` passes it to `parseTabs`, which keeps one set of tab
 * rules for files and requests.
 */
const checkRecord = jsonCheck(
  Type.Object({
    tabs: Type.Unknown(),
    active: Type.Optional(Type.Unknown()),
    visits: Type.Array(
      Type.Object({
        url: text(isBrowserUrl),
        title: Type.String(),
        count: Type.Integer({ minimum: 1 }),
        last: Type.String(),
      }),
      { maxItems: BROWSER_MAX_VISITS },
    ),
  }),
)

export function parseSettings(input: unknown): BrowserSettings | undefined {
  const { value } = checkSettings(input)
  // A set built from undefined is empty, so absent hidden shortcuts become an empty list. Repeated
  // keys keep their first position.
  return (
    value && {
      shortcuts: value.shortcuts.map(({ title, url }) => ({ title: title.trim(), url })),
      hiddenPluginShortcuts: [...new Set(value.hiddenPluginShortcuts)],
      searchEngine: value.searchEngine,
    }
  )
}

export function parseTabs(input: unknown): SavedTab[] | undefined {
  const tabs = checkTabs(input).value
  // The set counts distinct ids: two tabs with the id `a` give 1, which is less than 2, so the
  // whole list is refused.
  if (!tabs || new Set(tabs.map(({ id }) => id)).size < tabs.length) return undefined
  return tabs.map(({ id, url, title }) => ({ id, url, title: cutTitle(title) }))
}

export function parseRecord(input: unknown): BrowserRecord | undefined {
  const { value } = checkRecord(input)
  const tabs = parseTabs(value?.tabs)
  if (!value || !tabs) return undefined
  // An `active` of the wrong type is dropped and doesn't make the file unreadable.
  return { tabs, active: typeof value.active === 'string' ? value.active : undefined, visits: value.visits }
}

/**
 * Shortens where the settings refuse: a tab title of 400 characters keeps its first 300, while a
 * shortcut title of 301 fails the check.
 */
export function cutTitle(title: unknown): string {
  return typeof title === 'string' ? title.slice(0, MAX_TITLE_LENGTH) : ''
}

function isPluginShortcutKey(key: string) {
  const space = key.indexOf(' ')
  return space > 0 && isPluginId(key.slice(0, space)) && isBrowserUrl(key.slice(space + 1))
}
