import { useState } from 'react'
import type { ListedPlugin } from '#shared/plugins/market/listing.ts'
import { useNearViewport } from '../media/use-near-viewport.ts'
import { usePluginMarketImages } from './market-pictures.ts'
import { pluginName } from './plain-text.ts'
import './plugin-icon.css'
import { PluginMonogram } from './plugin-icon.tsx'

/** The icon of a plugin in the market, which loads once it is near the screen. */
export function CatalogPluginTile({ plugin, size }: { plugin: ListedPlugin; size: number }) {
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
