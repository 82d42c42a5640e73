/*
 * Turns a value of unknown shape into a diagnostic, built anew from the fields checked here. Other
 * properties, such as a client or path that the page sends along, are dropped.
 */
import { isRecord } from '#shared/core/record.ts'
import type { PreviewDiagnostic } from './preview-state.ts'

export const MAX_PREVIEW_DIAGNOSTIC_LENGTH = 8192

/**
 * `satisfies` catches a misspelt kind, but not one that is missing from this list.
 */
const KINDS: readonly unknown[] = ['compile', 'runtime', 'load'] satisfies PreviewDiagnostic['kind'][]

/** A problem as a page reports it, or `undefined` when it isn't one. */
export function previewDiagnostic(value: unknown): PreviewDiagnostic | undefined {
  if (!isRecord(value)) return undefined
  const { kind, message, script } = value
  if (!KINDS.includes(kind) || typeof message !== 'string' || !message.trim()) return undefined
  return {
    kind: kind as PreviewDiagnostic['kind'],
    message: message.slice(0, MAX_PREVIEW_DIAGNOSTIC_LENGTH),
    ...(typeof script === 'string' && {
      knownError: {
        code: 'script_missing',
        values: { script: script.slice(0, MAX_PREVIEW_DIAGNOSTIC_LENGTH) },
      },
    }),
  }
}
