/*
 * Walks the person through adding a plugin: choose a source, review what was read, install.
 * `useAddPlugin` holds the review, the progress and the error, while this dialog holds only what
 * was typed into the form. Whether a review exists decides the title, the body and the buttons, so
 * both steps share one form and one submit handler. A dialog opened for a given package has no
 * form and goes from a loading row to the review.
 */
import { useState, type SyntheticEvent } from 'react'
import type { PluginSourcePreview } from '#shared/plugins/market/sources.ts'
import { isNewerPluginVersion } from '#shared/plugins/plugin-version.ts'
import { desktopBridge } from '../../../client/desktop-bridge.ts'
import { t } from '../../../i18n/translate.ts'
import { settingsRoute } from '../../../navigation/hash-routes.ts'
import { useUpdateState } from '../../../shell/sidebar/use-update-state.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import { pluginName } from '../../../widgets/plugins/plain-text.ts'
import { PluginsLoadingRow } from '../page-states.tsx'
import './add-plugin.css'
import { AddPluginReview } from './review.tsx'
import { chosenPackage, EMPTY_SOURCE_FORM, SourceFields } from './source-fields.tsx'
import './texts.ts'
import { useAddPlugin, type AddPluginOptions } from './use-add-plugin.ts'

const FORM_ID = 'plugin-add-form'

interface AddPluginDialogProps extends AddPluginOptions {
  onClose: () => void
  onAdded: (pluginId: string) => void
}

export function AddPluginDialog({ onClose, onAdded, ...options }: AddPluginDialogProps) {
  const adding = useAddPlugin(options, onAdded)
  const { review, hasForm, busy, error } = adding
  const [form, setForm] = useState(EMPTY_SOURCE_FORM)
  // Worked out again on each draw from the form. While it is `undefined`, the Continue button
  // stays disabled.
  const chosen = chosenPackage(form)
  const isUpdate = review !== undefined && isUpdateOf(review.preview)
  // Back needs a form to return to. When the dialog was opened for a given package, the same
  // button is Cancel and closes it.
  const canGoBack = review !== undefined && hasForm
  const isInstalling = busy && review !== undefined // reading a package changes nothing, and may take minutes

  // The submit button sits in the footer, outside the form, and reaches it through `FORM_ID`.
  // `preventDefault` keeps the browser from sending the form and loading a new page. The review is
  // tested first, because `chosen` usually still has its value during the review.
  const submit = (event: SyntheticEvent) => {
    event.preventDefault()
    if (review) adding.install(review)
    else if (chosen) adding.inspect(chosen)
  }
  const title = review
    ? t(isUpdate ? 'pluginAdd.updateTitle' : 'pluginAdd.reviewTitle', {
        name: pluginName(review.preview),
        version: review.preview.version,
      })
    : t('pluginAdd.title')
  const submitLabel = review ? (isUpdate ? 'pluginAdd.update' : 'pluginAdd.add') : 'pluginAdd.continue'
  // Closing and the Back or Cancel button are blocked only during an installation. While a package
  // is being read, the person can still leave.
  return (
    <Dialog
      open
      className="plugin-add-dialog"
      title={title}
      description={hasForm && !review && t('pluginAdd.description')}
      closeDisabled={isInstalling}
      onClose={onClose}
      footer={
        <>
          {error && <AddFailure error={error} code={adding.errorCode} onClose={onClose} />}
          {review && review.preview.asks.length > 0 && (
            <span className="plugin-note">
              {t(isUpdate ? 'pluginAdd.updateAllows' : 'pluginAdd.addAllows')}
            </span>
          )}
          <Button disabled={isInstalling} onClick={canGoBack ? adding.back : onClose}>
            {t(canGoBack ? 'pluginAdd.back' : 'common.cancel')}
          </Button>
          {(review || hasForm) && (
            <Button
              key={submitLabel} // a new element, so that a held Enter doesn't go on from Continue to Add
              type="submit"
              form={FORM_ID}
              variant="primary"
              disabled={busy || !(review || chosen)}
              icon={busy && <Spinner size="sm" />}
            >
              {t(submitLabel)}
            </Button>
          )}
        </>
      }
    >
      <form id={FORM_ID} className="plugin-add-form" onSubmit={submit}>
        {review && <AddPluginReview review={review} listed={options.listed} />}
        {!review && !hasForm && !error && <PluginsLoadingRow label={t('pluginAdd.reading')} />}
        {!review && hasForm && (
          <SourceFields
            form={form}
            busy={busy}
            onChange={(change) => {
              // The change holds only the fields that were edited, so it is merged into the latest
              // form. The error is cleared with it, as it was about the earlier input.
              setForm((last) => ({ ...last, ...change }))
              adding.clearError()
            }}
          />
        )}
      </form>
    </Dialog>
  )
}

/**
 * The length check is needed because `every` is true for an empty list, which would turn a first
 * installation into an update. Version 1.3.0 over 1.1.0 and 1.2.0 is an update; if 1.4.0 is
 * installed too, it is not, and the dialog speaks of adding.
 */
function isUpdateOf({ version, installedVersions }: PluginSourcePreview) {
  return (
    installedVersions.length > 0 &&
    installedVersions.every((installed) => isNewerPluginVersion(version, installed))
  )
}

function AddFailure({ error, code, onClose }: { error: string; code?: string; onClose: () => void }) {
  // Read before the returns below, since a hook must run on every draw, whichever code came with
  // the error.
  const isUpToDate = useUpdateState()?.status.type === 'up-to-date'
  if (code === 'needs-plugin-update') return <Alert tone="danger" title={t('pluginAdd.needsPluginUpdate')} />
  if (code === 'official-publisher') return <Alert tone="danger" title={t('pluginAdd.officialPublisher')} />
  if (code !== 'needs-app-update') return <Alert tone="danger" title={error} />
  // When the app is already up to date there is no newer one to offer, so this message has no
  // button. Otherwise the button appears if the desktop bridge offers updates.
  if (isUpToDate) return <Alert tone="danger" title={t('pluginAdd.needsUnreleasedApp')} />

  const openAbout = () => {
    // Setting the hash navigates to the settings behind the dialog, which then has to close to
    // reveal them.
    location.hash = settingsRoute('about')
    onClose()
  }
  return (
    <Alert
      tone="danger"
      title={t('pluginAdd.needsAppUpdate')}
      action={
        desktopBridge()?.updates && (
          <Button size="sm" onClick={openAbout}>
            {t('pluginAdd.updateApp')}
          </Button>
        )
      }
    />
  )
}
