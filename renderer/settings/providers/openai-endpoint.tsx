import { useEffect, useState } from 'react'
import { getOpenAIEndpoint, setOpenAIEndpoint } from '../../client/requests/providers.ts'
import { t } from '../../i18n/translate.ts'
import { Field, TextInput } from '../../ui/kit/fields.tsx'
import './texts.ts'

type OpenAIEndpoint = ReturnType<typeof useOpenAIEndpoint>

/** Where requests to OpenAI go: many people reach it through a relay. No other provider has this. */
export function useOpenAIEndpoint(providerId: string) {
  const supported = providerId === 'openai'
  const [baseUrl, setBaseUrl] = useState('')
  const [savedBaseUrl, setSavedBaseUrl] = useState('')
  const [busy, setBusy] = useState<'loading' | 'saving' | undefined>(supported ? 'loading' : undefined)
  const [error, setError] = useState<string>()
  const accept = (answer: { baseUrl: string }) => {
    setBaseUrl(answer.baseUrl)
    setSavedBaseUrl(answer.baseUrl)
  }
  useEffect(() => {
    if (!supported) return
    let gone = false
    getOpenAIEndpoint()
      .then((answer) => gone || accept(answer))
      .catch((failure: Error) => gone || setError(failure.message))
      .finally(() => gone || setBusy(undefined))
    return () => {
      gone = true
    }
  }, [supported])

  const save = async () => {
    if (!supported) return
    setBusy('saving')
    setError(undefined)
    try {
      accept(await setOpenAIEndpoint(baseUrl.trim()))
    } finally {
      setBusy(undefined)
    }
  }
  return {
    supported,
    baseUrl,
    setBaseUrl,
    reset: () => setBaseUrl(savedBaseUrl),
    dirty: baseUrl.trim() !== savedBaseUrl,
    busy: busy !== undefined,
    error,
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
