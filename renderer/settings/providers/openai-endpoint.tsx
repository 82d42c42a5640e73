/*
 * Keeps the state of the address that OpenAI requests go to, and draws its input. The hook reads
 * the saved address, lays the typed text over it and offers save and reset. `BaseUrlField` is the
 * input alone, so its caller supplies the form and the buttons.
 */
import { useState } from 'react'
import { getOpenAIEndpoint, setOpenAIEndpoint } from '../../client/requests/providers.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { Field, TextInput } from '../../ui/kit/fields.tsx'
import './texts.ts'

type OpenAIEndpoint = ReturnType<typeof useOpenAIEndpoint>

/** Where requests to OpenAI go: many people reach it through a relay. No other provider has this. */
export function useOpenAIEndpoint(providerId: string) {
  const supported = providerId === 'openai'
  const saved = useRead(['openai-endpoint'], () => getOpenAIEndpoint(), { enabled: supported })
  const [typed, setTyped] = useState<string>()
  const [saving, setSaving] = useState(false)
  const savedBaseUrl = saved.data?.baseUrl ?? ''
  // Typed text wins even when it is empty, so clearing the input doesn't bring the saved address
  // back.
  const baseUrl = typed ?? savedBaseUrl

  /** Rejects when it fails: it is one step of the form's action. */
  const save = async () => {
    if (!supported) return
    setSaving(true)
    // The answer becomes the saved value before the typed text is dropped. If the request fails,
    // neither happens and the text stays.
    saved.set(await setOpenAIEndpoint(baseUrl.trim()).finally(() => setSaving(false)))
    setTyped(undefined)
  }
  return {
    supported,
    baseUrl,
    savedBaseUrl,
    setBaseUrl: setTyped,
    reset: () => setTyped(undefined),
    dirty: baseUrl.trim() !== savedBaseUrl,
    busy: saving || saved.loading,
    error: saved.error,
    save,
  }
}

export function BaseUrlField({ endpoint }: { endpoint: OpenAIEndpoint }) {
  return (
    <Field label={t('providers.baseUrl')} hint={t('providers.baseUrlHint')}>
      {(control) => (
        <TextInput
          {...control}
          value={endpoint.baseUrl}
          spellCheck={false}
          disabled={endpoint.busy}
          onChange={(event) => endpoint.setBaseUrl(event.target.value)}
        />
      )}
    </Field>
  )
}
