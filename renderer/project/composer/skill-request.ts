import { t } from '../../i18n/translate.ts'
import type { MessageContext } from '../window/project-window.ts'
import '../../widgets/composer/menu/texts.ts'
import './texts.ts'

type SkillRequest = 'conversation' | 'style'

const SUBJECT: Record<SkillRequest, string> = {
  conversation:
    'Save a reusable Skill from this conversation: what was done, how it was done, and what to watch out for, so that it can be repeated in another project.',
  style:
    'Save a reusable Skill from the look of the images selected on the canvas. Describe the style exactly (palette, line, light, shapes, texture, perspective), and copy the images into the Skill as references.',
}

const HOW_TO_WRITE = [
  'Write it as a folder `.agents/skills/<name>/` of the project, with a name of lowercase letters, digits and hyphens of at most 64 characters.',
  'It has a `SKILL.md` with YAML front matter (`name`, and a `description` that says when to use it), the files that it needs under `assets/`, a `README.md` for people, and a cover image if one fits.',
  'Leave out keys and personal details.',
  'Then tell the person that "$" and the name calls it.',
].join(' ')

export function skillRequestLabel(kind: SkillRequest): string {
  return t(kind === 'style' ? 'skillRequest.styleLabel' : 'skillRequest.label')
}

/** What asks the agent for a skill, along with the person's message. */
export function skillRequestContext(kind: SkillRequest, label = skillRequestLabel(kind)): MessageContext {
  return { kind: 'skill-request', label, text: `${SUBJECT[kind]} ${HOW_TO_WRITE}` }
}

/** The kind that a sent request had. Its label is all that a waiting message keeps. */
export function sentSkillRequest(
  contexts: readonly Pick<MessageContext, 'kind' | 'label'>[] = [],
): SkillRequest | undefined {
  const request = contexts.find(({ kind }) => kind === 'skill-request')
  return request && (request.label === t('skillRequest.styleLabel') ? 'style' : 'conversation')
}
