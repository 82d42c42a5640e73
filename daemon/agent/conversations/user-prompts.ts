/*
 * Recovers the separate parts of a user message from the single text that was sent to the agent.
 * `parseUserPrompt` takes off the wrapping in a fixed order: private context, attached files, plan
 * mode text, file references, skill blocks and finally mentions. `lastUserPrompt` relies on it
 * only when `storedPromptBefore` has nothing for the message, and adds the images.
 */
import type { SessionEntry } from '@earendil-works/pi-coding-agent'
import type {
  ConversationAttachment,
  PluginMention,
  PromptImage,
  PromptReference,
} from '#shared/agent/turns.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { parsePluginMentions } from '#shared/plugins/plugin-mentions.ts'
import { record } from '../messages/json-values.ts'
import { imageContent, textContent } from '../messages/message-content.ts'
import { splitPromptContext } from '../messages/prompt-context.ts'
import { isConversationAttachment, storedPromptBefore } from '../messages/prompt-details.ts'
import { withoutSkillBlocks } from '../messages/skill-blocks.ts'

/**
 * The line breaks belong to the markers, so cutting at one leaves no blank lines behind the
 * message.
 */
const REFERENCES_START = '\n\n<workspace-file-references>\n'
const REFERENCES_END = '\n</workspace-file-references>'
const ATTACHMENTS_START = '\n\n<local-attachments>\n'
const ATTACHMENTS_END = '\n</local-attachments>'

export interface ParsedUserPrompt {
  /** The person's words, with mentions as labels. */
  text: string
  mentions: PluginMention[]
  references: PromptReference[]
  attachments: ConversationAttachment[]
  /** The private context as it was sent, or empty. */
  attachmentContext: string
}

export interface LastUserPrompt extends Omit<ParsedUserPrompt, 'text'> {
  /** The message's entry. */
  id: string
  images: PromptImage[]
}

/** The last message of a branch with what it carried, for editing it. */
export function lastUserPrompt(branch: readonly SessionEntry[]): LastUserPrompt | undefined {
  const index = branch.findLastIndex((entry) => entry.type === 'message' && entry.message.role === 'user')
  // `findLastIndex` gives -1 when there is no user message; `entry` is then undefined and the next
  // check returns.
  const entry = branch[index]
  if (entry?.type !== 'message' || entry.message.role !== 'user') return undefined
  const wirePrompt = textContent(entry.message.content)
  const { mentions, references, attachments, attachmentContext } =
    storedPromptBefore(branch, index, wirePrompt) ?? parseUserPrompt(wirePrompt)
  const images = imageContent(entry.message.content)
  return { id: entry.id, mentions, references, images, attachments, attachmentContext }
}

/** Takes the text that the agent got apart again. */
export function parseUserPrompt(value: string): ParsedUserPrompt {
  const { rest, block } = splitPromptContext(value)
  const local = parseLocalAttachments(rest)
  // Must follow the removal of private context and attachments: the old footer is recognized only
  // at the very end of the text, and so is the closing tag of the references.
  const visible = withoutPlanModeText(local?.visible ?? rest)
  const { message, references } = splitReferences(visible)
  return {
    ...parsePluginMentions(withoutSkillBlocks(message)),
    references,
    attachments: local?.attachments ?? [],
    attachmentContext: (local?.context ?? '') + block,
  }
}

/** The block of attached files never shows in a message, even when it doesn't read. */
export function parseLocalAttachments(
  value: string,
): { visible: string; attachments: ConversationAttachment[]; context: string } | undefined {
  // The last opening marker counts, so the same marker quoted earlier in the message stays text.
  // Without a closing marker after it nothing is cut, and the caller goes on with the whole value.
  const start = value.lastIndexOf(ATTACHMENTS_START)
  const end = start === -1 ? -1 : value.indexOf(ATTACHMENTS_END, start)
  if (end === -1) return undefined
  const after = end + ATTACHMENTS_END.length
  // Content without a `files` array still gives a result, with an empty list, so the block is cut
  // from the visible text all the same.
  const files = record(parseJson(value.slice(start + ATTACHMENTS_START.length, end)))?.files
  return {
    visible: value.slice(0, start) + value.slice(after),
    attachments: Array.isArray(files) ? files.filter(isConversationAttachment) : [],
    context: value.slice(start, after),
  }
}

function splitReferences(value: string): { message: string; references: PromptReference[] } {
  const start = value.lastIndexOf(REFERENCES_START)
  if (start === -1) return { message: value, references: [] }
  // A negative end makes `slice` drop the closing tag: `Fix it` followed by a block holding
  // `["src/a.ts"]` gives the message `Fix it` and one reference to `src/a.ts`.
  const end = value.endsWith(REFERENCES_END) ? -REFERENCES_END.length : undefined
  const paths = parseJson(value.slice(start + REFERENCES_START.length, end))
  return {
    message: value.slice(0, start),
    references: (Array.isArray(paths) ? paths : [])
      .filter((path) => typeof path === 'string')
      .map((path) => ({ type: 'workspace-file', path })),
  }
}

// Releases before beta.5.12 wrapped the messages of plan mode; beta.7 no longer needs to read them.
const OLD_PLANNING_HEADER = `[PLAN MODE]
Explore the project and produce a concrete implementation plan. You may only read files and update the structured plan.
Ask up to three concise questions with questionnaire only when a high-impact choice cannot be resolved from the project or user request.
Plan steps must describe implementation work only. Do not add approval, confirmation, or waiting for the user as a plan step.
Do not modify files, run commands, or begin implementation. End after the plan is ready for user approval.

`
const OLD_APPROVED_PLAN_MARKER = '\n\nApproved plan:\n'
const OLD_EXECUTION_FOOTER = '\n\nExecute the plan and keep update_plan current as steps complete.'

function withoutPlanModeText(value: string): string {
  const message = value.startsWith(OLD_PLANNING_HEADER) ? value.slice(OLD_PLANNING_HEADER.length) : value
  // The marker is searched only when the footer ends the message, so a person who merely writes
  // about an approved plan loses nothing. With both present, the cut at the marker removes the
  // plan and the footer together.
  const plan = message.endsWith(OLD_EXECUTION_FOOTER) ? message.lastIndexOf(OLD_APPROVED_PLAN_MARKER) : -1
  return plan === -1 ? message : message.slice(0, plan)
}
