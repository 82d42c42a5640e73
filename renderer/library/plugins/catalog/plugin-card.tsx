import { useState } from 'react'
import type { ListedPlugin } from '#shared/plugins/market/listing.ts'
import { useNearViewport } from '../../../widgets/media/use-near-viewport.ts'
import { usePluginMarketImages } from '../../../widgets/plugins/market-pictures.ts'
import { plainText } from '../../../widgets/plugins/plain-text.ts'
import { PluginMonogram } from '../../../widgets/plugins/plugin-icon.tsx'
import './catalog.css'
import { PluginCatalogBadges } from './badges.tsx'
import { pluginName } from './plugin-facts.ts'

interface PluginCardProps {
  plugin: ListedPlugin
  installed?: boolean
  fact?: string
  onOpen: () => void
}

export function PluginCard({ plugin, installed = false, fact, onOpen }: PluginCardProps) {
  return (
    <button type="button" className="plugin-card" onClick={onOpen}>
      <CatalogPluginTile plugin={plugin} />
      <span className="plugin-card-name">
        <strong>{pluginName(plugin)}</strong>
        <PluginCatalogBadges plugin={plugin} installed={installed} card />
      </span>
      <span className="plugin-card-description">{plainText(plugin.description, 300)}</span>
      {fact && <span className="plugin-card-fact">{fact}</span>}
    </button>
  )
}

export function CatalogPluginTile({ plugin, large = false }: { plugin: ListedPlugin; large?: boolean }) {
  const size = large ? 40 : 24
  const { icon } = plugin
  const { ref, near } = useNearViewport<HTMLSpanElement>(Boolean(icon))
  const pictures = usePluginMarketImages('icon', plugin.source, icon && near ? [icon] : [])
  const [undecodable, setUndecodable] = useState<string>()
  const [url] = pictures
  const isLoading = Boolean(icon) && pictures.length === 0
  return (
    <span ref={ref} className="plugin-tile" style={{ width: size, height: size }}>
      {url && url !== undecodable ? (
        <img
          className="plugin-icon"
          src={url}
          width={size}
          height={size}
          alt=""
          onError={() => setUndecodable(url)}
        />
      ) : (
        !isLoading && <PluginMonogram id={plugin.id} name={pluginName(plugin)} size={size} />
      )}
    </span>
  )
}
