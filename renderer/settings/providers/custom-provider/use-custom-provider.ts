/*
 * Drives the custom provider dialog through two steps, from connection to models. For a new
 * provider, `connect` fetches the listing and merges it into the rows, the person ticks or types
 * models, and `submitModels` validates and saves them. When editing, `connect` saves at once and
 * the models step is skipped. A ref to an abort controller lets any change of the connection
 * cancel a running discovery, and a second ref blocks a save while another is running.
 */
import { useEffect, useRef, useState } from 'react'
import type { CustomProviderSettings, ModelDiscoveryResult } from '#shared/models/custom-provider.ts'
import { errorText } from '../../../client/api-error.ts'
import {
  discoverCustomProviderModels,
  getCustomProvider,
  saveCustomProvider,
} from '../../../client/requests/providers.ts'
import { t } from '../../../i18n/translate.ts'
import type { ProviderConnection } from '../provider-groups.ts'
import {
  addModelRow,
  mergeDiscoveredModels,
  resetModelReasoning,
  rowsOf,
  savedRows,
  typedModelDraft,
  validateCustomModel,
  type ModelRow,
} from './model-rows.ts'
import './texts.ts'

export interface CustomProviderOptions {
  /** Edit this provider. */
  settings?: CustomProviderSettings
  /** Begin with this connection. */
  initialProvider?: ProviderConnection
  /**
   * Receives the provider that the save request returned, after the saving state has been cleared.
   */
  onSaved: (provider: CustomProviderSettings) => void
  onSavingChange?: (saving: boolean) => void
}

const NEW_CONNECTION: ProviderConnection = {
  name: '',
  baseUrl: '',
  api: 'openai-completions',
  authentication: 'api_key',
}

/** The custom provider dialog's state: first the connection, then the models that the endpoint lists. */
export function useCustomProvider({
  settings,
  initialProvider,
  onSaved,
  onSavingChange,
}: CustomProviderOptions) {
  const [connection, setConnection] = useState(() => firstConnection(settings, initialProvider))
  // Stays empty when editing, since `saveEdit` reads the current models itself.
  const [rows, setRows] = useState<ModelRow[]>([])
  const [step, setStep] = useState<'connect' | 'models'>('connect')
  const [listing, setListing] = useState<ModelDiscoveryResult>()
  const [connectionError, setConnectionError] = useState<string>()
  const [formError, setFormError] = useState<string>()
  const [typedId, setTypedId] = useState('')
  const [search, setSearch] = useState('')
  const [connecting, setConnecting] = useState(false)
  const [saving, setSaving] = useState(false)
  /** A ref, so that a second press or Escape in the same frame sees it. */
  const isSaving = useRef(false)
  const discovery = useRef<AbortController>(undefined)
  // Cancels a running discovery when the dialog goes away.
  useEffect(() => () => discovery.current?.abort(), [])

  const stopDiscovery = () => {
    discovery.current?.abort()
    discovery.current = undefined
    // An aborted `connect` returns without clearing this, so whoever aborts it has to.
    setConnecting(false)
  }

  const change = <Field extends keyof ProviderConnection>(field: Field, value: ProviderConnection[Field]) => {
    const next = { ...connection, [field]: value }
    setConnection(next)
    // The name doesn't affect what the endpoint lists, so a running discovery and the detected
    // reasoning stay valid.
    if (field === 'name') return
    stopDiscovery()
    setConnectionError(undefined)
    setRows(reconnectedRows(rows, connection, next))
  }

  const connect = async () => {
    if (isSaving.current) return
    if (settings) return save(rows)
    stopDiscovery()
    // Each call checks its own controller after waiting. The ref may by then belong to a newer
    // call, whose state a late answer must not touch.
    const own = new AbortController()
    discovery.current = own
    setConnecting(true)
    setConnectionError(undefined)
    setFormError(undefined)
    const { name: _, apiKey, ...service } = connection
    // A key typed before switching to another kind of authentication isn't sent.
    const request = service.authentication === 'api_key' ? { ...service, apiKey } : service
    try {
      const found = await discoverCustomProviderModels(request, own.signal)
      if (own.signal.aborted) return
      // Discovery may answer with another address. That one is stored in the connection and also
      // decides which rows the merge treats as belonging to it.
      const { baseUrl = connection.baseUrl } = found
      setConnection((now) => ({ ...now, baseUrl })) // the name may have changed meanwhile
      setListing(found)
      // Rows left unticked from an earlier listing are dropped, so going back and connecting
      // elsewhere doesn't pile up old models.
      const chosen = rows.filter(({ enabled }) => enabled)
      setRows(mergeDiscoveredModels(chosen, found.models, baseUrl))
      setSearch('')
      setStep('models')
    } catch (error) {
      if (own.signal.aborted) return
      setConnectionError(errorText(error))
    }
    setConnecting(false)
  }

  const enterModels = () => {
    stopDiscovery()
    setListing(undefined)
    setConnectionError(undefined)
    // Keeps the chosen models only, as `connect` does, but without a listing to merge.
    setRows(rows.filter(({ enabled }) => enabled))
    setStep('models')
  }

  const back = () => {
    setStep('connect')
    setFormError(undefined)
  }

  /** Returns the rows with the typed id added, or `undefined` when the id is refused. */
  const addTyped = (): ModelRow[] | undefined => {
    const id = typedId.trim()
    // A blank field isn't a refusal: `submitModels` goes on with the rows as they are.
    if (!id) return rows
    const added = addModelRow(rows, typedModelDraft(connection, id))
    if ('error' in added) {
      setFormError(added.error)
      return undefined
    }
    setRows(added.rows)
    setTypedId('')
    setSearch('')
    setFormError(undefined)
    // The state set above shows only in the next render, so a caller that goes on at once needs
    // the new rows returned.
    return added.rows
  }

  const toggle = (id: string) => {
    setRows(rows.map((row) => (row.model.id === id ? { ...row, enabled: !row.enabled } : row)))
    setFormError(undefined)
  }

  /** Returns false when the typed id was refused and must be corrected. */
  const submitModels = async () => {
    if (isSaving.current) return true
    // An id that was typed but not yet added is included in the submission. If it is refused, the
    // error is already set and nothing is saved.
    const next = addTyped()
    if (!next) return false
    // Enter twice on "Connect" gets here as well.
    const problem = next.every(({ enabled }) => !enabled)
      ? t('customProvider.chooseOne')
      : next.map(({ model, enabled }) => validateCustomModel(model, enabled)).find(Boolean)
    if (problem) setFormError(problem)
    else await save(next)
    // Also reached when validation found a problem: false is kept for a refused id, which the
    // person must correct in its field.
    return true
  }

  const save = async (next: readonly ModelRow[]) => {
    stopDiscovery()
    // Updates the ref for immediate checks, the state for rendering and the owner's callback
    // together, so that they don't drift apart.
    const tell = (now: boolean) => {
      isSaving.current = now
      setSaving(now)
      onSavingChange?.(now)
    }
    tell(true)
    setFormError(undefined)
    try {
      const saved = await (settings
        ? saveEdit(settings, connection)
        : saveCustomProvider(providerInput(connection, next)))
      // Saving ends before `onSaved` runs, so the owner isn't told of a finished provider while it
      // still counts as busy.
      tell(false)
      onSaved(saved)
    } catch (error) {
      setFormError(errorText(error))
      tell(false)
    }
  }

  return {
    connection,
    change,
    connect,
    connecting,
    connectionError,
    enterModels,
    step,
    back,
    rows,
    toggle,
    search,
    setSearch,
    typedId,
    setTypedId,
    addTyped,
    listing,
    submitModels,
    formError,
    saving,
    isSaving,
  }
}

