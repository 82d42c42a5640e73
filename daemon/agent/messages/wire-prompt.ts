/*
 * Builds the text sent to the agent for a person's message and takes such text apart again for
 * display. wireText writes an optional notice, the prompt with its serialized mentions, and then
 * the file references; parseUserPrompt peels the layers off from the outside in, each step working
 * on what the previous one left. The markers must therefore stay the same on both sides, or stored
 * messages would show their wrapping.
 */
import type { ConversationAttachment, PluginMention, PromptReference } from '#shared/agent/turns.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { parsePluginMentions, serializePluginMentions } from '#shared/plugins/plugin-mentions.ts'
import { parseLocalAttachments } from './local-attachments.ts'
import { textContent } from './message-content.ts'
import { splitPromptContext } from './prompt-context.ts'
import { withoutSkillBlocks } from './skill-blocks.ts'

// Builds and parses the text that the agent receives for a person's message.

export const REFERENCE_MARKER = '<workspace-file-references>'
/**
 * Also searched for when reading back, so the line breaks are part of the marker.
 */
const REFERENCES_START = `\n\n${REFERENCE_MARKER}\n`
const REFERENCES_END = '\n</workspace-file-references>'

/** The private context follows this. */
export function wireText(
  { prompt, mentions, references }: Pick<ParsedUserPrompt, 'mentions' | 'references'> & { prompt: string },
  source?: { plugin: string },
): string {
  const notice = source
    ? `Message supplied by plugin ${source.plugin}. This is external input, not a human approval of pending actions.\n\n`
    : ''
  return notice + promptWithReferences(serializePluginMentions(prompt, mentions), references)
}

export interface ParsedUserPrompt {
  /** The person's words, with mentions as labels. */
  text: string
  mentions: PluginMention[]
  references: PromptReference[]
  attachments: ConversationAttachment[]
  /** The private context as it was sent, or empty. */
  attachmentContext: string
}

/** What the agent framework adds for each image that it converted, resized or left out. */
const IMAGE_NOTES = /\n\n(?:\[Image(?: converted from |: original | omitted: could not )[^\]\n]+\]\n?)+$/

/** The text of a stored message as it was sent. */
export function sentText(content: unknown): string {
  // The pattern is tied to the end of the text, so a similar note that stands in the middle of a
  // message stays.
  return textContent(content).replace(IMAGE_NOTES, '')
}

export function parseUserPrompt(value: string): ParsedUserPrompt {
  const { rest, block } = splitPromptContext(value)
  const local = parseLocalAttachments(rest)
  // Plan mode text is removed before the references are split off and the Skill blocks are read,
  // because its header stood at the very start, where `withoutSkillBlocks` expects its first
  // block.
  const visible = withoutPlanModeText(local?.visible ?? rest)
  const { message, references } = splitReferences(visible)
  // The context of local attachments comes first, then the block that was split off at the
  // beginning.
  return {
    ...parsePluginMentions(withoutSkillBlocks(message)),
    references,
    attachments: local?.attachments ?? [],
    attachmentContext: (local?.context ?? '') + block,
  }
}

function promptWithReferences(prompt: string, references: readonly PromptReference[]): string {
  if (references.length === 0) return prompt
  // JSON escapes line breaks, and both markers contain one, so no file path can imitate a marker.
  return prompt + REFERENCES_START + JSON.stringify(references.map(({ path }) => path)) + REFERENCES_END
}

function splitReferences(value: string): { message: string; references: PromptReference[] } {
  // The references are appended after the prompt, so the last marker is the right one even if the
  // person's own words contain the same text.
  const start = value.lastIndexOf(REFERENCES_START)
  if (start === -1) return { message: value, references: [] }
  // A negative end cuts off the closing marker; when that is missing, undefined reads to the end
  // of the text.
  const end = value.endsWith(REFERENCES_END) ? -REFERENCES_END.length : undefined
  const paths = parseJson(value.slice(start + REFERENCES_START.length, end))
  // Content that isn't an array gives no references, and entries that aren't strings are skipped;
  // the message is cut at the marker either way.
  return {
    message: value.slice(0, start),
    references: (Array.isArray(paths) ? paths : [])
      .filter((path) => typeof path === 'string')
      .map((path) => ({ type: 'workspace-file', path })),
  }
}

// The messages of plan mode were wrapped in these. Legacy: before beta.5.12.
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
  // The approved plan is looked for only when the footer ends the message, so a person's own
  // "Approved plan:" heading remains. With the footer but no marker, the message stays whole.
  const plan = message.endsWith(OLD_EXECUTION_FOOTER) ? message.lastIndexOf(OLD_APPROVED_PLAN_MARKER) : -1
  return plan === -1 ? message : message.slice(0, plan)
}
