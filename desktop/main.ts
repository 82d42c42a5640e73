import { recordConsole, recordUncaughtErrors } from './logs/log-lines.ts'
import { ignoreBrokenStdio, openShellLogs } from './logs/shell-logs.ts'
import type { Platform } from './platform/index.ts'
import { initializeCrashReporting, readCrashReportAddress } from './preferences/crash-reporting.ts'
import { Shell } from './shell.ts'

/** All that must happen before the platform is ready; `start` the shell next. `undefined` when the process ends instead. */
export async function loadShell(platform: Platform): Promise<Shell | undefined> {
  const { application } = platform
  const { folders } = application
  try {
    if (!(await application.takeInstanceLock())) {
      application.quit()
      return undefined
    }
    const usageData = await initializeCrashReporting(platform, readCrashReportAddress(application))
    ignoreBrokenStdio()
    const logs = openShellLogs(folders.logs)
    recordConsole(logs.main)
    recordUncaughtErrors(logs.main)
    return new Shell(platform, logs, usageData)
  } catch (error) {
    // One with a cause was written for the person, who needs no stack trace.
    console.error(error instanceof Error && error.cause ? error.message : error)
    application.exit(1)
    return undefined
  }
}
