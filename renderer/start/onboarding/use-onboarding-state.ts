import { useEffect, useRef, useState } from 'react'
import type { OnboardingState } from '#shared/core/onboarding.ts'
import { waitForService } from '../../client/api-request.ts'
import { getOnboarding, saveOnboarding } from '../../client/requests/settings.ts'
import { useReadyGeneration } from '../../client/use-runtime-state.ts'

const FIRST_STATE: OnboardingState = { version: 1, status: 'pending', step: 'welcome' }

/** How far the person is with the first set-up. While `active` it is read from the service. */
export function useOnboardingState(active: boolean) {
  const generation = useReadyGeneration()
  const [state, setState] = useState<OnboardingState>()
  const [error, setError] = useState<string>()
  const [replaying, setReplaying] = useState(false)
  const [attempt, setAttempt] = useState(0)
  const latestRead = useRef<object>(undefined)

  const isReading = active && !replaying
  useEffect(() => {
    if (!isReading) return
    const read = {}
    latestRead.current = read
    waitForService()
      .then(getOnboarding)
      .then(
        (answer) => {
          if (latestRead.current !== read) return
          setState(answer)
          setError(undefined)
        },
        (failure: Error) => latestRead.current === read && setError(failure.message),
      )
  }, [isReading, generation, attempt])

  const save = async (status: OnboardingState['status'], step: OnboardingState['step']) => {
    latestRead.current = undefined // what it answers is out of date
    setState(await saveOnboarding({ status, step }))
    if (status !== 'pending') setReplaying(false)
  }
  return {
    state,
    error,
    /** Opened again by a person who has finished: nothing is kept until they finish again. */
    replaying,
    save,
    changeStep: async (step: OnboardingState['step']) => {
      if (replaying) setState({ ...FIRST_STATE, step })
      else await save('pending', step)
    },
    open: (step: OnboardingState['step'] = 'welcome') => {
      latestRead.current = undefined
      setError(undefined)
      setState({ ...FIRST_STATE, step })
      setReplaying(true)
    },
    close: () => {
      setState(undefined)
      setReplaying(false)
    },
    retry: () => {
      setError(undefined)
      setAttempt(attempt + 1)
    },
  }
}
