/*
 * Converts between a project's stored run settings and the plain values that a form can edit.
 * runSettingsFields fills in defaults for whatever the record leaves out. On the way back,
 * runSettingsFromForm lays the startup fields of the chosen mode over the stored settings, and
 * savedRunSettings adds the remaining fields for a save. Script arguments that aren't valid JSON
 * make both of these throw.
 */
import type { ProjectPackageManager } from '#shared/core/contracts.ts'
import { previewSettings, type PreviewMode } from '#shared/preview/preview-settings.ts'
import type { RunSettings } from '#shared/projects/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { supportsWebPreview } from '#shared/projects/project-runtime.ts'
import { t } from '../../../i18n/translate.ts'
import '../texts.ts'

/** The run settings as they are edited. */
export interface RunSettingsFields {
  webPreview: boolean
  automatic: boolean
  directory: string
  mode: PreviewMode
  command: string
  script: string
  packageManager: ProjectPackageManager | 'auto'
  /**
   * Text, so that the input can be empty. Empty means that no port is set.
   */
  port: string
  /** A JSON list. */
  arguments: string
  route: string
  viewport: string
  /**
   * 0 keeps the preview running.
   */
  idleMinutes: number
}

/**
 * A missing previewAutoStart counts as on; only an explicit false turns it off. A stored port 5173
 * becomes "5173", and a stored argument list becomes its JSON text.
 */
export function runSettingsFields(project: ProjectRecord): RunSettingsFields {
  return {
    webPreview: supportsWebPreview(project),
    automatic: project.previewAutoStart !== false,
    directory: project.startupDirectory ?? '.',
    mode: project.previewMode ?? 'auto',
    command: project.previewCommand ?? '',
    script: project.startupScript ?? 'dev',
    packageManager: project.packageManager ?? 'auto',
    port: project.previewPort === undefined ? '' : String(project.previewPort),
    arguments: project.previewArguments ? JSON.stringify(project.previewArguments) : '',
    route: project.previewPath ?? '/',
    viewport: project.previewViewport ?? 'fit',
    idleMinutes: project.previewIdleMinutes ?? 1,
  }
}

/** The run settings from these fields. Settings without a field in the current mode keep their stored values. */
export function runSettingsFromForm(project: ProjectRecord, fields: RunSettingsFields): RunSettings {
  // The base for both results. It comes from the record alone, so edits don't leak into settings
  // that the current mode doesn't use.
  const stored: RunSettings = {
    ...previewSettings(project),
    startupDirectory: project.startupDirectory ?? '.',
    startupScript: project.startupScript ?? 'dev',
    packageManager: project.packageManager,
    previewPath: project.previewPath ?? '/',
    previewViewport: project.previewViewport ?? 'fit',
  }
  if (!fields.webPreview) return stored

  const { mode, packageManager } = fields
  const usesScript = mode === 'auto' || mode === 'script'
  // A condition that is false spreads nothing and leaves the stored value. A key set to undefined
  // does override it, which is how "auto", an empty port or empty arguments clear an earlier
  // choice. Blank directory and script fall back to "." and "dev".
  return {
    ...stored,
    startupDirectory: fields.directory.trim() || '.',
    previewMode: mode,
    ...(usesScript && {
      startupScript: fields.script.trim() || 'dev',
      packageManager: packageManager === 'auto' ? undefined : packageManager,
      previewArguments: fields.arguments.trim() ? parseArguments(fields.arguments) : undefined,
    }),
    ...(mode === 'command' && { previewCommand: fields.command.trim() }),
    ...(mode !== 'static' && { previewPort: fields.port.trim() ? Number(fields.port) : undefined }),
  }
}

/** All that the form saves. */
export function savedRunSettings(project: ProjectRecord, fields: RunSettingsFields): RunSettings {
  // With the web preview off, the edits to the other fields are dropped and the stored settings
  // are sent back. For a general project the switch itself is still saved.
  return {
    ...runSettingsFromForm(project, fields),
    ...(fields.webPreview && {
      previewAutoStart: fields.automatic,
      previewIdleMinutes: fields.idleMinutes,
      previewPath: fields.route.trim() || '/',
      previewViewport: fields.viewport,
    }),
    ...(project.type === 'general' && { webPreviewEnabled: fields.webPreview }),
  }
}

/**
 * Blank text doesn't get here, since the caller turns it into undefined. The parser's own message
 * is replaced with a translated one, because the form shows it to the person.
 */
function parseArguments(text: string): string[] {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error(t('projectSettings.argumentsInvalid'))
  }
}
