/*
 * Draws a project type as a card, and lends its art and glyph to the new-game dialog. Built-in
 * types use bundled images, while plugin types load their cover and icon by id and plugin
 * revision. A press on the card sends a request to open the dialog, with the button as the place
 * it grows from.
 */
import { useCallback } from 'react'
import { getPluginIcon } from '../../client/requests/plugin-store.ts'
import { getPluginProjectTypeCover } from '../../client/requests/plugins.ts'
import { PlugIcon } from '../../ui/icons/icon-set.tsx'
import { useImageLoader } from '../../ui/images/use-image-loader.tsx'
import { ProjectTypeIcon } from '../../widgets/project-list/project-type-marks.tsx'
import {
  isBuiltInProjectType,
  openNewGame,
  projectTypeDescription,
  projectTypeTitle,
  type PluginProjectTypeOption,
} from '../../widgets/project-list/project-types.ts'
import canvasArt from './art/new-canvas.png'
import gameArt from './art/new-game.png'
import pluginArt from './art/new-plugin.png'
import webArt from './art/new-web.png'
import './new-game.css'

interface TypeProps {
  type: string
  pluginTypes: readonly PluginProjectTypeOption[]
}

/** A type of project on Home: a press begins one. */
export function NewGameCard({ type, pluginTypes }: TypeProps) {
  return (
    <button
      type="button"
      className="new-game-card"
      onClick={({ currentTarget }) => openNewGame({ type, from: currentTarget })}
    >
      <NewGameArt type={type} pluginTypes={pluginTypes} />
      <span className="new-game-text">
        <NewGameGlyph type={type} pluginTypes={pluginTypes} />
        <strong>{projectTypeTitle(type, pluginTypes)}</strong>
        <small>{projectTypeDescription(type, pluginTypes)}</small>
      </span>
    </button>
  )
}

/**
 * Partial on purpose: a type without an entry gives undefined, and NewGameArt then falls back to
 * the plugin picture.
 */
const ART: Partial<Record<string, string>> = {
  'web-game': webArt,
  general: gameArt,
  'asset-canvas': canvasArt,
}

export function NewGameArt({ type, pluginTypes }: TypeProps) {
  // Matches only a plugin type that has a cover. One without a cover ends up with the bundled
  // plugin picture.
  const plugin = pluginTypes.find(({ id, cover }) => id === type && cover)
  if (plugin) return <PluginTypeCover type={type} revision={plugin.plugin.revision} />
  return <img className="new-game-art" src={ART[type] ?? pluginArt} alt="" draggable={false} />
}

function PluginTypeCover({ type, revision }: { type: string; revision: string }) {
  // The loader gets the same function for as long as the type stays the same. The revision is
  // passed to it separately, to tell versions of one cover apart.
  const load = useCallback((signal: AbortSignal) => getPluginProjectTypeCover(type, signal), [type])
  const { url } = useImageLoader(type, revision, load)
  // The frame is drawn even before the image has a url, so the art keeps its element in the card.
  return <span className="new-game-art">{url && <img src={url} alt="" draggable={false} />}</span>
}

export function NewGameGlyph({ type, pluginTypes }: TypeProps) {
  const plugin = pluginTypes.find(({ id }) => id === type)?.plugin
  if (isBuiltInProjectType(type)) return <ProjectTypeIcon type={type} size={16} />
  // The plug icon serves a plugin without an icon, a type that is not in the list, and, in
  // PluginGlyph, an icon that has no url yet.
  return plugin?.icon ? <PluginGlyph id={plugin.id} revision={plugin.revision} /> : <PlugIcon />
}

function PluginGlyph({ id, revision }: { id: string; revision: string }) {
  const load = useCallback((signal: AbortSignal) => getPluginIcon(id, undefined, signal), [id])
  const { url } = useImageLoader(id, revision, load)
  return url ? <img className="new-game-glyph" src={url} alt="" draggable={false} /> : <PlugIcon />
}
