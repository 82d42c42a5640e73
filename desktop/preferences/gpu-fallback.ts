import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'
import { isRecord } from '#shared/core/record.ts'
import type { Application, Platform } from '../platform/index.ts'
import { writePreference } from './preference-file.ts'

const GPU_CRASH_LIMIT = 3
const GPU_CRASH_WINDOW_MS = 60_000

/** Relaunches with software rendering when the GPU process keeps crashing. Call it before the platform is ready. */
export function watchGpuCrashes({ gpu, application }: Platform, log: { line(text: string): void }) {
  if (!gpu) return
  const counter = new GpuCrashCounter(gpuFallbackFile(application))
  if (counter.startedWithFallback) gpu.disable()
  let gpuRestartPending = false
  gpu.onProcessGone((exit) => {
    if (!isGpuCrash(exit) || gpuRestartPending) return
    log.line(
      `GPU process gone: ${exit.reason}${exit.exitCode === undefined ? '' : ` (exit ${exit.exitCode})`}`,
    )
    try {
      if (!counter.recordGpuCrash()) return
    } catch (error) {
      // A relaunch would only repeat the crashes.
      return log.line(`Could not save the software-rendering fallback: ${errorMessage(error)}`)
    }
    log.line('The GPU process kept crashing; restarting with software rendering.')
    gpuRestartPending = true
    application.relaunch()
    application.quit()
  })
}

function isGpuCrash({ type, reason }: { type: string; reason: string }) {
  return type === 'GPU' && reason !== 'clean-exit'
}

export class GpuCrashCounter {
  /** Fixed for the launch, even when the flag is cleared meanwhile. */
  readonly startedWithFallback: boolean
  #file: string
  #now: () => number
  #count = 0
  #lastCrash = 0

  constructor(file: string, now = Date.now) {
    this.#file = file
    this.#now = now
    this.startedWithFallback = readGpuFallback(file)
  }

  /** Whether to relaunch with software rendering; the flag is written by then. */
  recordGpuCrash(): boolean {
    if (this.startedWithFallback) return false
    const now = this.#now()
    this.#count = now - this.#lastCrash > GPU_CRASH_WINDOW_MS ? 1 : this.#count + 1
    this.#lastCrash = now
    if (this.#count < GPU_CRASH_LIMIT) return false
    setGpuFallback(this.#file, true)
    return true
  }
}

export function gpuFallbackFile({ folders }: Application): string {
  return join(folders.userData, 'gpu-fallback.json')
}

export function readGpuFallback(file: string): boolean {
  try {
    const flag: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return isRecord(flag) && flag.version === 1 && flag.disabled === true
  } catch {
    return false // a missing or damaged flag must not keep the application from starting
  }
}

export function setGpuFallback(file: string, disabled: boolean) {
  if (disabled) writePreference(file, { version: 1, disabled })
  else rmSync(file, { force: true })
}
