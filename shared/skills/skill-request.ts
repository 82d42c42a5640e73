import { PROJECT_SKILLS_FOLDER } from '#shared/projects/project-layout.ts'
import { SKILL_NAME_MAX_LENGTH } from './skill-files.ts'

export type SkillRequest = 'conversation' | 'style'

const SUBJECT: Record<SkillRequest, string> = {
  conversation:
    'Save a reusable Skill from what worked in this conversation: what was done, how, and what to watch out for. If nothing has been done yet, make the Skill that the message describes.',
  style: [
    'Save a style Skill from the look of the images selected on the canvas.',
    'Open the image files and study them. Set the style down so exactly that another agent can match it without seeing them: a palette of hex values with what each colour is for, line, shapes, light, texture, perspective, composition, and what the style avoids.',
    'Copy the images into `assets/` as references, and tell agents to pass them as reference images when they generate.',
    'Where `.brivalto/assets.json` records the prompts and models that made them, add those.',
    'Pick the image that shows the style best as the cover.',
  ].join(' '),
}

const HOW_TO_WRITE = `Write it as a folder of this project. It is a Skill, not a plugin, and the project's agents can use it from the next message on.
- Folder: \`${PROJECT_SKILLS_FOLDER}/<name>/\`, with a name of lowercase letters, digits and single hyphens, at most ${SKILL_NAME_MAX_LENGTH} characters. Don't replace a Skill that exists unless the user asks for it.
- \`SKILL.md\`: YAML front matter with \`name\` (the folder's) and \`description\` (what it does and when to use it, in double quotes), then short instructions that hold in other projects too.
- Copy the files that it needs into \`assets/\`, and link them by relative paths. Link nothing outside the folder.
- \`README.md\`: a page for people, with what the Skill is good for and an example.
- A cover image, if one fits: \`cover.png\`, \`cover.jpg\` or \`cover.webp\`.
- Leave out keys, passwords, absolute paths and personal details.
- At the end, tell the user the Skill's name, that "$" and the name calls it, and that it is in this project only: the Skills page ("技能" in the Chinese interface) can make it available to every project.`

/** What a message carries that asks the agent for a Skill. `label` is what the conversation shows for it. */
export function skillRequestContext(kind: SkillRequest, label: string) {
  return { kind: 'skill-request' as const, label, text: `${SUBJECT[kind]}\n${HOW_TO_WRITE}` }
}
