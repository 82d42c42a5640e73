/** What a workspace is called until something names it. */
export const NEW_PLUGIN_TITLE = 'New plugin'
/** The workspace's folder that a draft's pages and code get as their project. */
export const DRAFT_PLAYGROUND = 'playground'
/** No installed plugin's publisher can begin with "_". */
export const DRAFT_PLUGIN_PUBLISHER = '_draft'

const SETUP_ID = /^[0-9a-f-]{36}$/

/** An id that passes is safe to use as a folder name. */
export function isSetupId(id: string): boolean {
  return SETUP_ID.test(id)
}

/** The plugin id under which a workspace's draft runs. */
export function draftPlugin(setupId: string): string {
  return `${DRAFT_PLUGIN_PUBLISHER}/${setupId}`
}

/** The workspace of a draft's plugin id; `undefined` for any other plugin. */
export function draftSetupId(plugin: string): string | undefined {
  const [publisher, setupId, ...rest] = plugin.split('/')
  const isDraft = publisher === DRAFT_PLUGIN_PUBLISHER && setupId !== undefined && rest.length === 0
  return isDraft && isSetupId(setupId) ? setupId : undefined
}
