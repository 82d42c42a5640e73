/*
 * Turns requested run settings into changes that the registry can save, or refuses them with a
 * `ProjectWorkspaceError`. Checks that need only the project and the request come first; the
 * workspace is resolved after they pass, and only for a project with a Web preview. The resolved
 * workspace goes back to the caller beside the changes.
 */
import { isPreviewViewport, PROJECT_PACKAGE_MANAGERS } from '#shared/core/contracts.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import { PREVIEW_SETTING_KEYS, validatePreviewSettings } from '#shared/preview/preview-settings.ts'
import type { RunSettings } from '#shared/projects/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { buildsWebPreview, isWebRuntimeProjectType } from '#shared/projects/project-runtime.ts'
import { ProjectWorkspaceError } from '../errors.ts'
import { unlessDefault } from '../records/metadata.ts'
import {
  isValidStartupDirectory,
  normalizePreviewPath,
  normalizeStartupDirectory,
  normalizeStartupScript,
  resolvePreviewWorkspace,
  type PreviewWorkspace,
} from '../startup-folder.ts'
import type { ProjectChanges } from './registry.ts'

/** Checks run settings against the project and its folder, and returns what to save. Writes nothing. */
export async function checkRunSettings(
  project: ProjectRecord,
  settings: RunSettings,
): Promise<{ changes: ProjectChanges; workspace?: PreviewWorkspace }> {
  const { type, pluginType } = project
  const isGeneral = type === 'general'
  refuseUnless(
    isWebRuntimeProjectType(type) || buildsWebPreview(project),
    'Run settings require a Web Game or General Game project',
  )
  refuseUnless(
    isGeneral || settings.webPreviewEnabled === undefined,
    'Only General Game projects have a Web preview switch',
  )
  // `null` has to be refused here: the `??` chain below would otherwise take it for an omitted
  // switch and use the stored value.
  refuseUnless(
    ['boolean', 'undefined'].includes(typeof settings.webPreviewEnabled),
    'Web preview enabled must be a boolean',
  )
  checkPreviewSettings(settings)

  // An omitted switch keeps the stored choice: stored `true` with no new value gives `true`, while
  // a sent `false` wins over it. Other project types count as having a Web preview whatever is
  // stored.
  const hasWebPreview = !isGeneral || (settings.webPreviewEnabled ?? project.webPreviewEnabled ?? false)
  // A general project with a native plugin preview still passes while its switch is off.
  refuseUnless(!hasWebPreview || pluginType?.preview !== 'native', 'This project uses its plugin preview')

  const { packageManager, previewViewport } = settings
  const startupScript = normalizeStartupScript(settings.startupScript)
  const previewPath = normalizePreviewPath(settings.previewPath)
  refuseUnless(
    isValidStartupDirectory(settings.startupDirectory),
    'Startup directory must be a relative path inside the project workspace',
  )
  refuseUnless(startupScript, 'Startup script must be a package.json script name')
  refuseUnless(previewPath, 'Preview route must be a local path')
  refuseUnless(isPreviewViewport(previewViewport), 'Preview device preset is not supported')
  refuseUnless(
    packageManager === undefined || PROJECT_PACKAGE_MANAGERS.includes(packageManager),
    'Package manager is not supported',
  )

  // Each key is present even when the request omits it, so its `undefined` removes the stored
  // value on saving instead of leaving it.
  const preview = Object.fromEntries(PREVIEW_SETTING_KEYS.map((key) => [key, settings[key]]))
  const startupDirectory = normalizeStartupDirectory(settings.startupDirectory) ?? '.'
  const workspace = hasWebPreview
    ? await resolvePreviewWorkspace({
        ...preview,
        workspacePath: project.workspacePath,
        startupDirectory,
        startupScript,
      })
    : undefined

  // The directory that was resolved takes precedence over the requested one, which is kept when
  // there is no Web preview. An omitted package manager clears the stored one.
  const changes: ProjectChanges = {
    ...preview,
    startupDirectory: unlessDefault('.', workspace?.relativePath ?? startupDirectory),
    startupScript: unlessDefault('dev', startupScript),
    packageManager,
    previewPath: unlessDefault('/', previewPath),
    previewViewport: unlessDefault('fit', previewViewport),
    ...(isGeneral && { webPreviewEnabled: hasWebPreview }),
    updatedAt: new Date().toISOString(),
  }
  return { changes, workspace }
}

/**
 * Rethrows a validation failure as the same error type as the other refusals, keeping its message.
 */
function checkPreviewSettings(settings: RunSettings) {
  try {
    validatePreviewSettings(settings)
  } catch (error) {
    throw new ProjectWorkspaceError(errorMessage(error))
  }
}

/**
 * The assertion also narrows types, so later code can use the script and route as present. An
 * empty string is refused like a missing value.
 */
function refuseUnless(condition: unknown, message: string): asserts condition {
  if (!condition) throw new ProjectWorkspaceError(message)
}
