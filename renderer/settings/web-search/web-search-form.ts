/*
 * Converts between the saved web search settings and the flat state of their form, in both
 * directions. Saved keys do not come into the form: it has only newly typed ones and marks for
 * removal, which are merged into one value per key for the request.
 */
import type { WebSearchSettingsUpdate } from '#shared/agent/api.ts'
import type { WebSearchSettings } from '#shared/agent/web-search.ts'

export type WebSearchForm = ReturnType<typeof webSearchForm>

export function webSearchForm({ enabled, provider, fallback, custom }: WebSearchSettings) {
  return {
    enabled,
    provider,
    fallback,
    exaApiKey: '',
    parallelApiKey: '',
    clearExaApiKey: false,
    clearParallelApiKey: false,
    customName: custom?.name ?? '',
    customEndpoint: custom?.endpoint ?? '',
    customToolName: custom?.toolName ?? 'web_search',
    customApiKey: '',
    clearCustomApiKey: false,
  }
}

export function webSearchRequest(form: WebSearchForm, saved: WebSearchSettings): WebSearchSettingsUpdate {
  const custom = {
    name: form.customName,
    endpoint: form.customEndpoint,
    toolName: form.customToolName,
    apiKey: keyUpdate(form.customApiKey, form.clearCustomApiKey),
  }
  // The fields of a server are hidden while web search is off, and may have been left half filled.
  const isWhole = Boolean(custom.name && custom.toolName && URL.canParse(custom.endpoint))
  // With search off, a half-filled server is left out. The provider then becomes "auto" if no
  // server was saved before, since "custom" would point to nothing; with a saved one it stays
  // "custom".
  const sendsCustom = form.provider === 'custom' && (form.enabled || isWhole)
  return {
    enabled: form.enabled,
    provider: form.provider === 'custom' && !sendsCustom && !saved.custom ? 'auto' : form.provider,
    fallback: form.fallback,
    exaApiKey: keyUpdate(form.exaApiKey, form.clearExaApiKey),
    parallelApiKey: keyUpdate(form.parallelApiKey, form.clearParallelApiKey),
    custom: sendsCustom ? custom : undefined,
  }
}

/** `null` removes the stored key; `undefined` keeps it. */
function keyUpdate(typed: string, clear: boolean) {
  // Removal wins over typed text, and blanks alone count as nothing typed.
  return clear ? null : typed.trim() || undefined
}
