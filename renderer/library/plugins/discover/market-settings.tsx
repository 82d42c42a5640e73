/*
 * Shows the dialog in which a user chooses where plugins are listed and where they are downloaded
 * from. The stored settings are read once the dialog renders, and the user's changes are laid over
 * them as a partial draft, so the field groups edit one shared draft through a single callback.
 * Saving reduces the draft to the fields that are stored, sends it, puts the reply in place of the
 * loaded settings and then drops the edits. The same reduction decides whether there is anything
 * to save.
 */
import { useState, type KeyboardEvent } from 'react'
import {
  PLUGIN_MARKET_EXTRA_MAX,
  type MarketListing,
  type MarketSettings,
} from '#shared/plugins/market/listing.ts'
import { PLUGIN_DOWNLOAD_SOURCES } from '#shared/plugins/plugin-sources.ts'
import { getPluginMarketSettings, savePluginMarketSettings } from '../../../client/requests/plugin-store.ts'
import { useAction } from '../../../client/use-action.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { isComposingKey } from '../../../ui/behavior/key-presses.ts'
import { PlusIcon, TrashIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { Field, TextInput } from '../../../ui/kit/fields.tsx'
import { Disclosure } from '../../../ui/kit/folding.tsx'
import { Badge } from '../../../ui/kit/marks.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Select } from '../../../ui/kit/select.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import './discover.css'
import './texts.ts'

/** `newExtra` is an address that is typed but not yet added to the list. */
type Draft = MarketSettings & { newExtra: string }

/**
 * Stands in until the settings have arrived, so that the fields have values to draw. It can't be
 * saved, because the fields and the Save button stay disabled as long as there is no data.
 */
const NOT_LOADED: MarketSettings = { index: '', defaultIndex: '', extra: [], download: 'auto', proxy: '' }
/**
 * Shared by the proxy, main index and further index inputs. With the type "url" the browser checks
 * on submit that a filled-in value is a URL, while an empty one passes unless the input is also
 * required.
 */
const ADDRESS_INPUT = { type: 'url', spellCheck: false, autoComplete: 'off' }
/**
 * Ties the Save button to the form: the button sits in the dialog's footer, outside the form
 * element, and can submit it only through this id.
 */
const FORM_ID = 'plugin-market-form'

interface PluginMarketSettingsProps {
  sources: MarketListing['sources']
  onClose: () => void
  onSaved: () => void
}

/**
 * The listing's `sources` tell which addresses couldn't be read; the settings themselves hold no
 * such status. `onSaved` runs only after a save has succeeded, and the dialog stays open then.
 */
export function PluginMarketSettings({ sources = [], onClose, onSaved }: PluginMarketSettingsProps) {
  const settings = useRead(['plugin-market-settings'], getPluginMarketSettings)
  const saving = useAction()
  // Holds only the fields that were touched, so settings that arrive or change later still show
  // through in the others.
  const [edits, setEdits] = useState<Partial<Draft>>({})
  const [saved, setSaved] = useState(false)
  // Undefined until the user folds or unfolds the section or saves. Until then `startsOpen`
  // decides.
  const [indexesOpen, setIndexesOpen] = useState<boolean>()

  const loaded = settings.data ?? NOT_LOADED
  // The order matters: edits come last and win over the loaded values, and `newExtra` is empty
  // unless it was typed.
  const draft: Draft = { ...loaded, newExtra: '', ...edits }
  const disabled = !settings.data || saving.busy
  const error = saving.error ?? settings.error
  // Compares what would be sent, not what was typed. An index with only a space added behind it is
  // trimmed to the loaded one and leaves Save disabled, while an address still waiting in the
  // input for further indexes counts as a change.
  const isChanged = JSON.stringify(toSave(draft)) !== JSON.stringify(toSave({ ...loaded, newExtra: '' }))
  const isUnreadable = (url: string) =>
    sources.some((each) => each.url === url && each.status === 'unavailable')
  // The indexes unfold by themselves when there is something to see or do: no default exists, the
  // main index differs from it, further indexes are set, or the main index can't be read. While
  // loading this is false, so the section doesn't open on placeholder values.
  const startsOpen =
    settings.data !== undefined &&
    (!loaded.defaultIndex ||
      loaded.index !== loaded.defaultIndex ||
      loaded.extra.length > 0 ||
      isUnreadable(loaded.index))

  // Builds on the edits of the current render, so changes that belong together must go in one
  // call, as when an added address also empties its input. It also takes away the messages of the
  // last save, which no longer describe the draft.
  const edit = (change: Partial<Draft>) => {
    setEdits({ ...edits, ...change })
    setSaved(false)
    saving.clearError()
  }
  // If the request fails, the lines after it don't run: the edits stay for another try, and
  // neither the success message nor `onSaved` follows.
  const save = async () => {
    setSaved(false)
    setIndexesOpen(indexesOpen ?? startsOpen) // a save that returns to the default doesn't fold them away
    // The reply replaces the loaded settings before the edits are dropped. In the other order the
    // fields could fall back to the old values.
    settings.set(await savePluginMarketSettings(toSave(draft)))
    setEdits({})
    setSaved(true)
    onSaved()
  }
  const fields = { draft, disabled, edit }
  return (
    <Dialog
      open
      title={t('pluginMarketSettings.title')}
      onClose={onClose}
      footer={
        <Button type="submit" form={FORM_ID} variant="primary" disabled={disabled || !isChanged}>
          {t(saving.busy ? 'common.saving' : 'common.save')}
        </Button>
      }
    >
      <form
        id={FORM_ID}
        className="market-settings"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load a new page.
          event.preventDefault()
          void saving.run(save)
        }}
      >
        <DownloadFields {...fields} />
        <Disclosure
          summary={t('pluginMarketSettings.indexes')}
          open={indexesOpen ?? startsOpen}
          onOpenChange={setIndexesOpen}
        >
          <div className="market-settings">
            {settings.data && <MainIndexField {...fields} unreadable={isUnreadable(loaded.index)} />}
            <ExtraIndexesField {...fields} isUnreadable={isUnreadable} />
            <p className="ui-field-hint">{t('pluginMarketSettings.trustHint')}</p>
          </div>
        </Disclosure>
        {error && <Alert tone="danger" title={error} />}
        {saved && <Alert tone="success" title={t('pluginMarketSettings.saved')} />}
      </form>
    </Dialog>
  )
}

