import {
  isBuiltinPreviewViewport,
  PREVIEW_VIEWPORTS,
  type BuiltinPreviewViewport,
} from '#shared/core/contracts.ts'
import type { PreviewColorFilter } from '#shared/preview/preview-filter.ts'
import type { GamepadKeyMap } from '#shared/preview/preview-input.ts'
import { t } from '../../../i18n/translate.ts'
import '../texts.ts'

interface PluginContribution {
  /** "publisher/name:id" */
  id: string
  plugin: string
  title: string
}

/** What plugins add to the game panel. */
export interface PreviewDevice extends PluginContribution {
  width: number
  height: number
}
export type PreviewFilter = PluginContribution & PreviewColorFilter
export interface PreviewInputMap extends PluginContribution {
  map: GamepadKeyMap
}

/** The size at which the game is shown: built in, or a plugin's device. */
export type Viewport =
  | { id: BuiltinPreviewViewport; device?: undefined }
  | { id: string; device: PreviewDevice }

const PLAY_WINDOW_SIZES: Record<BuiltinPreviewViewport, { width: number; height: number }> = {
  fit: { width: 1280, height: 720 },
  tablet: { width: 768, height: 1024 },
  mobile: { width: 375, height: 667 },
  'mobile-landscape': { width: 667, height: 375 },
}

/** Falls back when the project names a device whose plugin is gone. */
export function resolvePreviewViewport(id: string, devices: readonly PreviewDevice[]): Viewport {
  if (isBuiltinPreviewViewport(id)) return { id }
  const device = devices.find((each) => each.id === id)
  return device ? { id, device } : { id: 'fit' }
}

export function playWindowSize({ id, device }: Viewport): { width: number; height: number } {
  return device
    ? { width: device.width, height: device.height }
    : PLAY_WINDOW_SIZES[id as BuiltinPreviewViewport]
}

/** All sizes on offer, in the order in which they are shown. */
export function offeredViewports(devices: readonly PreviewDevice[]): Viewport[] {
  return [...PREVIEW_VIEWPORTS.map((id) => ({ id })), ...devices.map((device) => ({ id: device.id, device }))]
}

const VIEWPORT_LABELS: Record<BuiltinPreviewViewport, string> = {
  fit: 'projectSettings.device.fit',
  tablet: 'workspace.viewport.tablet',
  mobile: 'workspace.viewport.mobile',
  'mobile-landscape': 'workspace.viewport.mobileLandscape',
}

export function viewportLabel({ id, device }: Viewport): string {
  return device
    ? t('workspace.viewport.device', { title: device.title, width: device.width, height: device.height })
    : t(VIEWPORT_LABELS[id as BuiltinPreviewViewport])
}
