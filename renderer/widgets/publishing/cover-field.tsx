import type { ChangeEvent } from 'react'
import { t } from '../../i18n/translate.ts'
import { ImageIcon, SpinnerIcon, UploadIcon } from '../../ui/icons/icon-set.tsx'
import { useBlobUrl } from '../../ui/images/use-blob-url.ts'
import { Button } from '../../ui/kit/button.tsx'
import { Switch } from '../../ui/kit/choices.tsx'
import type { CoverEditor } from './use-cover-editor.ts'
import './texts.ts'

interface CoverFieldProps {
  cover: CoverEditor
  busy: boolean
  isApplying: boolean
  isPublished: boolean
}

export function CoverField({ cover, busy, isApplying, isPublished }: CoverFieldProps) {
  const { mode, loading, isWaiting } = cover
  const url = useBlobUrl(cover.picture)
  const choose = ({ target }: ChangeEvent<HTMLInputElement>) => {
    const file = target.files?.[0]
    target.value = '' // so that the same file can be chosen again
    if (file) cover.choose(file)
  }
  return (
    <div className="publish-section" role="group" aria-label={t('publish.cover')}>
      <div className="publish-row">
        <span className="ui-field-label">{t('publish.cover')}</span>
        {isWaiting && <span className="publish-pending">{t('publish.notApplied')}</span>}
        <label className="publish-row-end" title={t('publish.automaticTitle')}>
          {t('publish.automatic')}
          <Switch
            size="sm"
            label={t('publish.automaticLabel')}
            checked={mode === 'auto'}
            disabled={busy || loading || isWaiting || !mode}
            onChange={(isOn) => cover.setAutomatic(isOn)}
          />
        </label>
      </div>
      <label className="publish-cover publish-cover-chooser">
        {url && <img src={url} alt={t('publish.coverPreview')} />}
        {!cover.picture && <EmptyCover loading={loading} isAutomatic={mode === 'auto'} />}
        <span className="publish-cover-action">
          <UploadIcon size="sm" />
          {t('publish.replaceCover')}
        </span>
        <input
          type="file"
          accept="image/png,image/jpeg,image/webp"
          aria-label={t('publish.replaceCover')}
          disabled={busy || loading}
          onChange={choose}
        />
      </label>
      {(isWaiting || cover.isApplied) && (
        <div className="publish-row">
          <p className="publish-note" role="status">
            {t(isWaiting ? 'publish.applyCover' : 'publish.coverApplied')}
          </p>
          {isWaiting && (
            <span className="publish-row-end">
              <Button size="sm" variant="ghost" disabled={busy} onClick={() => cover.discard()}>
                {t('publish.cancelSelection')}
              </Button>
              <Button
                size="sm"
                variant="primary"
                icon={isApplying && <SpinnerIcon size="sm" />}
                disabled={busy}
                onClick={() => cover.apply()}
              >
                {t('publish.applyCoverButton')}
              </Button>
            </span>
          )}
        </div>
      )}
      {isPublished && <p className="publish-note">{t('publish.localCover')}</p>}
    </div>
  )
}

function EmptyCover({ loading, isAutomatic }: { loading: boolean; isAutomatic: boolean }) {
  const missing = isAutomatic ? 'publish.autoCaptured' : 'publish.noCover'
  return (
    <span className="publish-cover-empty">
      {loading ? <SpinnerIcon size="lg" /> : <ImageIcon size="lg" />}
      {t(loading ? 'publish.loadingCover' : missing)}
    </span>
  )
}
