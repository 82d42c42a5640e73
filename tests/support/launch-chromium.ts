import { chromium, type Browser } from 'playwright-core'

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
  return chromium.launch({
    executablePath: process.env.CHROMIUM_PATH ?? '/usr/bin/chromium',
    args: [
      '--no-sandbox',
      `--disable-features=${[...DISABLED_FEATURES, ...disabledFeatures].join()}`,
      ...args,
    ],
  })
}
