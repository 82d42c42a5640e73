/*
 * Draws one listed plugin as a card that is a single button, so a click anywhere on it calls
 * `onOpen`. The badges use their card form, and the description is limited to 300 by plainText to
 * keep the cards short.
 */
import type { ListedPlugin } from '#shared/plugins/market/listing.ts'
import { CatalogPluginTile } from '../../../widgets/plugins/catalog-plugin-tile.tsx'
import { plainText, pluginName } from '../../../widgets/plugins/plain-text.ts'
import './catalog.css'
import { PluginCatalogBadges } from './badges.tsx'

interface PluginCardProps {
  plugin: ListedPlugin
  installed: boolean
  /**
   * Left out of the card when undefined or empty.
   */
  fact?: string
  onOpen: () => void
}

export function PluginCard({ plugin, installed, fact, onOpen }: PluginCardProps) {
  return (
    <button type="button" className="plugin-card" onClick={onOpen}>
      <CatalogPluginTile plugin={plugin} size={24} />
      <span className="plugin-card-name">
        <strong>{pluginName(plugin)}</strong>
        <PluginCatalogBadges plugin={plugin} installed={installed} card />
      </span>
      <span className="plugin-card-description">{plainText(plugin.description, 300)}</span>
      {fact && <span className="plugin-card-fact">{fact}</span>}
    </button>
  )
}
