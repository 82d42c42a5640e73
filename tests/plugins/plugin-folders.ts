import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { PLUGIN_MANIFEST_PATH } from '#shared/plugins/plugin-package.ts'

/** "example/studio", which brings a media vendor. `tests/support/media/studio-vendor.ts` answers for it. */
export const EXAMPLE_MEDIA_PLUGIN = fileURLToPath(new URL('../../docs/example-media-plugin', import.meta.url))

/** "example/level-kit", the package that the authors' page shows. Copy it before changing it. */
export const EXAMPLE_PLUGIN = fileURLToPath(new URL('../../docs/example-plugin', import.meta.url))

export interface TestPlugin {
  /** Fields over those of the smallest valid manifest, "acme/kit" 1.0.0. */
  manifest?: object
  /** The source of "./main.js". Also sets the native entry point and capability. */
  native?: string
  /** By path. What is neither text nor bytes is written as JSON. */
  files?: Record<string, string | Uint8Array | object>
}

export function pluginManifest(fields: object = {}) {
  return {
    id: 'acme/kit',
    version: '1.0.0',
    engines: { 'brivalto-api': '^2.0.0' },
    displayName: 'Kit',
    description: 'A plugin for tests.',
    ...fields,
  }
}

/** Writes a package into `folder`, over what is there, and returns the folder. */
export async function writePlugin(
  folder: string,
  { manifest = {}, native, files }: TestPlugin = {},
): Promise<string> {
  const { capabilities } = manifest as { capabilities?: object }
  const nativeFields = native !== undefined && {
    entrypoints: { native: './main.js' },
    capabilities: { native: true, ...capabilities },
  }
  const all = {
    [PLUGIN_MANIFEST_PATH]: pluginManifest({ ...manifest, ...nativeFields }),
    ...(native !== undefined && { 'main.js': native }),
    ...files,
  }
  for (const [name, content] of Object.entries(all)) {
    const isRaw = typeof content === 'string' || content instanceof Uint8Array
    await mkdir(dirname(join(folder, name)), { recursive: true })
    await writeFile(join(folder, name), isRaw ? content : JSON.stringify(content))
  }
  return folder
}

/** The text of a valid `SKILL.md`, for "skills/<name>/SKILL.md". */
export function skillText(name: string, body = 'Do it well.'): string {
  return `---\nname: ${name}\ndescription: About ${name}.\n---\n${body}\n`
}
