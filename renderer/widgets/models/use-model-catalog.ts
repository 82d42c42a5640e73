import { useCallback, useMemo, useSyncExternalStore } from 'react'
import { preferredAgentModel } from '#shared/agent/agent-models.ts'
import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { isSameModel } from '#shared/models/model-ref.ts'
import { toModelRef } from '../../client/requests/models.ts'
import {
  getModelCatalog,
  LOADING_CATALOG,
  subscribeModelCatalog,
  type CatalogOptions,
  type ModelCatalogSnapshot,
} from './model-catalog-store.ts'

interface Options extends Partial<CatalogOptions> {
  /** While it is off nothing is asked. */
  enabled?: boolean
}

/** The language models on offer; with outside coding agents' models only when asked for. */
export function useModelCatalog({
  enabled = true,
  agentRuntimes = false,
  accountProfiles = {},
}: Options = {}): ModelCatalogSnapshot {
  const { 'claude-code-cli': claude, 'codex-cli': codex } = agentRuntimes ? accountProfiles : {}
  const key = JSON.stringify([agentRuntimes, claude ?? null, codex ?? null])
  const subscribe = useCallback(
    (listener: () => void) => {
      if (!enabled) return () => {}
      const profiles = { 'claude-code-cli': claude, 'codex-cli': codex }
      const options = { agentRuntimes, accountProfiles: claude || codex ? profiles : undefined }
      return subscribeModelCatalog(key, options, listener)
    },
    [enabled, agentRuntimes, claude, codex, key],
  )
  return useSyncExternalStore(subscribe, () => (enabled ? getModelCatalog(key) : LOADING_CATALOG))
}

/** The models that can answer outside a conversation, and the one that does unless another is named. */
export function useTextModelCatalog(): ModelCatalogSnapshot {
  const catalog = useModelCatalog({ agentRuntimes: true })
  return useMemo(() => textModelCatalog(catalog), [catalog])
}

export function textModelCatalog({
  textDefaultModel,
  defaultNativeReasoningLevel,
  ...catalog
}: ModelCatalogSnapshot): ModelCatalogSnapshot {
  const models = catalog.models.filter(
    ({ provider, standalone }) => !isAgentRuntimeId(provider) || standalone,
  )
  const chosen = preferredAgentModel(models, textDefaultModel, catalog.defaultModel)
  const isDefault = chosen && isSameModel(chosen, catalog.defaultModel)
  return {
    ...catalog,
    models,
    defaultModel: chosen && toModelRef(chosen),
    defaultNativeReasoningLevel: isDefault ? defaultNativeReasoningLevel : undefined,
  }
}
