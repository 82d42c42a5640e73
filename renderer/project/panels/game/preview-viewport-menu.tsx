import { isBuiltinPreviewViewport } from '#shared/core/contracts.ts'
import { t } from '../../../i18n/translate.ts'
import { MonitorIcon, PhoneIcon, TabletIcon } from '../../../ui/icons/icon-set.tsx'
import type { MenuItem } from '../../../ui/overlays/menu.tsx'
import '../texts.ts'
import { offeredViewports, viewportLabel, type Viewport } from './preview-devices.ts'
import type { PreviewContributions, PreviewView } from './use-preview-view.ts'

/** The sizes, colour filters and gamepad maps of the game's view. */
export function previewViewportMenu(view: PreviewView, offered: PreviewContributions): MenuItem[] {
  const { devices, filters, inputMaps } = offered
  return [
    { heading: t('workspace.viewportLabel') },
    ...offeredViewports(devices).map((viewport) => ({
      label: viewportLabel(viewport),
      icon: <ViewportIcon viewport={viewport} />,
      radio: true,
      checked: viewport.id === view.viewport.id,
      onSelect: () => view.setViewport(viewport.id),
    })),
    ...radioGroup(
      t('workspace.filterLabel'),
      t('workspace.noFilter'),
      filters,
      view.filter?.id,
      view.setFilter,
    ),
    ...radioGroup(
      t('workspace.gamepadLabel'),
      t('workspace.noGamepad'),
      inputMaps,
      view.inputMap.id,
      view.inputMap.choose,
    ),
  ]
}

function radioGroup(
  heading: string,
  none: string,
  options: readonly { id: string; title: string }[],
  chosen: string | undefined,
  choose: (id: string | undefined) => void,
): MenuItem[] {
  if (options.length === 0) return []
  const entries = [{ id: undefined, title: none }, ...options]
  return [
    { heading },
    ...entries.map(({ id, title }) => ({
      label: title,
      radio: true,
      checked: id === chosen,
      onSelect: () => choose(id),
    })),
  ]
}

function ViewportIcon({ viewport: { id, device } }: { viewport: Viewport }) {
  if (id === 'fit') return <MonitorIcon />
  if (id === 'tablet') return <TabletIcon />
  const isWide = isBuiltinPreviewViewport(id)
    ? id === 'mobile-landscape'
    : device !== undefined && device.width > device.height
  return <PhoneIcon style={isWide ? { rotate: '90deg' } : undefined} />
}
