/*
 * Finds the Skills in the folder that the manifest names, then checks the commands against them. A
 * Skill that fails becomes an issue instead of an exception, so one bad `SKILL.md` doesn't hide
 * the others.
 */
import type { PluginManifest } from '#shared/plugins/manifest/schema.ts'
import {
  PLUGIN_SKILL_CONTENT_MAX_BYTES,
  type PluginPackageIssue,
  type PluginSkill,
} from '#shared/plugins/plugin-package.ts'
import { parseSkillMetadata } from '#shared/skills/skill-metadata.ts'
import { folderIssue, type PackageFiles } from './read-package.ts'

const SKILLS_PATH = '/contributes/skills'

interface Skills {
  skills: PluginSkill[]
  issues: PluginPackageIssue[]
}

/** The package's Skills; also checks that every command's Skill is one of them. */
export function readSkills({ contributes = {} }: PluginManifest, files: PackageFiles): Skills {
  // The pattern in `readSkillsFolder` adds its own slash, so `./s/` has to become `./s` first.
  const found: Skills = contributes.skills
    ? readSkillsFolder(contributes.skills.replace(/\/$/, ''), files)
    : { skills: [], issues: [] }
  for (const [index, { run }] of (contributes.commands ?? []).entries()) {
    // Compares with the Skills that passed, so a command that names a refused Skill gets an issue
    // as well.
    if ('prompt' in run && run.skill && !found.skills.some(({ name }) => name === run.skill)) {
      found.issues.push({
        path: `/contributes/commands/${index}/run/skill`,
        message: `no skill named ${run.skill}`,
      })
    }
  }
  return found
}

function readSkillsFolder(base: string, files: PackageFiles): Skills {
  const skills: PluginSkill[] = []
  const issues: PluginPackageIssue[] = []
  // Exactly one folder may lie between: for the base `./s`, `./s/a/SKILL.md` matches, but
  // `./s/SKILL.md` and `./s/a/b/SKILL.md` don't. Escaping makes the dot in the base stand for
  // itself.
  const skillFile = new RegExp(String.raw`^${RegExp.escape(base)}/([^/]+)/SKILL\.md$`)
  for (const [path, bytes] of files) {
    const name = skillFile.exec(path)?.[1]
    if (!name) continue
    const skill = readSkill(name, bytes)
    if ('issue' in skill) issues.push({ path: `${SKILLS_PATH}/${name}`, message: skill.issue })
    else skills.push({ name, description: skill.description, path })
  }
  // Only when nothing matched at all; refused Skills have already given their own issues.
  if (skills.length + issues.length === 0) {
    issues.push({ path: SKILLS_PATH, message: folderIssue(files, base) ?? 'no skills found' })
  }
  return { skills: skills.sort((a, b) => a.name.localeCompare(b.name)), issues }
}

/**
 * Since the name must equal the folder, two Skills of one package can't share a name.
 */
function readSkill(folder: string, bytes: Buffer): { description: string } | { issue: string } {
  if (bytes.length > PLUGIN_SKILL_CONTENT_MAX_BYTES) return { issue: 'SKILL.md is too large' }
  try {
    const { name, description } = parseSkillMetadata(bytes.toString())
    if (name !== folder) return { issue: "the skill's name must match its folder" }
    return description ? { description } : { issue: 'the skill needs a description' }
  } catch {
    return { issue: 'SKILL.md frontmatter is not valid YAML' }
  }
}
