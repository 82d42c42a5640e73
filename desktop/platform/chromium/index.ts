import { spawn } from 'node:child_process'
import { hash } from 'node:crypto'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, relative } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'
import { gatedTransport, NO_PERSONAL_DATA, setEnabled, usageDataIntegration } from '../crash-reporter.ts'
import type { Application, Platform } from '../index.ts'
import { NodeApplication } from './application.ts'
import type { BrowserSetup } from './browser.ts'
import { findBrowser } from './find-program.ts'
import { folderChooser } from './folder-chooser.ts'
import { pageNotifications } from './notifications.ts'
import { ChromiumPartitions } from './partitions.ts'
import { createSystem, openInPersonsRun } from './system.ts'
import { tabCapture } from './tab-capture.ts'
import { startLastingWebHost, type LastingWebHost } from './web-host.ts'
import { ChromiumWebTabs } from './web-tabs/index.ts'
import { ChromiumWindows } from './windows.ts'

const NO_BROWSER = 'No Chrome, Edge, Chromium or Brave was found.'

/** A Node process with an installed browser for its windows. Without a browser or a display there is the plain tab. */
export function createChromiumPlatform(environment: Application['environment']): Platform {
  const application = new NodeApplication(environment, async () => {
    await Promise.all([windows?.close(), partitions?.close(), webTabs?.close()])
    host?.close()
  })
  const { root, userData, logs } = application.folders
  const executable = findBrowser(environment)
  const macBrowser = executable?.match(/^(.+\.app)\/Contents\/MacOS\//)?.[1]
  const system = createSystem(environment, logs, macBrowser)
  const profiles = profilesFolder(userData, executable)
  const hasDisplay =
    !environment.CI &&
    (process.platform !== 'linux' || Boolean(environment.DISPLAY || environment.WAYLAND_DISPLAY))
  const warn = (error: unknown) => console.warn(`Could not open the browser: ${errorMessage(error)}`)
  const openElsewhere = (url: string) => system.openExternal(url).catch(warn)
  const setup: BrowserSetup | undefined = executable
    ? {
        executable,
        environment,
        proxy: { mode: 'direct' },
        passLinkOn: macBrowser ? (url) => void openInPersonsRun(macBrowser, url).catch(warn) : undefined,
      }
    : undefined
  const windows =
    setup && hasDisplay
      ? new ChromiumWindows({
          setup,
          profile: join(profiles, 'window-profile'),
          flags: () => interfaceAddress(host),
          chooseFolder: folderChooser(environment),
          openElsewhere: (url) => void openElsewhere(url),
          onAllClosed: () => application.emit('all-windows-closed'),
          onLost: (reason) => application.emit('windows-lost', reason),
        })
      : undefined
  const partitions = setup && new ChromiumPartitions(setup, join(profiles, 'partitions'), windows)
  const webTabs =
    setup && windows && new ChromiumWebTabs(setup, join(profiles, 'partitions', 'brivalto-browser'))
  let host: LastingWebHost | undefined

  return {
    os: process.platform,
    application,
    system,
    windows,
    partitions,
    webTabs,
    capture: setup && tabCapture(),
    notifications: windows && pageNotifications(() => windows.notifier()),
    network: {
      async setProxy({ config }) {
        if (setup) setup.proxy = config // a browser takes it when it starts, and asks the person for a password itself
      },
    },
    async serveInterface(runtime) {
      host = await startLastingWebHost({ folder: join(root, 'dist', 'renderer'), runtime }, userData)
      const { origin: servedAt, lastingOrigin } = host
      const origin = windows ? lastingOrigin : servedAt
      const pageUrl = (fileName: string) => {
        if (fileName === 'game-recorder.html') return `${servedAt}/${fileName}` // also opens in the hidden browser
        return `${origin}/${fileName === 'index.html' ? '' : fileName}`
      }
      return { pageUrl, origin, frameAncestor: origin, isDevelopment: false, built: buildInterface(root) }
    },
    async showInTab(reason = hasDisplay ? NO_BROWSER : undefined) {
      if (reason)
        console.warn(`${reason} Brivalto has no window of its own, and opens in a browser tab instead.`)
      // Not through the console, which is copied into the log: the address holds the key.
      process.stdout.write(`\nBrivalto is open at ${host!.url}\nPress Ctrl+C to close it.\n`)
      if (hasDisplay) void openElsewhere(host!.singleUseUrl())
    },
    async startCrashReporter(dsn, isAllowed) {
      const Sentry = await import('@sentry/node')
      const client = Sentry.init({
        dsn,
        release: `brivalto@${application.version}`,
        ...NO_PERSONAL_DATA,
        integrations: (defaults) => [usageDataIntegration(isAllowed), ...defaults],
        transport: (options) => gatedTransport(Sentry.makeNodeTransport(options), isAllowed),
      })
      return { setEnabled: (enabled) => setEnabled(client, enabled) }
    },
  }
}

/** Chromium as a snap, which is Ubuntu's, may not write into the hidden folders of the home folder. */
function profilesFolder(userData: string, executable = '') {
  const isSnap = /^\/snap\/|\/chromium-browser$/.test(executable) && existsSync('/snap/bin/chromium')
  if (!isSnap || !/^\.\w/.test(relative(homedir(), userData))) return userData
  return join(homedir(), 'snap/chromium/common', `brivalto-${hash('sha256', userData).slice(0, 16)}`)
}

/** Lets a window find the interface at the origin that its drafts and preferences belong to, also on another port. */
function interfaceAddress({ origin, lastingOrigin }: Partial<LastingWebHost> = {}) {
  if (!origin || !lastingOrigin || origin === lastingOrigin) return []
  const [usual, current] = [new URL(lastingOrigin), new URL(origin)]
  // Notifications come from a page of the other name.
  const rules = [usual.host, `localhost:${usual.port}`].map((host) => `MAP ${host} ${current.host}`)
  return [`--host-resolver-rules=${rules.join(', ')}`]
}

async function buildInterface(root: string) {
  const builder = spawn(process.execPath, [join(root, 'scripts', 'build-interface.ts')], {
    stdio: ['ignore', 'inherit', 'inherit'],
    windowsHide: true,
  })
  const [code] = await once(builder, 'exit')
  if (code !== 0) throw new Error('The interface could not be built from its sources.')
}
