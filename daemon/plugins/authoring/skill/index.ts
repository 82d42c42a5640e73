import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { PLUGIN_HOST_API_VERSION } from '#shared/plugins/manifest/index.ts'
import { PluginManifestV2Schema } from '#shared/plugins/manifest/schema.ts'
import { PERSONAL_PUBLISHER } from '#shared/plugins/plugin-id.ts'
import { pluginPackageFiles } from '#shared/plugins/template/index.ts'
import type { PluginTemplatePart } from '#shared/plugins/template/parts.ts'

/** The texts beside this module, and the part whose example follows each. */
const REFERENCES: [file: string, part?: PluginTemplatePart][] = [
  ['skills.md', 'skills'],
  ['panels.md', 'panel'],
  ['assistant.md'],
  ['native.md', 'native'],
  ['mcp.md', 'mcp'],
  ['project-types.md', 'projectType'],
]

/** Copies of the page SDK's types, by their names in the Skill. */
const TYPE_FILES = {
  'page-api.d.ts': 'index.d.ts',
  'page-components.d.ts': 'ui/1/index.d.ts',
}

/**
 * The Skill from which agents learn to make plugins: texts by path. Its field reference, examples and page API come
 * from this version's own schema, template and page SDK, so they can't fall behind.
 */
export async function pluginCreatorSkill(pluginUiDirectory: string): Promise<Record<string, string>> {
  const main = await notes('SKILL.md')
  const references = REFERENCES.map(async ([file, part]) => {
    const text = await notes(`references/${file}`)
    return [`references/${file}`, part ? `${text}\n${example(part)}\n` : text] as const
  })
  const types = Object.entries(TYPE_FILES).map(async ([file, source]) => {
    const text = await readFile(join(pluginUiDirectory, source), 'utf8').catch(() => '')
    return [`references/${file}`, text] as const
  })
  return {
    'SKILL.md': main.replaceAll('HOST_API_VERSION', PLUGIN_HOST_API_VERSION),
    'references/manifest.md': manifestReference(),
    ...Object.fromEntries(await Promise.all(references)),
    ...Object.fromEntries((await Promise.all(types)).filter(([, text]) => text !== '')),
  }
}

function notes(file: string) {
  return readFile(new URL(file, import.meta.url), 'utf8')
}

/** The schema of each field of the manifest, under a heading that an agent can search for. */
export function manifestReference(): string {
  const { properties, required } = PluginManifestV2Schema
  const { contributes, ...fields } = properties
  const sections = [
    ...Object.entries(fields),
    ...Object.entries(contributes.properties).map(
      ([kind, schema]) => [`contributes.${kind}`, schema] as const,
    ),
  ]
  return [
    '# plugin.json',
    '',
    `This is the JSON Schema of each field of \`.brivalto-plugin/plugin.json\`, as Brivalto checks it. Required: ${required.map((name) => `\`${name}\``).join(', ')}. No other fields are allowed. Search for a field's heading, such as \`## contributes.themes\`.`,
    ...sections.flatMap(([name, schema]) => ['', `## ${name}`, '', '```json', JSON.stringify(schema), '```']),
    '',
  ].join('\n')
}

/** A whole plugin that has only this part. */
export function example(part: PluginTemplatePart): string {
  const files = pluginPackageFiles({
    publisher: PERSONAL_PUBLISHER,
    name: 'example',
    displayName: 'Example',
    description: 'An example plugin.',
    parts: [part],
  })
  const shown = Object.entries(files).filter(([path]) => path !== 'locales/zh-CN.json')
  return [
    '## Example',
    '',
    'This is a whole plugin with only this part, and it works. A text such as `%plugin.name%` is looked up in `locales/<language>.json` (`locales/zh-CN.json` for Chinese); plain text works too.',
    ...shown.flatMap(([path, text]) => [
      '',
      `### ${path}`,
      '',
      `\`\`\`\`${languageOf(path)}`,
      text.trimEnd(),
      '````',
    ]),
  ].join('\n')
}

function languageOf(path: string) {
  if (path.endsWith('.json')) return 'json'
  if (path.endsWith('.html') || path.endsWith('.svg')) return 'html'
  return path.endsWith('.md') ? 'markdown' : 'js'
}
