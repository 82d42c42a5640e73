import { readFile } from 'node:fs/promises'
import { MAX_PREVIEW_DIAGNOSTIC_LENGTH } from '#shared/preview/preview-diagnostics.ts'
import {
  ALIVE_INTERVAL,
  LEAVE_GAME_KEY,
  LEAVE_GAME_MESSAGE,
  PAGE_ALIVE_MESSAGE,
  PAGE_LEFT_MESSAGE,
} from '#shared/preview/preview-page.ts'
import { DEFAULT_CLIENT } from './page-diagnostics.ts'
import type { PageContext } from './pages.ts'

/** The one address that the proxy answers itself; every other one is the game's. */
export const BRIDGE_PATH = '/__brivalto_preview_bridge__.js'

const MODULES = [
  'connection',
  'cookies',
  'errors',
  'frame-limits',
  'gamepad',
  'history',
  'picking',
  'tuning',
  'start',
]

/** Taken before the game's scripts run: one may have a class `Map` or a variable `history` of its own. */
const BROWSER_NAMES = [
  'Boolean',
  'CSS',
  'Element',
  'JSON',
  'KeyboardEvent',
  'Map',
  'Number',
  'Object',
  'Set',
  'String',
  'URL',
  'history',
  'parent',
]

export type PageBridge = (page: number, context: PageContext | undefined) => string

let bridge: Promise<PageBridge> | undefined

/** Bundles the bridge's modules once, and returns a function that makes each page's script. */
export function loadPageBridge(): Promise<PageBridge> {
  return (bridge ??= joinModules().then(
    (code) => (page, context) => previewBridgeScript(code, page, context),
  ))
}

function previewBridgeScript(code: string, page: number, context: PageContext | undefined) {
  const settings = {
    limit: MAX_PREVIEW_DIAGNOSTIC_LENGTH,
    bridgePath: BRIDGE_PATH,
    endpoint: `${BRIDGE_PATH}?document=${page}`,
    client: context?.client ?? DEFAULT_CLIENT,
    source: context?.source ?? 'external',
    reload: context?.reload,
    leftMessage: PAGE_LEFT_MESSAGE,
    alive: { message: PAGE_ALIVE_MESSAGE, interval: ALIVE_INTERVAL },
    leaveKey: { key: LEAVE_GAME_KEY, message: LEAVE_GAME_MESSAGE },
  }
  return `(() => {\n'use strict'\nconst { ${BROWSER_NAMES.join(', ')} } = window\n${code}\nstartBridge(${JSON.stringify(settings)})\n})()\n`
}

/** The bridge must run before the game's scripts, so it can't be an ES module: those are deferred. */
async function joinModules() {
  const texts = await Promise.all(
    MODULES.map((name) => readFile(new URL(`page-bridge/${name}.js`, import.meta.url), 'utf8')),
  )
  return texts.map(wrapModule).join('\n')
}

/** Only what a module exports reaches the others. */
function wrapModule(text: string) {
  const exported = Array.from(text.matchAll(/^export function (\w+)/gm), ([, name]) => name).join(', ')
  const code = text.replace(/^import .*\n|^export /gm, '')
  return `const { ${exported} } = (() => {\n${code}\nreturn { ${exported} }\n})()`
}
