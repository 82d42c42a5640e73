/*
 * Gives tests the answers that services expect from plugins when none is installed. Lookups
 * resolve to empty lists or undefined, hooks and notices do nothing, and requests that need a
 * plugin to do the work reject. A test passes the constant that matches the part it builds, so
 * that part runs its usual code without a special case.
 */
import type { PluginMedia } from '../../daemon/media/index.ts'
import { createMediaMigrations, NOTHING_MOVED } from '../../daemon/media/migration/moved-selections.ts'
import type { PluginProjectTypes } from '../../daemon/projects/project-types/index.ts'

/** What the agent's services need of the plugins, for tests that build them without any. */
export const NO_AGENT_PLUGINS = {
  plugins: {
    instructions: async () => [],
    skills: async () => [],
    toolHooks: () => ({ async before() {}, after() {} }),
  },
  mcp: async () => undefined,
  pluginMessages: {
    // Reads just the first mention and puts its name in the error. An empty list rejects as well,
    // with "undefined" as the name, so call it only when there is a mention.
    validateMentions: ([first]: readonly { displayName: string }[]) =>
      Promise.reject(new Error(`Plugin ${first?.displayName} is not installed`)),
    activeIn: async () => new Set<string>(),
    notReady: async () => undefined,
  },
  pluginMentions: { inProject: async () => [], onHome: async () => [], homeSkills: async () => [] },
  onMcpToolFailed() {},
  onTurnEnded() {},
}

/** The same for the project routes. */
export const NO_PLUGIN_TYPES: PluginProjectTypes = {
  available: async () => [],
  recognize: async () => [],
  kindAt: async () => undefined,
  create: () => Promise.reject(new Error('No plugin is installed')),
  adopt: () => Promise.reject(new Error('No plugin is installed')),
}

/** The same for the model services. */
export const NO_MODEL_PLUGINS = {
  plugins: { installed: async () => [] },
  mediaMigrations: createMediaMigrations(NOTHING_MOVED),
  isWaiting: () => false,
  warn() {},
}

/** The same for the media catalogs. */
export const NO_PLUGIN_MEDIA: PluginMedia = {
  images: {
    imageProviders: async () => [],
    waitingForKey: async () => [],
    backgroundRemovalModels: async () => [],
    generateImage: noProvider,
    removeBackground: noProvider,
  },
  videos: { videoProviders: async () => [], waitingForKey: async () => [], generateVideo: noProvider },
  models3D: {
    model3DProviders: async () => [],
    waitingForKey: async () => [],
    generate3D: noProvider,
    animate3D: noProvider,
    animationActions: noProvider,
    balance3D: noProvider,
  },
  audioAdapters: async () => [],
}

/**
 * Being a hoisted declaration, it can be used by the constant above it while the module loads.
 */
function noProvider() {
  return Promise.reject(new Error('No plugin is installed'))
}
