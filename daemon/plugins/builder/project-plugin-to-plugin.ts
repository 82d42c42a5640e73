import { cp, lstat, mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { PERSONAL_PUBLISHER } from '#shared/plugins/plugin-id.ts'
import { readManifest, writeManifest } from './draft-icon.ts'

/** No package that had an icon uses this name. */
const DEFAULT_ICON = './assets/plugin-icon.svg'
const DEFAULT_ICON_IMAGE =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64"><rect width="64" height="64" rx="14" fill="#4f5bd5"/><rect x="14" y="16" width="36" height="32" rx="5" fill="none" stroke="#ffffff" stroke-width="4"/><path d="M14 26h36" stroke="#ffffff" stroke-width="4"/></svg>\n'

/** The first free id after the plugin's name. */
export function personalPluginId(name: string, isTaken: (id: string) => boolean): string {
  const base = `${PERSONAL_PUBLISHER}/${name}`
  let id = base
  for (let n = 2; isTaken(id); n++) id = `${base}-${n}`
  return id
}

/** Copies a project's own plugin under a new id, with a plain icon if it has none. */
export async function writeProjectPluginCopy(target: string, source: string, id: string): Promise<void> {
  await cp(source, target, {
    recursive: true,
    // A link that was made after the package was read could lead out of the workspace.
    filter: async (path) => !(await lstat(path)).isSymbolicLink(),
  })
  const manifest = await readManifest(target)
  if ('icon' in manifest) return writeManifest(target, { ...manifest, id })

  await mkdir(join(target, 'assets'), { recursive: true })
  await writeFile(join(target, DEFAULT_ICON), DEFAULT_ICON_IMAGE)
  await writeManifest(target, { ...manifest, id, icon: DEFAULT_ICON })
}

/** The person's first message to the agent that finishes the plugin. */
export function projectPluginPrompt(folder: string, projectPlugin: string): string {
  return [
    `This plugin was made from ${projectPlugin}, a plugin that one project made for itself; its package is in "${folder}/".`,
    'Read it, give the plugin a description and an icon that fit every project, check it with `plugin_manage` prepare and look at it in the preview.',
    'Then tell me what changed and what I should check.',
  ].join(' ')
}
