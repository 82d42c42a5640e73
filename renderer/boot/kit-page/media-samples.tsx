import { useState } from 'react'
import { opaqueBlobUrl } from '../../client/blob-url.ts'
import { Collapsible } from '../../ui/kit/folding.tsx'
import { MediaTile } from '../../ui/kit/media-tile.tsx'
import { fileNameOf } from '../../ui/markdown/workspace-path.ts'
import { useToast } from '../../ui/overlays/toast.tsx'
import { AssetDetailDialog } from '../../widgets/media/assets/asset-detail-dialog.tsx'
import { AssetThumbnail } from '../../widgets/media/assets/asset-preview.tsx'
import type { Asset } from '../../widgets/media/assets/asset.ts'
import { ImageGallery } from '../../widgets/media/images/image-gallery.tsx'
import { ModelPreview } from '../../widgets/media/models3d/model-preview.tsx'
import { ThumbnailReaderProvider } from '../../widgets/media/thumbnail-reader.tsx'
import { sampleModel } from './sample-model.ts'
import { samplePicture } from './sample-service.ts'
import { Section } from './section.tsx'

const [MODEL, ...ASSETS] = [
  { path: 'models/pyramid.glb', mediaType: 'model', size: 900, origin: 'uploaded', purpose: 'reference' },
  { path: 'art/hill.png', mediaType: 'image', size: 2048, origin: 'generated', prompt: 'A hill at dusk' },
  { path: 'intro.webm', mediaType: 'video', size: 204_800, projectName: 'Tidekeeper' },
  { path: 'waves.ogg', mediaType: 'audio', size: 3_000_000 },
].map((asset) => ({ ...asset, projectId: 'sample', modifiedAt: '2026-05-04T12:30:00Z' }) as Asset) as [
  Asset,
  ...Asset[],
]

const DRAWING =
  '<svg xmlns="http://www.w3.org/2000/svg" width="160" height="90"><circle cx="80" cy="45" r="40" fill="teal"/></svg>'

export function MediaSamples() {
  const [open, setOpen] = useState<Asset>()
  const toast = useToast()
  const close = () => setOpen(undefined)
  return (
    <>
      <Section title="Images and assets">
        <ImageGallery
          images={[
            ...[0, 2].map((time) => ({ mediaType: 'image/png', data: samplePicture(time) })),
            { mediaType: 'image/svg+xml', data: btoa(DRAWING) },
          ]}
          alt={(index) => `image ${index + 1}`}
        />
        <ThumbnailReaderProvider>
          <div className="kit-tiles">
            {ASSETS.map((asset) => (
              <AssetTile key={asset.path} asset={asset} onOpen={setOpen} />
            ))}
          </div>
          {/* The 3D viewer takes seconds to start without a GPU, so it loads on demand. */}
          <Collapsible title="3D models">
            <ModelPreview source={opaqueBlobUrl(sampleModel())} label="Pyramid" minHeight={220} />
            <div className="kit-tiles">
              <AssetTile asset={MODEL} onOpen={setOpen} />
            </div>
          </Collapsible>
        </ThumbnailReaderProvider>
        {open && (
          <AssetDetailDialog
            asset={open}
            onClose={close}
            onRename={close}
            onDelete={close}
            onShowInCode={close}
            trimmer={{
              onSave: async ({ size, type }) =>
                toast({ title: 'Saved', description: `${type}, ${size} bytes` }),
            }}
          />
        )}
      </Section>
    </>
  )
}

function AssetTile({ asset, onOpen }: { asset: Asset; onOpen: (asset: Asset) => void }) {
  return (
    <MediaTile
      name={fileNameOf(asset.path)}
      category={asset.mediaType}
      preview={<AssetThumbnail asset={asset} visible />}
      onClick={() => onOpen(asset)}
    />
  )
}
