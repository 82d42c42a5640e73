/*
 * Runs one sign-in from start to end. Mounting starts an operation at the service and follows its
 * events, which become a prompt, a notification or one of the three endings reported through the
 * callbacks. The ref with the operation's id ties it together: events, answers and cancelling all
 * go by it, and it is emptied as soon as the operation is over or given up.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type {
  ModelAuthEvent,
  SignInMethod,
  SignInNotification,
  SignInPrompt,
} from '#shared/models/sign-in.ts'
import { followProviderLogin } from '../../client/event-followers.ts'
import { knownErrorText } from '../../client/known-errors.ts'
import { notifyModelsChanged } from '../../client/models-changed.ts'
import {
  cancelProviderLogin,
  respondProviderLogin,
  startProviderLogin,
} from '../../client/requests/providers.ts'
import { t } from '../../i18n/translate.ts'
import { useOpenExternalLink } from '../parts/external-links.tsx'
import './texts.ts'

interface SignInOptions {
  providerId: string
  method: SignInMethod
  onCompleted: () => void
  onCancelled: () => void
  onFailed?: (error: string) => void
}

/** One sign-in at a provider, cancelled on unmount. Remount for another provider or method. */
export function useProviderSignIn({ providerId, method, onCompleted, onCancelled, onFailed }: SignInOptions) {
  /** The id of the service's running operation. Events and answers of any other are stale. */
  const operation = useRef<string>(undefined)
  const [prompt, setPrompt] = useState<{ id: string; value: SignInPrompt }>()
  const [notification, setNotification] = useState<SignInNotification>()
  const [error, setError] = useState<string>()
  // This stays set, whereas the error text is cleared by the next answer.
  const [hasFailed, setFailed] = useState(false)
  const [responding, setResponding] = useState(false)
  const { open: openBrowser, failedUrl } = useOpenExternalLink()
  // The last address opened without a click, so that a repeated notification doesn't open the
  // browser again.
  const opened = useRef<string>(undefined)

  const fail = useEffectEvent((message: string) => {
    setError(message)
    setFailed(true)
    onFailed?.(message)
  })
  // As an effect event it sees the latest callbacks, although the effect that subscribes doesn't
  // run again when they change.
  const accept = useEffectEvent((event: ModelAuthEvent) => {
    if (event.operationId !== operation.current) return
    if (event.type === 'prompt') return setPrompt({ id: event.promptId, value: event.prompt })
    if (event.type === 'notification') {
      setNotification(event.notification)
      const url = externalSignInUrl(event.notification)
      if (method !== 'oauth' || !url || url === opened.current) return
      opened.current = url
      return void openBrowser(url)
    }
    // The other event types end the operation. The id is cleared before the callbacks run, so an
    // unmount that they cause doesn't cancel an operation that is already over.
    operation.current = undefined
    if (event.type === 'error') return fail(knownErrorText(event, event.error))
    if (event.type === 'cancelled') return onCancelled()
    notifyModelsChanged()
    onCompleted()
  })

  useEffect(() => {
    let gone = false
    let stopFollowing: (() => void) | undefined
    startProviderLogin(providerId, method).then(
      (id) => {
        // The component was unmounted before the id arrived. Its cleanup had nothing to cancel
        // then, so it happens here.
        if (gone) return cancelQuietly(id)
        operation.current = id
        stopFollowing = followProviderLogin(id, {
          onEvent: (event) => accept(event),
          onError: () => fail(t('providers.authInterrupted')),
        })
      },
      (failure: Error) => gone || fail(failure.message),
    )
    // A lost connection leaves the id in place, so this still cancels the operation after one.
    return () => {
      gone = true
      stopFollowing?.()
      const id = operation.current
      operation.current = undefined
      if (id) void cancelQuietly(id)
    }
  }, [providerId, method])

  const respond = async (value: string) => {
    // Without a prompt there is nothing to answer, and a second answer is dropped while one is on
    // its way.
    if (!operation.current || !prompt || responding) return
    setResponding(true)
    setError(undefined)
    try {
      await respondProviderLogin(operation.current, prompt.id, value)
      // The next prompt can arrive before this request returns, so only the answered one is
      // removed. If the request fails, the prompt stays and the error goes to the caller.
      setPrompt((current) => (current?.id === prompt.id ? undefined : current))
    } finally {
      setResponding(false)
    }
  }
  const cancel = async () => {
    const id = operation.current
    // With the id cleared first, the service's own cancelled event is stale and onCancelled isn't
    // called twice.
    operation.current = undefined
    if (id) await cancelQuietly(id)
    onCancelled()
  }
  const external = notification && externalSignInUrl(notification)
  return {
    prompt,
    notification,
    external,
    error,
    hasFailed,
    responding,
    respond,
    cancel,
    openBrowser,
    failedUrl,
  }
}

/** The operation may have ended by itself. */
function cancelQuietly(operationId: string) {
  return cancelProviderLogin(operationId).catch(() => {})
}

/**
 * The page to open for a notification, if it has one. An info gives its first link, and progress
 * gives none.
 */
function externalSignInUrl(notification: SignInNotification): string | undefined {
  switch (notification.type) {
    case 'auth_url':
      return notification.url
    case 'device_code':
      return notification.verificationUri
    case 'info':
      return notification.links?.[0]?.url
    case 'progress':
      return undefined
  }
}
