import { chromium, type Browser } from 'playwright-core'
import { findBrowser, findOnPath } from '../../desktop/platform/chromium/find-program.ts'

const DISABLED_FEATURES = [
  // Every context would load the address bar's popups, which costs three seconds of CPU.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  // Chromium reads only the last list of features, so Playwright's own are repeated.
  'AimEnabled',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsFirstBalancedModeAutoEnable',
  'HttpsUpgrades',
  'LensOverlay',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'PaintHolding',
  'PreconnectToSearch',
  'SuppressFullscreenFromUnfocusedView',
  'ThirdPartyStoragePartitioning',
]

export function launchChromium({
  args = [],
  disabledFeatures = [],
}: { args?: string[]; disabledFeatures?: string[] } = {}): Promise<Browser> {
  // Chromium without its own interface takes a third less CPU.
  const headlessShell = findOnPath('chromium-headless-shell', process.env)
  return chromium.launch({
    executablePath: process.env.CHROMIUM_PATH || headlessShell || findBrowser(process.env),
    args: [
      '--no-sandbox',
      '--site-per-process', // as the full browser does by itself: a frozen plugin page leaves the window alone
      `--disable-features=${[...DISABLED_FEATURES, ...disabledFeatures].join()}`,
      ...args,
    ],
  })
}
