import { useState } from 'react'
import type { OnboardingState } from '#shared/core/onboarding.ts'
import { waitForService } from '../../client/api-request.ts'
import { getOnboarding, saveOnboarding } from '../../client/requests/settings.ts'
import { useRead } from '../../client/use-read.ts'

const FIRST_STATE: OnboardingState = { version: 1, status: 'pending', step: 'welcome' }

/** How far the person is with the first set-up. While `active` it is read from the service. */
export function useOnboardingState(active: boolean) {
  const [replay, setReplay] = useState<OnboardingState>()
  const saved = useRead(['onboarding'], () => waitForService().then(getOnboarding), {
    enabled: active && !replay,
  })

  const save = async (status: OnboardingState['status'], step: OnboardingState['step']) => {
    saved.set(await saveOnboarding({ status, step }))
    if (status !== 'pending') setReplay(undefined)
  }
  return {
    state: replay ?? saved.data,
    error: saved.error,
    /** Reopened by a person who has already finished: nothing is saved until they finish again. */
    replaying: replay !== undefined,
    save,
    changeStep: async (step: OnboardingState['step']) => {
      if (replay) setReplay({ ...FIRST_STATE, step })
      else await save('pending', step)
    },
    open: (step: OnboardingState['step'] = 'welcome') => setReplay({ ...FIRST_STATE, step }),
    close: () => setReplay(undefined),
    retry: () => void saved.reload(),
  }
}