export type CustomProvider = ReturnType<typeof useCustomProvider>

function firstConnection(
  settings: CustomProviderSettings | undefined,
  initial: ProviderConnection = NEW_CONNECTION,
): ProviderConnection {
  if (!settings) return initial
  // The key isn't copied from the settings, so `apiKey` on an edited connection means that one was
  // typed.
  const { name, baseUrl, api, authentication, preset } = settings
  return { name, baseUrl, api, authentication, preset }
}

/** What was detected of the models' reasoning held for the old connection. Models on its protocol take the new one. */
function reconnectedRows(
  rows: readonly ModelRow[],
  before: ProviderConnection,
  after: ProviderConnection,
): ModelRow[] {
  // After a switch from `openai-completions` to `openai-responses`, a model on the former follows,
  // while one on `anthropic-messages` keeps its own protocol. Both go through the reset.
  return rows.map(({ model, enabled }) => ({
    model: resetModelReasoning(model, model.api === before.api ? after.api : model.api),
    enabled,
  }))
}

/**
 * Applies the changed fields to the provider as it is now: another window may have changed it while the dialog was open.
 * A typed key is only ever saved with the address that the dialog shows.
 */
async function saveEdit(opened: CustomProviderSettings, edited: ProviderConnection) {
  const current = await getCustomProvider(opened.id)
  const next = firstConnection(current)
  const fields = ['name', 'baseUrl', 'api', 'authentication'] as const
  // Compares with the provider as it was opened, not as it is now. If only the name was edited
  // here, an address changed elsewhere meanwhile is kept.
  const changed = fields.filter((field) => edited[field] !== opened[field])
  Object.assign(next, Object.fromEntries(changed.map((field) => [field, edited[field]])))
  if (edited.apiKey) Object.assign(next, { apiKey: edited.apiKey, baseUrl: edited.baseUrl })

  // `every` is true for an empty list, so saving without changes also keeps the detected
  // reasoning. A typed key counts as a new connection even if no field changed.
  const isSameConnection = !edited.apiKey && changed.every((field) => field === 'name')
  const rows = isSameConnection ? rowsOf(current) : reconnectedRows(rowsOf(current), current, next)
  return saveCustomProvider(providerInput(next, rows), opened.id)
}

/**
 * Takes the key out of the spread so that it is passed on only for `api_key` authentication;
 * otherwise it is `undefined`.
 */
function providerInput({ apiKey, ...connection }: ProviderConnection, rows: readonly ModelRow[]) {
  return {
    ...connection,
    ...savedRows(rows),
    apiKey: connection.authentication === 'api_key' ? apiKey : undefined,
  }
}
