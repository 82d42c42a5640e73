/*
 * Draws the shared top of a provider's settings page and the two controls a page can place there:
 * deletion and the enable switch. The result of useProviderDeletion is passed down, so the trash
 * button, the confirmation card and the page's own locks read one set of confirming, busy and
 * error values. The trash button merely opens or closes the card; the removal starts from the
 * card's danger button. The switch stands apart from this, with its own optimistic copy of the
 * enabled flag and a callback for the saved value.
 */
import { useState, type ReactNode } from 'react'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import { setProviderEnabled } from '../../../client/requests/providers.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { TrashIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { Switch } from '../../../ui/kit/choices.tsx'
import { SettingsDetailHeader } from '../../parts/settings-layout.tsx'
import { FormError } from '../form-parts.tsx'
import {
  deleteProviderCredentials,
  deletionButtonText,
  providerDeletionText,
  providerDescription,
} from '../provider-records.ts'
import { ProviderSettingsMark } from '../provider-settings-mark.tsx'
import './texts.ts'
import '../texts.ts'

export interface ProviderPageProps {
  provider: ProviderSummary
  /** Returns to the catalogue: on Back, and once the provider is connected or deleted. */
  onBack: () => void
}

interface ProviderDetailHeaderProps extends ProviderPageProps {
  description?: string
  /** Adds the delete button and its confirmation while the provider is configured. */
  deletion?: ProviderDeletion
  /**
   * Locks deletion for a reason of the page's own, such as a key being saved; a deletion already
   * running locks it through deletion.busy.
   */
  deleteDisabled?: boolean
  /** Further actions. */
  children?: ReactNode
}

export function ProviderDetailHeader({
  provider,
  onBack,
  description,
  deletion,
  deleteDisabled = false,
  children,
}: ProviderDetailHeaderProps) {
  // Serves both as the condition and as the props. It is falsy without a deletion or for an
  // unconfigured provider, so the button and the card come and go together.
  const deleting = deletion && provider.configured && { provider, deletion, disabled: deleteDisabled }
  return (
    <>
      <SettingsDetailHeader
        title={provider.name}
        description={description ?? providerDescription(provider)}
        mark={<ProviderSettingsMark provider={provider} size={24} />}
        backLabel={t('settings.providers.back')}
        onBack={onBack}
      >
        {deleting && <ProviderDeleteButton {...deleting} />}
        {children}
      </SettingsDetailHeader>
      {deleting && <ProviderDeleteConfirmation {...deleting} />}
    </>
  )
}

interface DeletionProps {
  provider: ProviderSummary
  deletion: ProviderDeletion
  disabled: boolean
}

export function ProviderDeleteButton({ provider: { id, plugin }, deletion, disabled }: DeletionProps) {
  // Changes the label alone; the click behaves the same for either wording.
  const removesKey = plugin || id === 'hyper3d' || id === 'elevenlabs'
  return (
    <IconButton
      label={t(removesKey ? 'providers.delete.removeKey' : 'providers.delete.button')}
      aria-expanded={deletion.confirming}
      disabled={deletion.busy || disabled}
      onClick={() => deletion.setConfirming(!deletion.confirming)}
    >
      <TrashIcon />
    </IconButton>
  )
}

export function ProviderDeleteConfirmation({ provider, deletion, disabled }: DeletionProps) {
  // The confirming flag lives in the hook, so drawing nothing here loses no state. Cancel is
  // locked by a running deletion but not by the disabled prop, which leaves a way out while the
  // page is saving.
  if (!deletion.confirming) return null
  return (
    <div
      className="settings-card provider-confirmation"
      role="group"
      aria-label={t('providers.delete.confirmation')}
    >
      <p>{providerDeletionText(provider)}</p>
      <div className="provider-inline">
        <Button size="sm" disabled={deletion.busy} onClick={() => deletion.setConfirming(false)}>
          {t('common.cancel')}
        </Button>
        <Button size="sm" variant="danger" disabled={deletion.busy || disabled} onClick={deletion.remove}>
          {deletionButtonText(provider, deletion.busy)}
        </Button>
      </div>
      <FormError error={deletion.error} />
    </div>
  )
}

/**
 * Derived from the hook, so a field added to its result reaches the button and the card without a
 * second declaration.
 */
type ProviderDeletion = ReturnType<typeof useProviderDeletion>

export function useProviderDeletion(provider: ProviderSummary, onRemoved?: () => void) {
  const [confirming, setConfirming] = useState(false)
  const { run, busy, error, clearError } = useAction()
  return {
    busy,
    error,
    confirming,
    // Clears the last error on opening as well as closing, so a failed attempt does not greet the
    // person when the card is opened again.
    setConfirming: (next: boolean) => {
      clearError()
      setConfirming(next)
    },
    remove: () =>
      void run(async () => {
        // Must come first: if the deletion rejects, the two steps below are skipped, so the card
        // stays open to show the error and the page is not left.
        await deleteProviderCredentials(provider)
        setConfirming(false)
        onRemoved?.()
      }),
  }
}

interface ProviderEnableToggleProps {
  provider: ProviderSummary
  label?: string
  disabled?: boolean
  onChanged?: (enabled: boolean) => void
}

export function ProviderEnableToggle({
  provider,
  label = t('providers.enableProvider', { name: provider.name }),
  disabled = false,
  onChanged,
}: ProviderEnableToggleProps) {
  const { run, busy, error } = useAction()
  // Remembers the last provider.enabled seen, while the state below is what the switch shows.
  const [recorded, setRecorded] = useState(provider.enabled)
  const [enabled, setEnabled] = useState(provider.enabled)
  // Adopts a new prop value during render. If the prop goes from true to false, both states become
  // false, and the next render finds them equal and stops. Comparing with the shown value instead
  // would undo an optimistic flip at once.
  if (recorded !== provider.enabled) {
    setRecorded(provider.enabled)
    setEnabled(provider.enabled)
  }
  const save = async (next: boolean) => {
    setEnabled(next)
    try {
      const saved = await setProviderEnabled(provider.id, next)
      // The answer of the request wins over the value asked for, and it is also what onChanged
      // receives.
      setEnabled(saved.enabled)
      onChanged?.(saved.enabled)
    } catch (failure) {
      // Puts the switch back, then rethrows so that the surrounding run sees the failure;
      // swallowing it would pass for a successful save.
      setEnabled(!next)
      throw failure
    }
  }
  return (
    <div
      className="provider-enable"
      title={t(enabled ? 'providers.availableForRequests' : 'providers.disabledKept')}
    >
      <small className="settings-muted">{t(enabled ? 'common.enabled' : 'common.disabled')}</small>
      <Switch
        label={label}
        checked={enabled}
        disabled={disabled || busy}
        onChange={(next) => void run(() => save(next))}
      />
      <FormError error={error} />
    </div>
  )
}
