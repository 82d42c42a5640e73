/*
 * Draws a provider's mark, looked up by preset for a local server, because its own id need not be
 * the preset's name.
 */
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import { ProviderMark } from '../../widgets/providers/provider-mark.tsx'
import { isLocalProviderPreset } from './provider-groups.ts'

export function ProviderSettingsMark({ provider, size = 20 }: { provider: ProviderSummary; size?: number }) {
  const id = isLocalProviderPreset(provider) ? provider.preset : provider.id
  return <ProviderMark provider={id} name={provider.name} size={size} />
}
