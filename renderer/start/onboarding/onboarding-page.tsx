import { lazy, Suspense } from 'react'
import { reloadIfLanguageChanged } from '../../i18n/language.ts'
import { t } from '../../i18n/translate.ts'
import { WindowDragRegion } from '../../shell/frame/page-frame.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { EmptyState } from '../../ui/kit/messages.tsx'
import { LoadingState } from '../../ui/kit/waiting.tsx'
import './onboarding-page.css'
import './texts.ts'
import type { useOnboardingState } from './use-onboarding-state.ts'

const OnboardingFlow = lazy(async () => ({
  default: (await import('./onboarding-flow.tsx')).OnboardingFlow,
}))

interface OnboardingPageProps {
  onboarding: ReturnType<typeof useOnboardingState>
  onFinished: () => void
}

/** In place of Home until the first set-up is finished, and while nobody knows yet whether it is. */
export function OnboardingPage({ onboarding, onFinished }: OnboardingPageProps) {
  const { state, error, replaying, save, changeStep, close, retry } = onboarding
  // No frame yet: on a first start the set-up would replace it a moment later.
  const pending = (
    <main className="onboarding-pending" aria-busy>
      <WindowDragRegion />
      <LoadingState label={t('onboarding.preparing')} />
    </main>
  )
  if (!state && !error) return pending
  if (!state) {
    return (
      <main className="route-loading">
        <WindowDragRegion />
        <EmptyState
          fill
          tone="error"
          title={t('common.somethingWrong')}
          description={error}
          action={
            <Button size="sm" onClick={retry}>
              {t('common.retry')}
            </Button>
          }
        />
      </main>
    )
  }
  return (
    <Suspense fallback={pending}>
      <OnboardingFlow
        step={state.step}
        replaying={replaying}
        onClose={() => {
          close()
          reloadIfLanguageChanged()
        }}
        onStepChange={changeStep}
        onFinish={async (status) => {
          await save(status, state.step)
          onFinished()
          reloadIfLanguageChanged()
        }}
      />
    </Suspense>
  )
}
