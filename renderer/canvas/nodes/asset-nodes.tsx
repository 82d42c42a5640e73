/*
 * Draws the two board nodes that show something already stored instead of generating it: a library
 * asset with its media preview, and a file or folder by its path. Both take their data from the
 * editor and keep no state of their own beyond what the preview hooks hold. The asset node offers
 * an output port, so other nodes can draw on it; the file node has no port.
 */
import { fileExtension } from '#shared/media/media-files.ts'
import { t } from '../../i18n/translate.ts'
import { BlankIcon, FolderIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { fileNameOf } from '../../ui/markdown/workspace-path.ts'
import { mediaTypeLabel } from '../../widgets/media/assets/asset.ts'
import type { NodeViewProps } from '../model/node-views.ts'
import { NodeHeader } from './chrome/node-header.tsx'
import { NodePort } from './chrome/node-port.tsx'
import { mediaBoxStyle, useMediaAspect } from './media/media-box.ts'
import {
  AssetPlaceholder,
  LargeModelPlaceholder,
  StageMedia,
  useNodeMediaPreview,
} from './media/media-preview.tsx'
import { MEDIA_ICONS } from './node-icons.ts'
import './nodes.css'
import './texts.ts'

/**
 * Built once at module level, so every render passes the same style object.
 */
const AUDIO_BOX = mediaBoxStyle({ width: 300, height: 132 })
const FILE_BOX = mediaBoxStyle({ width: 300, height: 150 })

export function LibraryAssetNode({ data, selected }: NodeViewProps<'asset'>) {
  const { mediaType, name, assetWidth, assetHeight } = data
  // The stage shows the first of these that applies: the media once there is a preview URL, the
  // large-model placeholder when `largeModel` is set, otherwise the general placeholder with any
  // `assetError`. `stageRef` has to stay on the stage element, which is there in all three cases.
  const { preview, stageRef, largeModel } = useNodeMediaPreview(
    data.assetId,
    mediaType === 'model',
    data.assetSize,
  )
  // Called for audio too, because hooks must run in the same order on each render; audio then
  // takes `AUDIO_BOX` for its outer size.
  const aspect = useMediaAspect(preview.url, data.assetAspectRatio)
  const icon = MEDIA_ICONS[mediaType]
  // An empty name also falls back to the media type, hence `||`. An unnamed image gets its own
  // wording on the stage, while its header keeps this label.
  const label = name || mediaTypeLabel(mediaType)
  return (
    <div
      className={classes('canvas-media-node canvas-asset-node', `is-${mediaType}`, selected && 'is-selected')}
      style={mediaType === 'audio' ? AUDIO_BOX : aspect.style}
    >
      <NodeHeader
        icon={icon}
        label={label}
        details={data.nodeDetails}
        trailing={assetWidth && assetHeight ? `${assetWidth} x ${assetHeight}` : undefined}
      />
      <div className="canvas-node-body">
        <div ref={stageRef} className="canvas-media-stage" data-alignment-frame>
          {preview.url ? (
            <StageMedia
              type={mediaType}
              url={preview.url}
              label={!name && mediaType === 'image' ? t('assetCanvas.libraryImage') : label}
              aspect={aspect}
              onError={preview.onError}
            />
          ) : largeModel ? (
            <LargeModelPlaceholder {...largeModel} />
          ) : (
            <AssetPlaceholder icon={icon} preview={preview} error={data.assetError} />
          )}
        </div>
        <NodePort type="source" id="out" />
      </div>
    </div>
  )
}

export function FileNode({
  data: { path, directory, nodeDetails, fileRuntime },
  selected,
}: NodeViewProps<'file'>) {
  const Icon = directory ? FolderIcon : BlankIcon
  // Fills two gaps: the header label when the path yields no file name, and the trailing text of a
  // folder. A file shows its extension there without the first character, so ".pdf" becomes "PDF".
  const kind = t(directory ? 'assetCanvas.folder' : 'assetCanvas.file')
  return (
    <div className={classes('canvas-media-node', selected && 'is-selected')} style={FILE_BOX}>
      <NodeHeader
        icon={Icon}
        label={fileNameOf(path) || kind}
        details={nodeDetails}
        trailing={directory ? kind : fileExtension(path).slice(1).toUpperCase()}
      />
      <div className="canvas-node-body">
        <div className="canvas-media-stage" data-alignment-frame>
          <div className="canvas-media-empty">
            <Icon size={30} />
            <span title={path}>{path}</span>
            {fileRuntime.onReveal && (
              <Button size="sm" className="nodrag" onClick={fileRuntime.onReveal}>
                {t('assetCanvas.showInFolder')}
              </Button>
            )}
          </div>
        </div>
      </div>
    </div>
  )
}
