import { parse } from 'yaml'
import { asRecord, definedOnly } from '#shared/core/record.ts'
import { FRONT_MATTER } from './skill-files.ts'

export interface SkillMetadata {
  name?: string
  description?: string
  /** The kinds of project that the Skill is limited to. */
  projectTypes?: string[]
}

const PROJECT_KIND = /^[a-z0-9]+(?:-[a-z0-9]+)*$/

/**
 * Reads the front matter of a `SKILL.md`. Throws when it is not valid YAML or uses an alias.
 * This module loads the YAML parser, so the service imports it at first use.
 */
export function parseSkillMetadata(text: string): SkillMetadata {
  const block = FRONT_MATTER.exec(text)?.[1]
  if (!block) return {}
  const { name, description, metadata } = asRecord(parse(block, { maxAliasCount: 0, logLevel: 'error' }))
  // The Agent Skills format allows only strings in `metadata`, so the list is one string of words.
  const words = trimmed(asRecord(metadata)['brivalto-project-types'])?.split(/\s+/) ?? []
  const kinds = [...new Set(words.filter((word) => PROJECT_KIND.test(word)))]
  return definedOnly({
    name: trimmed(name),
    description: trimmed(description),
    projectTypes: kinds.length > 0 ? kinds : undefined,
  })
}

function trimmed(value: unknown) {
  return (typeof value === 'string' && value.trim()) || undefined
}