/**
 * An address that was typed but not added is saved too, so forgetting the Add button loses
 * nothing: extra ["a"] with " b " in the input gives ["a", "b"]. `defaultIndex` is left out
 * because it isn't the user's to change here.
 */
function toSave({ index, extra, newExtra, download, proxy }: Draft) {
  const typed = newExtra.trim()
  return { index: index.trim(), extra: typed ? [...extra, typed] : extra, download, proxy: proxy.trim() }
}

interface FieldsProps {
  draft: Draft
  disabled: boolean
  edit: (change: Partial<Draft>) => void
}

/**
 * The proxy field is there only while "proxy" is chosen, so its `required` can't block a save with
 * another source. Its text stays in the draft and is sent even when hidden.
 */
function DownloadFields({ draft, disabled, edit }: FieldsProps) {
  // The text keys are built from the values, so a new download source needs an entry under both
  // `downloads` and `downloadNotes`.
  const options = PLUGIN_DOWNLOAD_SOURCES.map((value) => ({
    value,
    label: t(`pluginMarketSettings.downloads.${value}`),
    description: t(`pluginMarketSettings.downloadNotes.${value}`),
  }))
  return (
    <>
      <Field label={t('pluginMarketSettings.download')} hint={t('pluginMarketSettings.downloadHint')}>
        {({ id }) => (
          <Select
            id={id}
            label={t('pluginMarketSettings.download')}
            value={draft.download}
            options={options}
            disabled={disabled}
            onChange={(download) => edit({ download })}
          />
        )}
      </Field>
      {draft.download === 'proxy' && (
        <Field label={t('pluginMarketSettings.proxy')} hint={t('pluginMarketSettings.proxyHint')}>
          {(control) => (
            <TextInput
              {...control}
              {...ADDRESS_INPUT}
              required
              placeholder="https://proxy.example/"
              value={draft.proxy}
              disabled={disabled}
              onChange={(event) => edit({ proxy: event.target.value })}
            />
          )}
        </Field>
      )}
    </>
  )
}

