import { useState } from 'react'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import type { SignInMethod } from '#shared/models/sign-in.ts'
import { t } from '../../../i18n/translate.ts'
import {
  groupProviders,
  isLocalProviderPreset,
  withLocalProviderPresets,
  type LocalPreset,
} from '../../../settings/providers/provider-groups.ts'
import {
  CheckIcon,
  ChevronDownIcon,
  EditIcon,
  PlusIcon,
  PowerIcon,
  ServerIcon,
} from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { SearchInput } from '../../../ui/kit/fields.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { PROVIDER_MARKS } from '../../../widgets/providers/provider-marks.ts'
import '../../../widgets/providers/provider-mark.css'
import { isProviderConnected } from './agent-choice.ts'
import { OnboardingList, OnboardingRow } from './onboarding-list.tsx'
import '../texts.ts'
import '../../../settings/providers/texts.ts'

interface OnboardingProviderPickerProps {
  /** `undefined` while they are loading. */
  providers: readonly ProviderSummary[] | undefined
  busy: boolean
  /** The one whose model would be used. */
  activeProvider: string | undefined
  /** A connected provider can have all its models turned off. */
  hasModels: (providerId: string) => boolean
  onChoose: (provider: ProviderSummary, method: SignInMethod) => void
  onSelectConnected: (provider: ProviderSummary) => void
  onEditConnected: (provider: ProviderSummary) => void
  onChooseLocal: (preset: LocalPreset) => void
  onAdd: () => void
}

/** The providers of language models: connected ones first, then the popular ones. */
export function OnboardingProviderPicker({ providers, onAdd, ...rows }: OnboardingProviderPickerProps) {
  const [search, setSearch] = useState('')
  const [expanded, setExpanded] = useState(false)
  const wanted = search.trim().toLowerCase()
  const found = withLocalProviderPresets(providers ?? []).filter(({ name, id, preset = '' }) =>
    `${name} ${id} ${preset}`.toLowerCase().includes(wanted),
  )
  const { connected, popular, local, more } = groupProviders(found, {
    isConnected: isProviderConnected,
    isFree: () => false,
    isLocal: isLocalProviderPreset,
  })
  const top = [...connected, ...popular, ...local]
  const isCollapsed = !wanted && !expanded && top.length > 0 && more.length > 0
  const shown = isCollapsed ? top : [...top, ...more]
  return (
    <section className="onboarding-section" aria-label={t('onboarding.providers')}>
      <header>
        <h2>{t('onboarding.providers')}</h2>
        <Button
          size="sm"
          variant="ghost"
          icon={<PlusIcon size="sm" />}
          aria-label={t('onboarding.addCustomProvider')}
          disabled={rows.busy}
          onClick={onAdd}
        >
          {t('providers.custom')}
        </Button>
      </header>
      <SearchInput
        value={search}
        onChange={setSearch}
        label={t('providers.search')}
        placeholder={t('onboarding.searchProviders')}
      />
      {providers ? (
        <OnboardingList>
          {shown.map((provider) => (
            <ProviderRow key={provider.id} provider={provider} {...rows} />
          ))}
          {shown.length === 0 && <p className="onboarding-empty">{t('onboarding.noProviders')}</p>}
          {isCollapsed && (
            <button type="button" className="onboarding-more" onClick={() => setExpanded(true)}>
              <ChevronDownIcon />
              {t('providers.group.more')} ({more.length})
            </button>
          )}
        </OnboardingList>
      ) : (
        <p className="onboarding-empty" role="status">
          <Spinner size="sm" /> {t('onboarding.loadingProviders')}
        </p>
      )}
    </section>
  )
}

type ProviderRowProps = Omit<OnboardingProviderPickerProps, 'providers' | 'onAdd'> & {
  provider: ProviderSummary
}

function ProviderRow({
  provider,
  busy,
  activeProvider,
  hasModels,
  onChoose,
  onSelectConnected,
  onEditConnected,
  onChooseLocal,
}: ProviderRowProps) {
  const { name } = provider
  const mark = <OnboardingProviderMark id={provider.id} preset={provider.preset} />
  if (isProviderConnected(provider) && provider.enabled) {
    return (
      <OnboardingRow
        mark={mark}
        name={name}
        note={hasModels(provider.id) ? undefined : t('onboarding.noModels')}
        pressed={provider.id === activeProvider}
        disabled={busy}
        onClick={() => onSelectConnected(provider)}
      >
        {(provider.custom || provider.credentialType) && (
          <IconButton
            size="sm"
            label={`${t('common.edit')} · ${name}`}
            disabled={busy}
            onClick={() => onEditConnected(provider)}
          >
            <EditIcon size="sm" />
          </IconButton>
        )}
        <CheckIcon alt={t('providers.status.connected')} />
      </OnboardingRow>
    )
  }
  if (isProviderConnected(provider)) {
    return (
      <OnboardingRow mark={mark} name={name}>
        <IconButton
          size="sm"
          label={t('common.enable')}
          disabled={busy}
          onClick={() => onSelectConnected(provider)}
        >
          <PowerIcon size="sm" />
        </IconButton>
      </OnboardingRow>
    )
  }
  if (!provider.custom && isLocalProviderPreset(provider)) {
    return (
      <OnboardingRow mark={mark} name={name} note={t('onboarding.localModel')}>
        <Button
          size="sm"
          aria-label={`${t('onboarding.configure')} · ${name}`}
          disabled={busy}
          onClick={() => onChooseLocal(provider.preset)}
        >
          {t('onboarding.configure')}
        </Button>
      </OnboardingRow>
    )
  }
  const methods = provider.custom ? (['api_key'] as const) : provider.methods.map(({ type }) => type)
  const labels = {
    oauth: t('common.signIn'),
    api_key: t(provider.custom ? 'onboarding.configure' : 'providers.apiKey'),
  }
  return (
    <OnboardingRow mark={mark} name={name}>
      {methods.map((method) => (
        <Button
          key={method}
          size="sm"
          aria-label={`${labels[method]} · ${name}`}
          disabled={busy}
          onClick={() => onChoose(provider, method)}
        >
          {labels[method]}
        </Button>
      ))}
    </OnboardingRow>
  )
}

export function OnboardingProviderMark({ id, preset }: { id: string; preset?: string }) {
  const mark = PROVIDER_MARKS.get(preset ?? '') ?? PROVIDER_MARKS.get(id)
  if (!mark) return <ServerIcon size={18} />
  return <img className={`provider-mark is-${mark.tone}`} src={mark.src} width={20} height={20} alt="" />
}
