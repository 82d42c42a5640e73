import { useEffect, useState, type CSSProperties } from 'react'
import { blobUrl } from '../../client/blob-url.ts'
import { getPluginIcon } from '../../client/requests/plugin-store.ts'
import { useReadyGeneration } from '../../client/use-runtime-state.ts'
import { GameIcon } from '../../ui/game-icons/game-icon.tsx'
import './plugin-icon.css'

interface IconSource {
  plugin: {
    /** "publisher/name" */
    id: string
    icon?: { type: string; path: string }
    iconRevision?: string
  }
  /** The Plugin Builder session whose draft the icon belongs to. */
  setupId?: string
  /** The path may still be being typed, so loading is debounced. */
  previewAsset?: boolean
}

interface PluginIconProps extends IconSource {
  /** Gives a plugin without an icon its first letter. */
  name?: string
  size: number
}

export function PluginIcon({ plugin, size, setupId, previewAsset = false, name }: PluginIconProps) {
  const { url, pending, dismiss } = useIconUrl({ plugin, setupId, previewAsset })
  const box = { width: size, height: size }
  if (url) return <img className="plugin-icon" src={url} style={box} alt="" onError={dismiss} />
  if (!name) return <GameIcon name="puzzle-01" tone="teal" size={size} />
  // No letter flashes up before the icon.
  return pending ? (
    <span className="plugin-icon" style={box} />
  ) : (
    <PluginMonogram id={plugin.id} name={name} size={size} />
  )
}

export const MONOGRAM_HUES = ['doc', 'image', 'video', 'audio', 'model', 'code', 'data'] as const

/** A letter on a colour that stays the same for the same plugin. */
export function PluginMonogram({ id, name, size }: { id: string; name: string; size: number }) {
  const hash = Array.from(id).reduce(
    (sum, character) => (Math.imul(sum, 31) + character.codePointAt(0)!) >>> 0,
    0,
  )
  const [letter = ''] = name.trim() || id.slice(id.indexOf('/') + 1)
  const style = {
    '--monogram-hue': `var(--hue-${MONOGRAM_HUES[hash % MONOGRAM_HUES.length]})`,
    width: size,
    height: size,
    fontSize: Math.round(size * 0.62),
  } as CSSProperties
  return (
    <span className="plugin-monogram" style={style} aria-hidden>
      {letter.toLocaleUpperCase()}
    </span>
  )
}

interface PluginRowIconProps extends IconSource {
  name: string
}

/** Framed, for rows and headings of lists. */
export function PluginRowIcon(icon: PluginRowIconProps) {
  return (
    <span className="plugin-row-icon">
      <PluginIcon {...icon} size={29} />
    </span>
  )
}

const TYPING_PAUSE = 250

type Loaded = { state: 'pending' } | { state: 'failed' } | { state: 'shown'; url: string }

function useIconUrl({ plugin, setupId, previewAsset }: IconSource) {
  const generation = useReadyGeneration()
  const { id, icon, iconRevision } = plugin
  const path = icon?.type === 'asset' ? icon.path : undefined
  const key = JSON.stringify([id, path, iconRevision, setupId, previewAsset, generation])
  const [loaded, setLoaded] = useState<Loaded & { key?: string }>({ state: 'pending' })

  useEffect(() => {
    if (path === undefined) return
    const cancel = new AbortController()
    const load = async () => {
      const image = await getPluginIcon(id, setupId, cancel.signal, previewAsset ? path : undefined)
      const url = await blobUrl(image, cancel.signal)
      if (!cancel.signal.aborted) setLoaded({ key, state: 'shown', url })
    }
    const timer = setTimeout(
      () => load().catch(() => cancel.signal.aborted || setLoaded({ key, state: 'failed' })),
      previewAsset ? TYPING_PAUSE : 0,
    )
    return () => {
      clearTimeout(timer)
      cancel.abort()
      setLoaded({ state: 'pending' }) // its address is revoked, and the same key may come back
    }
  }, [key, id, path, setupId, previewAsset])

  const current: Loaded = loaded.key === key ? loaded : { state: 'pending' }
  return {
    url: current.state === 'shown' ? current.url : undefined,
    pending: path !== undefined && current.state === 'pending',
    dismiss: () => setLoaded({ key, state: 'failed' }),
  }
}
