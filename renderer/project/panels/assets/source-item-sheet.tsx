import { useCallback, useState } from 'react'
import type { LibraryItem } from '#shared/media/library-sources.ts'
import { desktopBridge } from '../../../client/desktop-bridge.ts'
import { cleanBridgeError } from '../../../client/requests/projects.ts'
import { useAction, type Action } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { ExternalLinkIcon, SpinnerIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { CategoryMark } from '../../../ui/kit/marks.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Sheet } from '../../../ui/overlays/dialog.tsx'
import { mediaTypeLabel } from '../../../widgets/media/assets/asset.ts'
import '../../../widgets/media/assets/texts.ts'
import { isSmallImage } from '../../../widgets/media/media-assets.ts'
import './texts.ts'
import { audioPreviewSource } from './use-audio-preview.ts'

interface SourceItemSheetProps {
  item: LibraryItem
  sourceTitle: string
  addedPath: string | undefined
  /** Named after the result that is being added. */
  adding: Action
  onAdd: () => void
  onShow: (path: string) => void
  onClose: () => void
}

/** A source's result with its credit, from where it is added to the project. */
export function SourceItemSheet(props: SourceItemSheetProps) {
  const { item, sourceTitle, addedPath, adding, onAdd, onShow, onClose } = props
  const { id, name, mediaType, width, height, url, embed, preview } = item
  const isAdding = adding.running === id
  const facts = [
    ['assets.type', mediaTypeLabel(mediaType)],
    ['assetSources.dimensions', width && height && `${width} × ${height}`],
    ['assets.source', sourceTitle],
    ['assetSources.author', item.author],
    ['assetSources.license', item.license],
  ] as const
  return (
    <Sheet
      open
      title={name}
      onClose={onClose}
      footer={
        <>
          {url && (
            <Button
              icon={<ExternalLinkIcon size="sm" />}
              onClick={() => window.open(url, '_blank', 'noopener,noreferrer')}
            >
              {t('assetSources.openSourcePage')}
            </Button>
          )}
          <Button
            variant="primary"
            icon={isAdding && <SpinnerIcon size="sm" />}
            disabled={addedPath === undefined && adding.busy}
            onClick={() => (addedPath === undefined ? onAdd() : onShow(addedPath))}
          >
            {t(addedPath ? 'assetSources.show' : isAdding ? 'assetSources.adding' : 'assetSources.add')}
          </Button>
        </>
      }
    >
      <div className="asset-source-details">
        {embed ? <AssetSourceEmbed item={item} address={embed} /> : <LargeThumb item={item} />}
        {mediaType === 'audio' && preview && <SourceAudioPlayer preview={preview} name={name} />}
        <dl>
          {facts.map(
            ([term, value]) =>
              value && (
                <div key={term}>
                  <dt>{t(term)}</dt>
                  <dd>{value}</dd>
                </div>
              ),
          )}
        </dl>
        {adding.error && <Alert tone="danger">{adding.error}</Alert>}
      </div>
    </Sheet>
  )
}

export function AssetSourceThumb({ item }: { item: LibraryItem }) {
  const [failed, setFailed] = useState<string>()
  const { thumbnail } = item
  if (!thumbnail || thumbnail === failed) return <CategoryMark category={item.mediaType} size={22} />
  return (
    <img
      src={thumbnail}
      alt=""
      className={classes(isSmallImage(item) && 'is-pixel-art')}
      loading="lazy"
      draggable={false}
      referrerPolicy="no-referrer"
      onError={() => setFailed(thumbnail)}
    />
  )
}

function LargeThumb({ item }: { item: LibraryItem }) {
  return (
    <div className="asset-source-preview">
      <AssetSourceThumb item={item} />
    </div>
  )
}

/** Another site's page. Nothing of it is requested before the person asks. */
function AssetSourceEmbed({ item, address }: { item: LibraryItem; address: string }) {
  const [isShown, setShown] = useState(false)
  const allowing = useAction((error) => cleanBridgeError(error).message)
  const show = async () =>
    setShown(await allowing.run(async () => desktopBridge()?.allowLibraryEmbed?.(address)))
  if (isShown) {
    return (
      <iframe
        className="asset-source-preview"
        src={address}
        aria-label={t('assetSources.embedTitle', { name: item.name })}
        sandbox="allow-scripts allow-same-origin allow-popups"
        allow="focus-without-user-activation 'none'"
        referrerPolicy="no-referrer"
      />
    )
  }
  return (
    <>
      <LargeThumb item={item} />
      <div className="asset-source-embed">
        <Button
          size="sm"
          icon={allowing.busy && <SpinnerIcon size="sm" />}
          disabled={allowing.busy}
          onClick={show}
        >
          {t('assetSources.loadEmbed')}
        </Button>
        {t('assetSources.embedFrom', { host: new URL(address).hostname })}
      </div>
      {allowing.error && <Alert tone="danger">{allowing.error}</Alert>}
    </>
  )
}

function SourceAudioPlayer({ preview, name }: { preview: string; name: string }) {
  const attach = useCallback(
    (audio: HTMLAudioElement) => {
      const leave = new AbortController()
      try {
        audio.src = audioPreviewSource(preview, leave.signal)
      } catch {
        audio.hidden = true // the source sent invalid Base64
      }
      return () => leave.abort()
    },
    [preview],
  )
  // oxlint-disable-next-line jsx-a11y/media-has-caption -- sound effects come without captions
  return <audio ref={attach} controls aria-label={t('assets.playAudio', { name })} />
}
