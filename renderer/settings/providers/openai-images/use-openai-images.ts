/*
 * Manages the editing of OpenAI's image connection: the draft, the search for models at the
 * endpoint, saving and removal. While nothing is edited, the draft is derived from the settings;
 * the first change or `startEditing` makes a copy that lasts until cancel or success. Each action
 * passes through `begin`, so a late answer can't overwrite newer input.
 */
import { useEffect, useRef, useState } from 'react'
import type { OpenAIImageInput, OpenAIImageView } from '#shared/media/openai-images.ts'
import { errorText } from '../../../client/api-error.ts'
import {
  deleteOpenAIImageSettings,
  discoverOpenAIImageModels,
  setOpenAIImageSettings,
} from '../../../client/requests/providers.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import './texts.ts'

export type ImageConnectionField = 'mode' | 'key' | 'url' | 'format'
type Draft = Required<OpenAIImageInput>

export type OpenAIImages = ReturnType<typeof useOpenAIImages>

/** The edit mode of OpenAI's image connection: a draft of the saved settings, and what can be done with it. */
export function useOpenAIImages(settings: OpenAIImageView, onSaved: (settings: OpenAIImageView) => void) {
  const [edit, setEdit] = useState<{ draft: Draft; field?: ImageConnectionField }>()
  const [message, setMessage] = useState<{ error?: string; success?: string }>({})
  const [fetching, setFetching] = useState(false)
  const running = useRef<AbortController>(undefined)
  // Leaving the section aborts a fetch that is still running.
  useEffect(() => () => running.current?.abort(), [])
  const saving = useAction()

  const baseline = draftOf(settings)
  const draft = edit?.draft ?? baseline
  // A blank key is sent as `undefined`, not as an empty text.
  const apiKey = draft.apiKey.trim() || undefined
  /** The service keeps a saved key only for the address that it was saved with. */
  const keepsKey = settings.configured && withoutSlash(draft.baseUrl) === withoutSlash(settings.baseUrl)

  /** Every action ends a fetch under way and replaces the last message. */
  const begin = () => {
    running.current?.abort()
    setFetching(false)
    setMessage({})
    saving.clearError()
  }

  const change = (fields: Partial<Draft>) => {
    begin()
    // Models belong to the endpoint they came from, so a new mode or address empties the list. A
    // change of key, format or models leaves it alone.
    const isOtherEndpoint = 'mode' in fields || 'baseUrl' in fields
    setEdit({ ...edit, draft: { ...draft, ...fields, ...(isOtherEndpoint && { models: [] }) } })
  }

  const fetchModels = async () => {
    const { mode, baseUrl } = draft
    if (mode === 'disabled') return
    begin()
    const { signal } = (running.current = new AbortController())
    setFetching(true)
    try {
      const { models, warnings = [] } = await discoverOpenAIImageModels({ mode, baseUrl, apiKey }, signal)
      if (signal.aborted) return
      // `draft` dates from before the request but is still current: any edit since then would have
      // aborted the signal. Models already listed keep their template and switch; with "a" listed
      // and "a", "b" found, only "b" is added.
      const fresh = models.filter(({ id }) => !draft.models.some((model) => model.id === id))
      // This must come before the message, because `change` clears messages through `begin`. It
      // also ends the fetching state.
      change({ models: [...draft.models, ...fresh] })
      setMessage({ success: [t('openAIImages.fetched', { count: models.length }), ...warnings].join(' ') })
    } catch (failure) {
      // Whoever aborted has already reset the state, perhaps for a newer fetch, so nothing may be
      // touched here.
      if (signal.aborted) return
      setFetching(false)
      setMessage({ error: errorText(failure) })
    }
  }

  const send = (request: () => Promise<OpenAIImageView>, success: string) => {
    begin()
    return saving.run(async () => {
      // The draft is dropped only after the request succeeds; a failure leaves it open for another
      // try.
      onSaved(await request())
      setEdit(undefined)
      setMessage({ success })
    })
  }

  // `isChanged` compares JSON texts, so undoing an edit by hand counts as unchanged, and so does a
  // key of spaces only.
  return {
    settings,
    draft,
    editing: edit !== undefined,
    /** The connection's fields are open, with the focus on this one. */
    field: edit?.field,
    keepsKey,
    isChanged: JSON.stringify({ ...draft, apiKey: apiKey ?? '' }) !== JSON.stringify(baseline),
    canFetch: draft.mode === 'connection' ? settings.connectionAvailable : apiKey !== undefined || keepsKey,
    fetching,
    saving: saving.busy,
    error: saving.error ?? message.error,
    success: message.success,
    startEditing: (field?: ImageConnectionField) => {
      begin()
      setEdit({ draft, field })
    },
    cancel: () => {
      begin()
      setEdit(undefined)
    },
    change,
    fetchModels,
    save: () => send(() => setOpenAIImageSettings({ ...draft, apiKey }), t('openAIImages.saved')),
    remove: () => send(deleteOpenAIImageSettings, t('openAIImages.removed')),
  }
}

export function isConnected({ mode, configured, connectionAvailable }: OpenAIImageView): boolean {
  return mode === 'separate' ? configured : mode === 'connection' && connectionAvailable
}

function draftOf({ mode, baseUrl, models, outputFormat, connectionAvailable }: OpenAIImageView): Draft {
  // A chat connection that is no longer available can't be the draft's mode, so editing starts at
  // 'separate'. The baseline has the same mode, so this alone doesn't count as a change.
  const usable = mode === 'connection' && !connectionAvailable ? 'separate' : mode
  return { mode: usable, baseUrl, apiKey: '', models, outputFormat }
}

function withoutSlash(url: string) {
  // Makes "/v1/" and "/v1" equal, so a trailing slash doesn't cost the saved key.
  return url.replace(/\/+$/, '')
}
