/*
 * Walks a person through connecting a provider by key or browser sign-in. The useProviderSignIn
 * hook drives the exchange: it supplies the current prompt, an external link, notifications and
 * errors, and SignIn turns them into a question form, a waiting view or a failure view. Answers go
 * back through respond, after the Base URL has been saved where one is asked for. The outer
 * component exists to restart the exchange, which it does by changing a React key.
 */
import { useState, type FormEvent } from 'react'
import { ownEntry } from '#shared/core/record.ts'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import type { SignInMethod, SignInNotification } from '#shared/models/sign-in.ts'
import { useAction } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { ExternalLinkIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { Field, TextInput } from '../../ui/kit/fields.tsx'
import { Select } from '../../ui/kit/select.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { OpenLinkFailedNotice } from '../parts/external-links.tsx'
import { BaseUrlField, useOpenAIEndpoint } from './openai-endpoint.tsx'
import './provider-credential-entry.css'
import { useProviderSignIn } from './use-provider-sign-in.ts'
import './texts.ts'

interface ProviderCredentialEntryProps {
  provider: ProviderSummary
  method: SignInMethod
  /** Called when the person cancels. */
  onBack: () => void
  onCompleted: () => void
  onFailed?: (error: string) => void
}

/** Connects a provider: asks what the service wants to know, and sends the person to the browser and back. */
export function ProviderCredentialEntry(props: ProviderCredentialEntryProps) {
  // Counts retries; its only use is to change the key below.
  const [attempt, setAttempt] = useState(0)
  // For provider foo a retry turns "foo api_key 0" into "foo api_key 1". React then drops the old
  // SignIn with its typed text and hook state and mounts a fresh one. A change of provider or
  // method restarts it in the same way.
  const key = `${props.provider.id} ${props.method} ${attempt}`
  return <SignIn key={key} {...props} onRetry={() => setAttempt(attempt + 1)} />
}

function SignIn({
  provider,
  method,
  onBack,
  onCompleted,
  onFailed,
  onRetry,
}: ProviderCredentialEntryProps & { onRetry: () => void }) {
  const signIn = useProviderSignIn({
    providerId: provider.id,
    method,
    onCompleted,
    onCancelled: onBack,
    onFailed,
  })
  const { prompt, external, responding } = signIn
  const isReplacingKey = provider.configured && method === 'api_key'
  const endpoint = useOpenAIEndpoint(isReplacingKey ? '' : provider.id)
  // The address belongs to the key form; a browser sign-in never asks for it.
  const asksForAddress = endpoint.supported && method === 'api_key'
  // Keeps the answer together with the id of the prompt it was typed for.
  const [typed, setTyped] = useState({ promptId: '', text: '' })
  const submitting = useAction()
  // Text counts for its own prompt only. If "abc" was typed for prompt a and prompt b arrives, the
  // ids differ and the field starts empty, so a secret is not carried into the next question.
  const text = typed.promptId === prompt?.id ? typed.text : ''

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    // Ignores a submit when there is nothing to answer or an answer is already on its way.
    if (!prompt || responding) return
    const isChoice = prompt.value.type === 'select'
    await submitting.run(async () => {
      // Has to finish before the answer is sent: if saving the address fails, the rejection skips
      // respond and the key is not sent.
      if (asksForAddress) await endpoint.save()
      // A select displays its first option without storing it, so an untouched choice still has
      // empty text here and needs the same default that PromptField shows.
      await signIn.respond(isChoice ? text || firstOption(prompt.value) : text)
    })
  }
  // Cancelling goes through the hook, which was given onBack as onCancelled, so the exchange gets
  // the cancel too.
  const cancelButton = <Button onClick={() => void signIn.cancel()}>{t('common.cancel')}</Button>
  // One message at a time, with the person's own submit ahead of the sign-in and the address.
  const error = submitting.error ?? signIn.error ?? endpoint.error
  // With a link to open, the browser is the main route and typing a code the second one, so the
  // waiting view stays and the code form goes below it. Without a link the same prompt is asked as
  // an ordinary question.
  const hasFallback = prompt?.value.type === 'manual_code' && external !== undefined
  const change = (value: string) => prompt && setTyped({ promptId: prompt.id, text: value })
  // A failed exchange is not resumed: the form gives way to a retry that mounts a new SignIn.
  if (signIn.hasFailed) {
    return (
      <div className="provider-credential-entry">
        <p className="provider-credential-error" role="alert">
          {error}
        </p>
        <footer>
          {cancelButton}
          <Button variant="primary" onClick={onRetry}>
            {t('common.tryAgain')}
          </Button>
        </footer>
      </div>
    )
  }
  // The question form's button also waits for a non-blank address when one is asked for. An
  // optional prompt may be sent blank, and so may a choice, which falls back to its first option.
  return (
    <div className="provider-credential-entry">
      {prompt && !hasFallback ? (
        <form onSubmit={(event) => void submit(event)}>
          {asksForAddress && <BaseUrlField endpoint={endpoint} />}
          <PromptField
            {...promptTexts(provider, method, prompt.value, isReplacingKey)}
            prompt={prompt.value}
            value={text}
            onChange={change}
          />
          <footer>
            {cancelButton}
            <Button
              type="submit"
              variant="primary"
              disabled={
                responding ||
                endpoint.busy ||
                (asksForAddress && !endpoint.baseUrl.trim()) ||
                (needsText(prompt.value) && !text.trim())
              }
            >
              {isReplacingKey ? t('providers.saveKey') : t('common.continue')}
            </Button>
          </footer>
        </form>
      ) : (
        <>
          <div className="provider-sign-in-waiting" role="status">
            <Spinner />
            <strong>{t(method === 'oauth' ? 'providers.waitingSignIn' : 'providers.preparing')}</strong>
            <span>
              {external && method === 'oauth'
                ? t('providers.finishInBrowser')
                : signInNotificationText(signIn.notification)}
            </span>
            {signIn.notification?.type === 'device_code' && <code>{signIn.notification.userCode}</code>}
          </div>
          <footer>
            {cancelButton}
            {external && (
              <Button
                variant="primary"
                icon={<ExternalLinkIcon />}
                onClick={() => void signIn.openBrowser(external)}
              >
                {t(method === 'oauth' ? 'providers.openBrowserAgain' : 'providers.openBrowser')}
              </Button>
            )}
          </footer>
          <OpenLinkFailedNotice url={signIn.failedUrl} />
          {hasFallback && (
            <form onSubmit={(event) => void submit(event)}>
              <Field label={t('providers.redirectHint')}>
                {(control) => (
                  <TextInput
                    {...control}
                    value={text}
                    placeholder={placeholderOf(prompt.value)}
                    spellCheck={false}
                    onChange={(event) => change(event.target.value)}
                  />
                )}
              </Field>
              <footer>
                <Button type="submit" disabled={responding || !text.trim()}>
                  {t('common.continue')}
                </Button>
              </footer>
            </form>
          )}
        </>
      )}
      {error && (
        <p className="provider-credential-error" role="alert">
          {error}
        </p>
      )}
    </div>
  )
}

