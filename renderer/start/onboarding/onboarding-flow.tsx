import { useState, type ReactNode } from 'react'
import type { OnboardingState } from '#shared/core/onboarding.ts'
import { useAction } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { WindowDragRegion } from '../../shell/frame/page-frame.tsx'
import { readAppearance } from '../../ui/appearance/appearance.ts'
import { CloseIcon, SpinnerIcon } from '../../ui/icons/icon-set.tsx'
import { Button, IconButton, PlainButton } from '../../ui/kit/button.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import { resetModelCatalogs } from '../../widgets/models/model-catalog-store.ts'
import { ConnectStep } from './connect/connect-step.tsx'
import { OnboardingDefaultModel } from './connect/default-model.tsx'
import { useConnect } from './connect/use-connect.ts'
import './onboarding.css'
import './texts.ts'
import { WelcomeStep } from './welcome-step.tsx'

type Step = OnboardingState['step']

const ONBOARDING_STEPS: Step[] = ['welcome', 'connect']

interface OnboardingFlowProps {
  step: Step
  /** Opened again from Settings; it can be closed without finishing. */
  replaying: boolean
  onClose: () => void
  onStepChange: (step: Step) => Promise<unknown>
  onFinish: (status: 'completed' | 'skipped') => Promise<unknown>
}

/** The first set-up: language and appearance, then the agent and model that build the games. */
export function OnboardingFlow({ step, replaying, onClose, onStepChange, onFinish }: OnboardingFlowProps) {
  const action = useAction()
  const connect = useConnect(action)
  const [working, setWorking] = useState(false)
  const [appearance, setAppearance] = useState(readAppearance)
  const [, redraw] = useState(0)
  const busy = action.busy || working
  const { view, setView, catalog, chosen, providersError } = connect

  const goTo = (next: Step) => {
    if (busy) return
    if (next !== step) {
      return void action.run(async () => {
        await onStepChange(next)
        setView(undefined)
      })
    }
    setView(undefined)
    action.clearError()
  }
  const finish = () =>
    action.run(async () => {
      if (chosen.model) await connect.saveDefaultModel(chosen.model)
      await onFinish('completed')
    })
  const skip = () => action.run(() => onFinish('skipped'))

  const isConnecting = step === 'connect'
  const problem =
    action.error ?? (isConnecting ? (catalog.error ?? (view ? undefined : providersError)) : undefined)
  const retry = () => {
    if (action.error) return action.retry()
    resetModelCatalogs()
    connect.retry()
  }
  return (
    <main className="onboarding" aria-label={t('onboarding.welcome')} aria-busy={busy}>
      <WindowDragRegion />
      {replaying && (
        <div className="onboarding-close">
          <IconButton label={t('common.close')} disabled={busy} onClick={onClose}>
            <CloseIcon />
          </IconButton>
        </div>
      )}
      <div className="onboarding-page">
        <div className="onboarding-content" key={`${step} ${view?.kind ?? ''}`}>
          {isConnecting ? (
            <ConnectStep
              connect={connect}
              action={action}
              busy={busy}
              onBack={() => goTo('welcome')}
              onBusyChange={setWorking}
            />
          ) : (
            <WelcomeStep
              appearance={appearance}
              onAppearanceChange={setAppearance}
              onLanguageChange={() => redraw((count) => count + 1)}
            />
          )}
          {problem && (
            <Alert
              tone="danger"
              action={
                <Button size="sm" variant="ghost" disabled={busy} onClick={retry}>
                  {t('common.retry')}
                </Button>
              }
            >
              {problem}
            </Alert>
          )}
        </div>
      </div>
      <footer className="onboarding-footer">
        {!view && (
          <div>
            {!isConnecting ? (
              <OnboardingCta disabled={busy} loading={busy} onClick={() => goTo('connect')}>
                {t('onboarding.continue')}
              </OnboardingCta>
            ) : chosen.model ? (
              <>
                <OnboardingDefaultModel
                  models={chosen.models}
                  model={chosen.model}
                  busy={busy}
                  onChange={(model) => connect.chooseModel(model)}
                />
                <OnboardingCta disabled={busy} loading={action.busy} onClick={() => void finish()}>
                  {t('onboarding.enterStudio')}
                </OnboardingCta>
              </>
            ) : (
              <Button variant="ghost" disabled={busy} onClick={() => void skip()}>
                {t('onboarding.skipStep')}
              </Button>
            )}
          </div>
        )}
        <nav className="onboarding-progress" aria-label={t('onboarding.gettingStarted')}>
          {ONBOARDING_STEPS.map((each, at) => {
            const title = t(each === 'welcome' ? 'onboarding.welcomeStep' : 'onboarding.providerStep')
            const label = t('onboarding.step', { number: at + 1, title })
            return (
              <PlainButton
                key={each}
                aria-label={label}
                title={title}
                aria-current={each === step ? 'step' : undefined}
                disabled={busy}
                onClick={() => goTo(each)}
              />
            )
          })}
        </nav>
      </footer>
    </main>
  )
}

interface OnboardingCtaProps {
  disabled: boolean
  loading: boolean
  onClick: () => void
  children: ReactNode
}

function OnboardingCta({ disabled, loading, onClick, children }: OnboardingCtaProps) {
  return (
    <Button
      variant="primary"
      className="onboarding-cta"
      disabled={disabled}
      aria-busy={loading || undefined}
      icon={loading && <SpinnerIcon />}
      onClick={onClick}
    >
      {children}
    </Button>
  )
}
