import { join } from 'node:path'
import { PLANNING_DENIAL, type DriverContext, type NativeTurnInput } from '../session/driver.ts'
import { stageSkills } from '../skills.ts'
import type { AcpSession } from './session.ts'

/** Each Skill's file, by name. */
export type StagedSkills = Map<string, string>

interface PromptSetting {
  agentName: string
  instructions: string
  skills: StagedSkills
  session: Pick<AcpSession, 'instruct' | 'acceptsImages' | 'hasPlanningMode'>
}

/** Skills that can't be staged count as none. */
export async function stageAcpSkills({
  sealed,
  skillDirectories,
  privateDirectory,
}: DriverContext): Promise<StagedSkills> {
  if (sealed || skillDirectories.length === 0) return new Map()
  const root = join(privateDirectory, 'skills')
  const names = await stageSkills(skillDirectories, root).catch(() => [])
  return new Map(names.map((name) => [name, join(root, name, 'SKILL.md')]))
}

/** The protocol has no system prompt and no Skills, so both travel as text before the message. */
export function promptBlocks(input: NativeTurnInput, setting: PromptSetting): object[] {
  const { agentName, skills, session } = setting
  const files = (input.skills ?? []).flatMap((name) => skills.get(name) ?? [])
  const before = [
    session.instruct && instructionsText(setting),
    files.length > 0 && list('Read and follow these Skills for this request:', files),
    input.readOnly &&
      !session.hasPlanningMode &&
      `${PLANNING_DENIAL} Propose a plan in your reply; the user carries it out in a later turn.`,
  ].filter((text) => typeof text === 'string')
  const blocks = [...before, input.text].map(textBlock)

  const { length } = input.images
  if (session.acceptsImages || length === 0)
    return [...blocks, ...input.images.map(({ data, mimeType }) => ({ type: 'image', data, mimeType }))]
  const leftOut = length === 1 ? 'attached image was left out' : 'attached images were left out'
  return [...blocks, textBlock(`(${length} ${leftOut}: ${agentName} does not accept images.)`)]
}

function instructionsText({ instructions, skills, session }: PromptSetting): string {
  const entries = Array.from(skills, ([name, file]) => `${name}: ${file}`)
  const skillList =
    entries.length > 0 ? `\n\n${list('Skills you can read when a request calls for one:', entries)}` : ''
  const text = `<brivalto-instructions>\n${instructions}${skillList}\n</brivalto-instructions>`
  return session.instruct === 'again'
    ? `${text}\n(These instructions replace any Brivalto instructions given earlier in this session.)`
    : text
}

function list(heading: string, entries: string[]): string {
  return [heading, ...entries.map((entry) => `- ${entry}`)].join('\n')
}

function textBlock(text: string) {
  return { type: 'text', text }
}
