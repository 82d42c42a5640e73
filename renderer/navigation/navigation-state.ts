import { t } from '../i18n/translate.ts'
import './texts.ts'
import {
  pageRoute,
  parseHashRoute,
  pluginRoute,
  pluginsTabRoute,
  projectsRoute,
  settingsRoute,
  type AppRoute,
} from './hash-routes.ts'

/** What a history entry of the main window carries. */
export type HistoryState = Record<string, unknown>

interface ReturnRecord {
  hash: string
  state: HistoryState
}

export interface NavigationState {
  hash: string
  /** Parsed from the address as given; the canonical address may hold less. */
  route: AppRoute
  state: HistoryState
  /** Whether it was resolved since the last change of the address. */
  read: boolean
}

interface WindowAddress {
  hash: string
  state: unknown
  replace: (state: HistoryState, hash: string) => void
}

export function initialNavigation({ hash, state }: Pick<WindowAddress, 'hash' | 'state'>): NavigationState {
  return { hash, route: parseHashRoute(hash), state: asHistoryState(state), read: false }
}

/** Reads the window's address, makes it canonical, and writes into its history entry where back leads. */
export function resolveNavigation(previous: NavigationState, address: WindowAddress): NavigationState {
  const given = asHistoryState(address.state)
  const keepsRoute = previous.route.page === 'plugins' || previous.route.page === 'settings'
  if (previous.read && keepsRoute && address.hash === previous.hash) return { ...previous, state: given }

  const route = parseHashRoute(address.hash)
  const hash = canonicalHash(route, address.hash)
  const missing = missingReturnTarget(route, given, previous)
  const state = { ...given, ...missing }
  if (missing || hash !== address.hash) address.replace(state, hash)
  return { hash, route, state, read: true }
}

function canonicalHash(route: AppRoute, hash: string) {
  if (route.page === 'plugins') return canonicalPluginsHash(route)
  if (route.page === 'settings' && route.kind) return settingsRoute(route.section, route.agent)
  return hash
}

function missingReturnTarget(route: AppRoute, state: HistoryState, previous: NavigationState) {
  if (route.page === 'project' && !validReturnHash(state.projectReturnTo)) {
    return { projectReturnTo: backTargetFrom(previous) }
  }
  if (route.page === 'settings' && !isReturnRecord(state.settingsReturnTo)) {
    return { settingsReturnTo: settingsReturnFrom(previous) }
  }
  return undefined
}

function settingsReturnFrom({ hash, route, state }: NavigationState): ReturnRecord {
  if (route.page !== 'settings') return { hash: hash || '#/', state }
  return isReturnRecord(state.settingsReturnTo) ? state.settingsReturnTo : { hash: '#/', state: {} }
}

/** Where the back button of a project leads that is opened from here. It never leads to another project. */
export function backTargetFrom({
  hash,
  route,
  state,
}: Pick<NavigationState, 'hash' | 'route' | 'state'>): string {
  if (route.page === 'settings' && isReturnRecord(state.settingsReturnTo)) {
    const before = state.settingsReturnTo
    return backTargetFrom({ ...before, route: parseHashRoute(before.hash) })
  }
  if (route.page === 'project') return projectBackTarget(state)
  return validReturnHash(hash || '#/') ?? projectsRoute()
}

export function projectBackTarget({ projectReturnTo }: HistoryState): string {
  return validReturnHash(projectReturnTo) ?? projectsRoute()
}

export function isReturnRecord(value: unknown): value is ReturnRecord {
  if (typeof value !== 'object' || value === null) return false
  const { hash, state } = value as Partial<ReturnRecord>
  return typeof hash === 'string' && hash.startsWith('#/') && typeof state === 'object' && state !== null
}

/** The address to go back to, or `undefined` for one that no back button may lead to. */
export function validReturnHash(value: unknown): string | undefined {
  if (typeof value !== 'string' || !value.startsWith('#/')) return undefined
  const route = parseHashRoute(value)
  switch (route.page) {
    case 'project':
    case 'plugin-builder':
      return undefined
    case 'home': // other addresses only fell back to Home
      return value === '#/' || value === '#/home' ? value : undefined
    case 'plugins':
      return canonicalPluginsHash(route)
    case 'settings':
      return settingsRoute(route.section, route.agent)
    default:
      return value
  }
}

export function canonicalPluginsHash({ pluginId, tab }: Extract<AppRoute, { page: 'plugins' }>): string {
  if (pluginId) return pluginRoute(pluginId, tab === 'discover' ? undefined : tab)
  return tab ? pluginsTabRoute(tab) : pageRoute('plugins')
}

const PAGE_LABELS: Partial<Record<AppRoute['page'], string>> = {
  home: 'sidebar.home',
  community: 'sidebar.community',
  game: 'community.game',
  skills: 'sidebar.skills',
  plugins: 'sidebar.plugins',
  settings: 'common.settings',
}

export function backPageLabel(hash: string): string {
  return t(PAGE_LABELS[parseHashRoute(hash).page] ?? 'sidebar.projects')
}

function asHistoryState(state: unknown): HistoryState {
  return typeof state === 'object' && state !== null && !Array.isArray(state) ? (state as HistoryState) : {}
}
