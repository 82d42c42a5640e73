import type { ReactNode } from 'react'
import type { Action } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { CustomProviderDialog } from '../../../settings/providers/custom-provider/custom-provider-dialog.tsx'
import { ProviderCredentialEntry } from '../../../settings/providers/provider-credential-entry.tsx'
import { LOCAL_PROVIDER_PRESETS } from '../../../settings/providers/provider-groups.ts'
import { ArrowLeftIcon } from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import { OnboardingHeading } from '../onboarding-heading.tsx'
import { BUILT_IN_AGENT, hasModels, offeredProviders } from './agent-choice.ts'
import { OnboardingAgentList } from './agent-list.tsx'
import { OnboardingProviderMark, OnboardingProviderPicker } from './provider-picker.tsx'
import type { ConnectView, useConnect } from './use-connect.ts'
import '../texts.ts'

interface ConnectStepProps {
  connect: ReturnType<typeof useConnect>
  action: Action
  busy: boolean
  onBack: () => void
  /** Reports that a list or a form is busy, which blocks the rest of the flow. */
  onBusyChange: (busy: boolean) => void
}

/** The step that chooses what runs the agent's turns: a coding agent on this computer, or a provider's model. */
export function ConnectStep({ connect, action, busy, onBack, onBusyChange }: ConnectStepProps) {
  const { view, setView, catalog, chosen, providers } = connect
  const closeView = () => setView(undefined)

  if (view?.kind === 'credential') {
    const { provider, method } = view
    const { id, name, preset } = provider
    return (
      <>
        <StepHead busy={busy} onBack={closeView}>
          <OnboardingProviderMark id={id} preset={preset} />
          <OnboardingHeading>{t('onboarding.connectProvider', { name })}</OnboardingHeading>
        </StepHead>
        {method === 'api_key' && <p className="onboarding-lead">{t('onboarding.keyLocal')}</p>}
        <ProviderCredentialEntry
          provider={provider}
          method={method}
          onBack={closeView}
          onCompleted={() => connect.providerConnected(id)}
          onFailed={(message) => {
            closeView()
            action.fail(message, () => void connect.connect(provider, method))
          }}
        />
      </>
    )
  }
  if (view) {
    return (
      <>
        <StepHead busy={busy} onBack={closeView}>
          <h1 className="onboarding-heading">{formTitle(view)}</h1>
        </StepHead>
        <CustomProviderDialog
          settings={view.kind === 'edit' ? view.settings : undefined}
          initialProvider={view.kind === 'preset' ? LOCAL_PROVIDER_PRESETS[view.preset] : undefined}
          initialFocus={view.kind === 'preset' ? 'baseUrl' : 'name'}
          onSavingChange={onBusyChange}
          onClose={closeView}
          onSaved={({ id }) => connect.providerConnected(id)}
        />
      </>
    )
  }
  return (
    <>
      <StepHead busy={busy} onBack={onBack}>
        <OnboardingHeading>{t('onboarding.chooseProvider')}</OnboardingHeading>
      </StepHead>
      <OnboardingAgentList
        busy={busy}
        models={catalog.models}
        loadingAgents={catalog.loadingRuntimes}
        selected={chosen.agent}
        onSelect={connect.selectAgent}
        onBusyChange={onBusyChange}
      >
        <OnboardingProviderPicker
          providers={providers && offeredProviders(providers)}
          busy={busy}
          activeProvider={chosen.agent === BUILT_IN_AGENT ? chosen.model?.provider : undefined}
          hasModels={(id) => hasModels(catalog, id)}
          onChoose={(provider, method) => void connect.connect(provider, method)}
          onSelectConnected={(provider) => connect.selectConnected(provider)}
          onEditConnected={(provider) => connect.changeCredentials(provider)}
          onChooseLocal={(preset) => connect.openForm({ kind: 'preset', preset })}
          onAdd={() => connect.openForm({ kind: 'custom' })}
        />
      </OnboardingAgentList>
      {catalog.loadingRuntimes?.length ? (
        <p className="onboarding-lead" role="status">
          {t('onboarding.loadingAgentModels')}
        </p>
      ) : null}
    </>
  )
}

interface StepHeadProps {
  busy: boolean
  onBack: () => void
  children: ReactNode
}

function StepHead({ busy, onBack, children }: StepHeadProps) {
  return (
    <header className="onboarding-step-head">
      <IconButton label={t('common.back')} disabled={busy} onClick={onBack}>
        <ArrowLeftIcon />
      </IconButton>
      <div>{children}</div>
    </header>
  )
}

function formTitle(view: Exclude<ConnectView, { kind: 'credential' }>) {
  if (view.kind === 'edit') return t('onboarding.editProvider')
  return view.kind === 'preset' ? LOCAL_PROVIDER_PRESETS[view.preset].name : t('onboarding.addProvider')
}
