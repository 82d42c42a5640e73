import type { RuntimeEventBus } from '#shared/core/events.ts'
import { PreviewManager, type PreviewManagerOptions } from '../../daemon/preview/preview-manager/index.ts'
import { DependencyInstalls } from '../../daemon/preview/project-dependencies/index.ts'

/** Previews without the subsystems that serve a game beside its page. */
export function previewManager(
  events: Pick<RuntimeEventBus, 'publish'>,
  joined: Partial<PreviewManagerOptions> = {},
) {
  return new PreviewManager(events, {
    tuning: { refresh: async () => {}, setConnected() {} },
    beforeAutomaticStart: async () => {},
    webBuild: async () => undefined,
    installs: new DependencyInstalls(),
    isAgentWorking: () => false,
    ...joined,
  })
}
