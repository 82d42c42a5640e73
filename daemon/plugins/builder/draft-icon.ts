import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { sizeText } from '#shared/core/limit-text.ts'
import { DRAFT_ICON_MAX_LENGTH, type DraftIconChange } from '#shared/plugins/builder/api.ts'
import { isPluginIcon, PLUGIN_ICON_MEDIA_TYPES, type PluginIcon } from '#shared/plugins/plugin-icon.ts'
import { PLUGIN_ICON_MAX_BYTES, PLUGIN_MANIFEST_PATH } from '#shared/plugins/plugin-package.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { readFileBounded } from '../../core/files/bounded-read.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { readPluginIconAsset, validatePluginIconImage } from '../packages/plugin-icons.ts'

/** The agent's other tools must be able to read the files, so they get the usual rights. */
const SHARED_FILE = { mode: 0o666 }

/** Sets or removes a draft's icon. The manifest keeps its other fields. */
export async function writeDraftIcon(root: string, change: DraftIconChange): Promise<void> {
  const icon = 'image' in change ? await addIconFile(root, change.image) : change.icon
  if (icon !== null) {
    if (!isPluginIcon(icon)) throw new Error('Choose a PNG/WebP/SVG path inside the plugin')
    await readPluginIconAsset(root, icon)
  }
  const manifest = await readManifest(root)
  if (icon === null) delete manifest.icon
  else manifest.icon = icon.path
  await writeManifest(root, manifest)
}

/** Fails for a manifest that is half written: it must not be replaced. */
export async function readManifest(root: string): Promise<Record<string, unknown>> {
  return JSON.parse(await readFile(join(root, PLUGIN_MANIFEST_PATH), 'utf8')) as Record<string, unknown>
}

export function writeManifest(root: string, manifest: object): Promise<void> {
  return writeFileAtomic(
    join(root, PLUGIN_MANIFEST_PATH),
    `${JSON.stringify(manifest, null, 2)}\n`,
    SHARED_FILE,
  )
}

/** The file is named after its content, so the same picture is kept once. */
async function addIconFile(
  root: string,
  { mediaType, data }: { mediaType: string; data: string },
): Promise<PluginIcon> {
  if (data.length > DRAFT_ICON_MAX_LENGTH || !/^[A-Za-z0-9+/]+={0,2}$/.test(data))
    throw new Error(`Choose a PNG, WebP, or static SVG plugin icon up to ${sizeText(PLUGIN_ICON_MAX_BYTES)}`)
  const bytes = Buffer.from(data, 'base64')
  if (bytes.toString('base64') !== data) throw new Error('Invalid plugin icon image')
  const { revision } = await validatePluginIconImage(bytes, mediaType)

  const [extension] = Object.entries(PLUGIN_ICON_MEDIA_TYPES).find(([, type]) => type === mediaType)!
  const path = `./assets/plugin-icon-${revision}.${extension}`
  const file = join(root, path)
  const present = await readFileBounded(file, PLUGIN_ICON_MAX_BYTES).catch(ifMissing(undefined))
  if (present && !present.equals(bytes))
    throw new Error('The plugin icon file already exists with different content')
  if (!present) await writeFileAtomic(file, bytes, SHARED_FILE)
  return { type: 'asset', path }
}
