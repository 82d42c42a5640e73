/*
 * Types what provider code is handed: everything generation needs, plus the model choices, a log
 * for each plugin and two media tools.
 */
import type { MediaTools } from '../../media/local/media-tools.ts'
import type { GenerationNeeds } from './generation/index.ts'
import type { PluginMediaModels } from './models/index.ts'

/** What the four kinds of media share. */
export interface ProviderNeeds extends GenerationNeeds {
  models: PluginMediaModels
  log: (pluginId: string, line: string) => void
  mediaTools: Pick<MediaTools, 'withMediaTask' | 'composeGif'>
}
