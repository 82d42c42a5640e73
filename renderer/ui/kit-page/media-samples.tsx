/*
 * Shows media components with made-up data: a 3D model, a gallery of three pictures and a tile for
 * each sample asset. A click on a tile puts its asset into state, which opens the detail dialog;
 * closing it clears that state again.
 */
import { useState } from 'react'
import { AssetDetailDialog } from '../../media/assets/asset-detail-dialog.tsx'
import { AssetThumbnail } from '../../media/assets/asset-preview.tsx'
import { fileNameOf, type Asset } from '../../media/assets/asset.ts'
import { ImageGallery } from '../../media/images/image-gallery.tsx'
import { ModelPreview } from '../../media/models3d/model-preview.tsx'
import { ThumbnailReaderProvider } from '../../media/thumbnail-reader.tsx'
import { MediaTile } from '../kit/media-tile.tsx'
import { useToast } from '../overlays/toast.tsx'
import { sampleModel } from './sample-model.ts'
import { samplePicture } from './sample-service.ts'
import { Section } from './section.tsx'

/**
 * The map at the end adds the project and date that all entries share. Paths must stay distinct,
 * because the tiles use them as React keys.
 */
const ASSETS: Asset[] = [
  { path: 'art/hill.png', mediaType: 'image', size: 2048, origin: 'generated', prompt: 'A hill at dusk' },
  { path: 'intro.webm', mediaType: 'video', size: 204_800, projectName: 'Tidekeeper' },
  { path: 'models/pyramid.glb', mediaType: 'model', size: 900, origin: 'uploaded', purpose: 'reference' },
  { path: 'waves.ogg', mediaType: 'audio', size: 3_000_000 },
].map((asset) => ({ ...asset, projectId: 'sample', modifiedAt: '2026-05-04T12:30:00Z' }) as Asset)

export function MediaSamples() {
  // Created in the state initializer so that later renders keep the same URL; made in the body, it
  // would hand the preview a new source each time.
  const [model] = useState(() => URL.createObjectURL(sampleModel()))
  const [open, setOpen] = useState<Asset>()
  const toast = useToast()
  // Also serves as the rename, delete and show-in-code handlers, so those actions close the dialog
  // and leave the samples as they are.
  const close = () => setOpen(undefined)
  return (
    <>
      <Section title="3D model">
        <ModelPreview source={model} label="Pyramid" minHeight={220} />
      </Section>
      <Section title="Images and assets">
        <ImageGallery
          images={[0, 2, 4].map((time) => ({ mediaType: 'image/png', data: samplePicture(time) }))}
          alt={(index) => `image ${index + 1}`}
        />
        <ThumbnailReaderProvider>
          <div className="kit-tiles">
            {ASSETS.map((asset) => (
              <MediaTile
                key={asset.path}
                name={fileNameOf(asset.path)}
                category={asset.mediaType}
                preview={<AssetThumbnail asset={asset} visible />}
                onClick={() => setOpen(asset)}
              />
            ))}
          </div>
        </ThumbnailReaderProvider>
        {open && (
          <AssetDetailDialog
            asset={open}
            onClose={close}
            onRename={close}
            onDelete={close}
            onShowInCode={close}
            trimmer={{
              // Nothing is stored; the toast only reports the type and byte size of the result.
              onSave: async ({ size, type }) =>
                toast({ title: 'Saved', description: `${type}, ${size} bytes` }),
            }}
          />
        )}
      </Section>
    </>
  )
}
