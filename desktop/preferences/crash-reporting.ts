import { join } from 'node:path'
import type { Application, Platform } from '../platform/index.ts'
import { readDesktopConfig } from '../service/packaged.ts'
import { readSwitch, writePreference } from './preference-file.ts'

export interface UsageData {
  readUsageData(): boolean
  /** With `initialize` a stored choice wins. Returns the preference now in force. */
  updateUsageData(enabled: boolean, initialize: boolean): boolean
}

export function readCrashReportAddress({
  environment,
  folders,
}: Pick<Application, 'environment' | 'folders'>): string | undefined {
  const named = environment.SENTRY_DSN?.trim()
  if (named) return named
  try {
    return folders.resources && readDesktopConfig(folders.resources).sentryDsn
  } catch (error) {
    console.warn("The crash reporter's configuration could not be read; error monitoring is disabled.", error)
    return undefined
  }
}

/** Without an address the reporter's library isn't even loaded. */
export async function initializeCrashReporting(
  platform: Platform,
  address: string | undefined,
): Promise<UsageData> {
  const preference = new UsageDataPreference(join(platform.application.folders.userData, 'usage-data.json'))
  const reporter = address ? await platform.startCrashReporter(address, () => preference.enabled) : undefined
  return {
    readUsageData: () => preference.enabled,
    updateUsageData(enabled, initialize) {
      if (initialize) preference.initialize(enabled)
      else preference.set(enabled)
      reporter?.setEnabled(preference.enabled)
      return preference.enabled
    },
  }
}

/** Off without a file, and with one that can't be read; that one is left for the person to mend. */
export class UsageDataPreference {
  #path: string
  #stored: boolean | undefined
  #problem: Error | undefined

  constructor(path: string) {
    const { stored, problem } = readSwitch(path, 'Unsupported usage data preference')
    this.#path = path
    this.#stored = stored?.enabled
    this.#problem = problem
  }

  get enabled() {
    return this.#stored === true
  }

  /** Takes over the interface's own choice on the first launch. */
  initialize(enabled: boolean) {
    if (this.#stored === undefined && !this.#problem) this.set(enabled)
  }

  set(enabled: boolean) {
    if (this.#problem) throw this.#problem
    if (enabled === this.#stored) return
    writePreference(this.#path, { version: 1, enabled })
    this.#stored = enabled
  }
}
