import { join, resolve } from 'node:path'
import type { ComposerSkill } from '#shared/plugins/composer-capabilities.ts'
import type { AgentFolder } from './agent-folder.ts'
import { createPiResourceLoader } from './resource-loader.ts'

/** A skill that a plugin or the skill library brings. */
export interface SkillRegistration {
  /** The path of the Skill's "SKILL.md". */
  path: string
  pluginDisplayName?: string
  marketplaceDisplayName?: string
}

export type ResolveSkills = () => Promise<SkillRegistration[]>

/** Everything that a built-in session of the workspace would have. */
export async function loadPiSkills(
  workspace: string,
  agentFolder: AgentFolder,
  resolvePluginSkills: ResolveSkills,
): Promise<ComposerSkill[]> {
  const { resourceLoader, pluginSkills } = await createPiResourceLoader(workspace, agentFolder, {
    resolvePluginSkills,
  })
  return skillCatalog(resourceLoader.getSkills().skills, pluginSkills)
}

/** The skills offered where there is no project yet. */
export function loadPiSkillCatalog(
  workspace: string,
  agentFolder: AgentFolder,
  resolvePluginSkills: ResolveSkills,
) {
  return loadCatalog(workspace, agentFolder, resolvePluginSkills, true)
}

/** The application's own skills, which an outside coding agent gets beside those that it finds itself. */
export function loadBrivaltoSkills(
  workspace: string,
  agentFolder: AgentFolder,
  resolvePluginSkills: ResolveSkills,
) {
  return loadCatalog(workspace, agentFolder, resolvePluginSkills, false)
}

async function loadCatalog(
  workspace: string,
  agentFolder: AgentFolder,
  resolvePluginSkills: ResolveSkills,
  includeDefaults: boolean,
): Promise<ComposerSkill[]> {
  const { loadSkills } = await import('@earendil-works/pi-coding-agent')
  await agentFolder.prepare()
  const registrations = await resolvePluginSkills()
  const { skills } = loadSkills({
    cwd: workspace,
    agentDir: agentFolder.path,
    // When two skills have the same name, the first wins.
    skillPaths: [
      ...registrations.map(({ path }) => path),
      ...(includeDefaults ? [] : [join(agentFolder.path, 'skills')]),
    ],
    includeDefaults,
  })
  return skillCatalog(skills, registrations)
}

export function skillCatalog(
  skills: readonly { name: string; description: string; filePath: string }[],
  registrations: readonly SkillRegistration[],
): ComposerSkill[] {
  const byPath = new Map(registrations.map((registration) => [resolve(registration.path), registration]))
  return skills.map(({ name, description, filePath }) => {
    const { pluginDisplayName, marketplaceDisplayName } = byPath.get(resolve(filePath)) ?? {}
    return {
      name,
      description,
      ...(pluginDisplayName && { pluginDisplayName }),
      ...(marketplaceDisplayName && { marketplaceDisplayName }),
    }
  })
}
