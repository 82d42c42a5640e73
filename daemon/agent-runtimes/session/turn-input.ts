import type { ImageContent, UserMessage } from '@earendil-works/pi-ai'
import type { SessionEntry } from '@earendil-works/pi-coding-agent'
import { invokedSkills } from '#shared/skills/skill-mentions.ts'
import { textContent } from '../../agent/messages/message-content.ts'
import type { NativeTurnInput, ProjectSkill } from './driver.ts'
import type { NativeSessionState } from './native-context.ts'

const INTERRUPTED_NOTICE =
  'The user stopped the previous turn on purpose. A tool may have stopped partway, so check the affected files before relying on them, and do not resume the stopped work unless this message asks for it.'
const CRASH_NOTICE =
  'Brivalto ended during the previous turn. A tool may have stopped partway, so look at what is there before you repeat it. A generation may be paid for and still reach the canvas.'
const RESTORE_HEADING = 'Workspace restore notice (inspect current files before continuing):'
const RESENT_HEADING =
  'These earlier user requests could not be confirmed as received. Read them as conversation history; the current message takes precedence:'

export interface SessionMessage {
  text: string
  images: ImageContent[]
}

interface Circumstances {
  /** The branch before the message. */
  history: readonly SessionEntry[]
  state: NativeSessionState
  restoreNotice?: string
  readOnly: boolean
  /** The names in the conversation's Skill catalog. */
  skillNames: readonly string[]
  projectSkills: readonly ProjectSkill[]
}

/** A message as the agent receives it, with what it missed since its last turn. */
export function turnInput(message: SessionMessage, circumstances: Circumstances): NativeTurnInput {
  const { history, state, restoreNotice, readOnly, skillNames, projectSkills: known } = circumstances
  const resent = unconfirmedMessages(history, state.pendingUserMessageId)
  const current = paragraphs(
    ...(state.interrupted ? [state.interrupted === 'crash' ? CRASH_NOTICE : INTERRUPTED_NOTICE] : []),
    message.text,
    ...(restoreNotice ? [`${RESTORE_HEADING}\n${restoreNotice}`] : []),
  )
  const earlier = resent.map(({ content }) => textContent(content))
  const text =
    resent.length > 0 ? paragraphs(RESENT_HEADING, ...earlier, `Current message:\n${current}`) : current

  const invoked = invokedSkills(resent.length > 0 ? text : message.text, skillNames)
  const projectSkills = invoked.flatMap((name) => known.find((skill) => skill.name === name) ?? [])
  const skills = invoked.filter((name) => !known.some((skill) => skill.name === name))
  return {
    text,
    images: [...resent.flatMap(imagesOf), ...message.images],
    readOnly,
    ...(skills.length > 0 && { skills }),
    ...(projectSkills.length > 0 && { projectSkills }),
  }
}

function unconfirmedMessages(history: readonly SessionEntry[], firstId: string | undefined): UserMessage[] {
  const first = history.findIndex(({ id }) => id === firstId)
  if (first === -1) return []
  return history
    .slice(first)
    .flatMap((entry) => (entry.type === 'message' && entry.message.role === 'user' ? [entry.message] : []))
}

function imagesOf({ content }: UserMessage): ImageContent[] {
  return typeof content === 'string' ? [] : content.filter((block) => block.type === 'image')
}

function paragraphs(...texts: string[]): string {
  return texts.join('\n\n')
}