/**
 * Mounted only after the settings have loaded, because autofocus is decided on mount and the empty
 * placeholder would always claim it. `unreadable` speaks of the saved address, not of what is
 * being typed. The input turns read-only instead of disabled during a save, which lets it keep the
 * focus.
 */
function MainIndexField({ draft, disabled, edit, unreadable }: FieldsProps & { unreadable: boolean }) {
  const { index, defaultIndex } = draft
  return (
    <Field
      label={t('pluginMarketSettings.main')}
      hint={t(defaultIndex ? 'pluginMarketSettings.mainHint' : 'pluginMarketSettings.mainHintNoDefault')}
    >
      {(control) => (
        <div className="market-settings-row">
          <TextInput
            {...control}
            {...ADDRESS_INPUT}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- without a market, this field is why the dialog was opened
            autoFocus={!index}
            placeholder={defaultIndex || 'https://plugins.example/index.json'}
            value={index}
            readOnly={disabled}
            onChange={(event) => edit({ index: event.target.value })}
          />
          {unreadable && <UnreadableBadge />}
          {defaultIndex && index.trim() !== defaultIndex && (
            <Button
              size="sm"
              variant="ghost"
              disabled={disabled}
              onClick={() => edit({ index: defaultIndex })}
            >
              {t('pluginMarketSettings.useDefault')}
            </Button>
          )}
        </div>
      )}
    </Field>
  )
}

function ExtraIndexesField({
  draft,
  disabled,
  edit,
  isUnreadable,
}: FieldsProps & { isUnreadable: (url: string) => boolean }) {
  const { extra, newExtra } = draft
  const typed = newExtra.trim()
  // The set drops an address that is already listed and keeps the first one's place: ["a", "b"]
  // with "a" typed stays ["a", "b"]. The rows use the address as their key, so it has to be
  // unique.
  const add = () => edit({ extra: [...new Set([...extra, typed])], newExtra: '' })
  const addOnEnter = (event: KeyboardEvent) => {
    // An Enter that confirms a word in an input method must reach that method and not add a
    // half-typed address.
    if (event.key !== 'Enter' || isComposingKey(event)) return
    // Enter would otherwise submit the whole form. It is held back even when nothing is typed.
    event.preventDefault()
    if (typed) add()
  }
  return (
    <Field label={t('pluginMarketSettings.extra')} hint={t('pluginMarketSettings.extraHint')}>
      {(control) => (
        <div className="market-settings-list">
          {extra.map((url) => (
            <div key={url} className="market-settings-row">
              <span className="market-settings-address" title={url}>
                {url}
              </span>
              {isUnreadable(url) && <UnreadableBadge />}
              <IconButton
                size="sm"
                label={t('pluginMarketSettings.remove', { url })}
                disabled={disabled}
                onClick={() => edit({ extra: extra.filter((each) => each !== url) })}
              >
                <TrashIcon />
              </IconButton>
            </div>
          ))}
          {extra.length < PLUGIN_MARKET_EXTRA_MAX && (
            <div className="market-settings-row">
              <TextInput
                {...control}
                {...ADDRESS_INPUT}
                placeholder="https://studio.example/index.json"
                value={newExtra}
                disabled={disabled}
                onChange={(event) => edit({ newExtra: event.target.value })}
                onKeyDown={addOnEnter}
              />
              <Button size="sm" icon={<PlusIcon />} disabled={disabled || !typed} onClick={add}>
                {t('pluginMarketSettings.add')}
              </Button>
            </div>
          )}
        </div>
      )}
    </Field>
  )
}

function UnreadableBadge() {
  return <Badge tone="danger">{t('pluginMarketSettings.unreadable')}</Badge>
}
