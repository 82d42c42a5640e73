import { fileURLToPath } from 'node:url'
import { isRecord } from '#shared/core/record.ts'
import { PLUGIN_MANIFEST_PATH } from '#shared/plugins/plugin-package.ts'
import { pluginCreatorSkill } from '../../daemon/plugins/authoring/skill/index.ts'

export const PAGE_SDK = fileURLToPath(new URL('../../packages/plugin-ui', import.meta.url))
/** As `writePlugin` takes it. */
interface SkillExample {
  manifest: object
  files: Record<string, string>
}

/** A heading or the end of a sentence names the file, and a fence follows. */
const FILE = /(?:^### (\S+)|`([\w./-]+)`:)\n\n(`{3,})\w+\n([^]*?)\n\3$/gm

/**
 * Every plugin that the Skill for making plugins shows, cut out of its Markdown. A file in the notes belongs to the
 * plugin at the end of the same reference, and replaces its file of that name.
 */
export async function skillExamples(): Promise<Record<string, SkillExample>> {
  const skill = await pluginCreatorSkill(PAGE_SDK)
  const cut = (file: string) => {
    const [notes = '', example = ''] = skill[`references/${file}`]!.split('\n## Example\n')
    return { notes: filesIn(notes), example: Object.fromEntries(filesIn(example)) }
  }
  const [skills, panels, native] = ['skills.md', 'panels.md', 'native.md'].map(cut)
  const manifests = native!.notes.flatMap(([path], index) => (path === PLUGIN_MANIFEST_PATH ? index : []))
  const assistant = Object.fromEntries(cut('assistant.md').notes)
  const assistantFields = {
    capabilities: { models: true },
    contributes: { panels: [{ id: 'main', title: 'Assistant', area: 'right', entry: './ui/index.html' }] },
  }
  return {
    theme: plugin(skills!.example, Object.fromEntries(filesIn(skill['SKILL.md']!))),
    skills: plugin(skills!.example),
    panel: plugin(panels!.example),
    palette: plugin(panels!.example, Object.fromEntries(panels!.notes)),
    assistant: plugin(panels!.example, {
      ...assistant,
      [PLUGIN_MANIFEST_PATH]: JSON.stringify(assistantFields),
    }),
    native: plugin(native!.example),
    guard: plugin(native!.example, Object.fromEntries(native!.notes.slice(0, manifests[1]))),
    sounds: plugin(native!.example, Object.fromEntries(native!.notes.slice(manifests[1]))),
    mcp: plugin(cut('mcp.md').example),
    projectType: plugin(cut('project-types.md').example),
  }
}

function filesIn(text: string): [path: string, text: string][] {
  return Array.from(text.matchAll(FILE), ([, heading, named, , code]) => [heading ?? named!, `${code}\n`])
}

function plugin(example: Record<string, string>, notes: Record<string, string> = {}): SkillExample {
  const { [PLUGIN_MANIFEST_PATH]: manifest, ...files } = { ...example, ...notes }
  const whole = merged(JSON.parse(example[PLUGIN_MANIFEST_PATH]!), JSON.parse(manifest!))
  return { manifest: whole as object, files }
}

/** The notes show only the fields that differ. */
function merged(base: unknown, changes: unknown): unknown {
  if (!isRecord(base) || !isRecord(changes)) return changes
  const fields = Object.entries(changes).map(([key, value]) => [key, merged(base[key], value)])
  return { ...base, ...Object.fromEntries(fields) }
}
