import { asRecord } from '#shared/core/record.ts'
import { PLUGIN_UI_MAJORS, PLUGIN_UI_PREVIEW_MAJORS } from '../pages/component-versions.ts'
import { isNewerPluginVersion, lowestVersionOf, satisfiesVersionRange } from '../plugin-version.ts'
import { PLUGIN_HOST_API_VERSION } from './index.ts'

/** Why this version can't run a plugin, and who has to act. */
export interface PluginFix {
  fix: 'update-app' | 'update-plugin'
  message: string
}

/** Reads only `engines`, so it also answers for a manifest that fails validation. */
export function pluginApiIssue(
  manifest: unknown,
  hostVersion = PLUGIN_HOST_API_VERSION,
): PluginFix | undefined {
  const range = asRecord(asRecord(manifest).engines)['brivalto-api']
  if (typeof range !== 'string') return undefined
  const lowest = lowestVersionOf(range)
  if (!lowest || satisfiesVersionRange(hostVersion, range)) return undefined
  const reason = `plugin API ${range}, and this version has ${hostVersion}`
  return isNewerPluginVersion(lowest, hostVersion) ? updateApp(reason) : updatePlugin(reason)
}

export function pluginUiIssue(
  { ui }: { ui?: { major?: number; preview?: boolean } },
  served = PLUGIN_UI_MAJORS,
  inPreview = PLUGIN_UI_PREVIEW_MAJORS,
): (Partial<PluginFix> & { message: string }) | undefined {
  if (ui?.major === undefined) return undefined
  const { major, preview } = ui
  if (served.includes(String(major))) {
    if (preview || !inPreview.has(String(major))) return undefined
    return { message: `Page components ${major} are in preview, so ui.preview must be true to use them` }
  }
  const reason = `its pages use page components ${major}`
  return major > Math.max(0, ...served.map(Number))
    ? updateApp(reason)
    : updatePlugin(`${reason}, which it no longer has`)
}

function updateApp(reason: string): PluginFix {
  return {
    fix: 'update-app',
    message: `This plugin needs a newer version of Brivalto: ${reason}. Update Brivalto to use it.`,
  }
}

function updatePlugin(reason: string): PluginFix {
  return {
    fix: 'update-plugin',
    message: `This plugin was made for an older version of Brivalto: ${reason}. Its author needs to update it.`,
  }
}