/**
 * Taken from the hook's return type, so the prompt kinds handled below follow the hook.
 */
type Prompt = NonNullable<ReturnType<typeof useProviderSignIn>['prompt']>['value']

interface PromptFieldProps {
  prompt: Prompt
  label: string
  placeholder?: string
  value: string
  onChange: (value: string) => void
}

function PromptField({ prompt, label, placeholder, value, onChange }: PromptFieldProps) {
  // The text input is keyed by the prompt's message, so a new question gets a new element and
  // autofocus works again. Options whose id is in SIGN_IN_WAYS get the translated name; the others
  // keep the label they came with.
  return (
    <Field label={label}>
      {(control) =>
        prompt.type === 'select' ? (
          <Select
            {...control}
            label={label}
            value={value || firstOption(prompt)}
            options={prompt.options.map(({ id, label: name }) => ({
              value: id,
              label: ownEntry(SIGN_IN_WAYS, id)?.() ?? name,
            }))}
            onChange={onChange}
          />
        ) : (
          <TextInput
            {...control}
            key={prompt.message}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person asked to be asked
            autoFocus
            type={prompt.type === 'secret' ? 'password' : 'text'}
            autoComplete={prompt.type === 'secret' ? 'new-password' : 'off'}
            spellCheck={false}
            placeholder={placeholder}
            value={value}
            onChange={(event) => onChange(event.target.value)}
          />
        )
      }
    </Field>
  )
}

/** The ways to sign in that the agent framework offers, by its ids. */
const SIGN_IN_WAYS: Record<string, () => string> = {
  // These are functions so that t runs when an option is drawn; plain strings would be fixed when
  // the module loads.
  browser: () => t('providers.signInWays.browser'),
  copy_code: () => t('providers.signInWays.code'),
  device_code: () => t('providers.signInWays.device'),
  'device-code': () => t('providers.signInWays.device'),
}

/** Plain questions for a key are asked in our own words, in the person's language. */
function promptTexts(
  provider: ProviderSummary,
  method: SignInMethod,
  prompt: Prompt,
  isReplacingKey: boolean,
) {
  // Replaces the prompt's own message with a translated label, whatever the choice offers.
  if (method === 'oauth' && prompt.type === 'select') return { label: t('providers.signInWay') }
  if (isReplacingKey && prompt.type === 'secret') {
    return { label: t('providers.newApiKey'), placeholder: t('providers.replaceKeyPlaceholder') }
  }
  // A provider without a key method gives an empty label, which fails the pattern below and leaves
  // the prompt's own wording in place.
  const keyLabel = provider.methods.find(({ type }) => type === 'api_key')?.label ?? ''
  // Recognises a question that says no more than "enter the key". With the label "Foo API key",
  // the message "Enter Foo API key" is plain and gets the translated text. "Enter Foo API key for
  // your team" is not, and neither is the label "FooAPI key", as the pattern wants a space or the
  // start before "API".
  const isPlain =
    method === 'api_key' &&
    prompt.type === 'secret' &&
    /(?:^| )API key$/.test(keyLabel) &&
    prompt.message === `Enter ${keyLabel}`
  // A message that is not plain may carry instructions, so it is shown as it came.
  if (!isPlain) return { label: prompt.message, placeholder: placeholderOf(prompt) }
  const { name } = provider
  return {
    label: t('providers.connect.enterApiKey', { name }),
    placeholder: t('providers.keyPlaceholder', { name }),
  }
}

function signInNotificationText(notification: SignInNotification | undefined) {
  if (!notification) return t('providers.auth.starting')
  if (notification.type === 'device_code') return t('providers.auth.deviceCode')
  // Instructions that come with the link take precedence over the general text.
  if (notification.type === 'auth_url') return notification.instructions ?? t('providers.auth.complete')
  return notification.type === 'progress' ? t('providers.auth.working') : notification.message
}

/**
 * Gives the default that PromptField displays and submit sends; both must use it, or the person
 * would send something other than what is shown. A select without options gives an empty string.
 */
function firstOption(prompt: Prompt) {
  return prompt.type === 'select' ? (prompt.options[0]?.id ?? '') : ''
}

function placeholderOf(prompt: Prompt) {
  return prompt.type === 'select' ? undefined : prompt.placeholder
}

/**
 * A select never blocks the button, because firstOption stands in for a missing choice.
 */
function needsText(prompt: Prompt) {
  return prompt.type !== 'select' && !prompt.optional
}
