import {
  BookIcon,
  ChatIcon,
  CodeIcon,
  GalleryIcon,
  GamepadIcon,
  GlobeIcon,
  LayersIcon,
  PlugIcon,
} from '../../ui/icons/icon-set.tsx'
import type { Icon } from '../../ui/icons/icon.tsx'
import type { FixedPanel } from './panel-nodes.ts'

export const PANEL_ICONS: Record<FixedPanel, Icon> = {
  chat: ChatIcon,
  game: GamepadIcon,
  design: BookIcon,
  code: CodeIcon,
  assets: GalleryIcon,
  canvas: LayersIcon,
  plugin: PlugIcon,
  browser: GlobeIcon,
}
