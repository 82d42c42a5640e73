import type { SettingsSection } from '../../navigation/hash-routes.ts'
import {
  GlobeIcon,
  HistoryIcon,
  InfoIcon,
  KeyIcon,
  PaletteIcon,
  PlugIcon,
  ProcessorIcon,
  RouteIcon,
  ServerIcon,
  SettingsIcon,
  UserIcon,
} from '../../ui/icons/icon-set.tsx'
import type { Icon } from '../../ui/icons/icon.tsx'
import './texts.ts'
import '../../navigation/texts.ts'

interface SettingsNavGroup {
  /** The key of its text, like each item's label. */
  heading?: string
  items: { section: SettingsSection; label: string; icon: Icon }[]
}

export const SETTINGS_NAV_GROUPS: SettingsNavGroup[] = [
  {
    items: [
      { section: 'general', label: 'settings.nav.general', icon: SettingsIcon },
      { section: 'appearance', label: 'settings.nav.appearance', icon: PaletteIcon },
    ],
  },
  {
    heading: 'settings.nav.ai',
    items: [
      { section: 'agents', label: 'settings.nav.agents', icon: ProcessorIcon },
      { section: 'providers', label: 'settings.nav.providers', icon: KeyIcon },
      { section: 'web-search', label: 'settings.nav.webSearch', icon: GlobeIcon },
      { section: 'usage', label: 'settings.nav.usage', icon: HistoryIcon },
    ],
  },
  {
    heading: 'settings.nav.connections',
    items: [
      { section: 'connections', label: 'settings.nav.mcpConnections', icon: PlugIcon },
      { section: 'mcp-server', label: 'settings.nav.mcpServer', icon: ServerIcon },
      { section: 'network', label: 'settings.nav.network', icon: RouteIcon },
    ],
  },
  {
    heading: 'settings.nav.accountGroup',
    items: [
      { section: 'account', label: 'settings.nav.account', icon: UserIcon },
      { section: 'about', label: 'settings.nav.about', icon: InfoIcon },
    ],
  },
]
