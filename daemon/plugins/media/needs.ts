import type { MediaTools } from '../../media/local/media-tools.ts'
import type { MediaAdapters } from './adapters.ts'
import type { GenerationNeeds } from './generation/index.ts'
import type { PluginMediaModels } from './models/index.ts'

/** What the four kinds of media share. */
export interface ProviderNeeds extends GenerationNeeds {
  adapters: MediaAdapters
  models: PluginMediaModels
  log: (pluginId: string, line: string) => void
  mediaTools: Pick<MediaTools, 'withMediaTask' | 'composeGif'>
}
