import type { AgentReasoningLevel } from '#shared/core/contracts.ts'
import type { TextModel } from '../text-models/index.ts'
import type { TextMessage } from '../text-models/model-messages.ts'

export const MAX_PROMPT_BYTES = 128_000

/** The reasoning level. Coding agents have their own names for it. */
export type Effort = { reasoningLevel?: AgentReasoningLevel } | { nativeReasoningLevel?: string }

/** What a canvas node refers to. */
export type Reference =
  | { type: 'text'; label: string; text: string }
  | { type: 'image'; label: string; image: { mediaType: string; data: string } }

/** The input with its references as JSON; images travel with the message. */
export function referencePrompt(input: object, references: readonly Reference[]): string {
  if (references.length === 0) return JSON.stringify(input)
  const named = references.map((reference) =>
    reference.type === 'text' ? reference : { type: reference.type, label: reference.label },
  )
  const prompt = JSON.stringify({ ...input, references: named })
  if (Buffer.byteLength(prompt) > MAX_PROMPT_BYTES)
    throw new Error('The reference text is too large for this operation. Use smaller references instead.')
  return prompt
}

export function referenceMessage(
  model: TextModel,
  text: string,
  references: readonly Reference[],
): TextMessage {
  const images = references.flatMap((reference) =>
    reference.type === 'image'
      ? [
          {
            data: reference.image.data,
            mimeType: reference.image.mediaType,
            label: `Reference image: ${reference.label}`,
          },
        ]
      : [],
  )
  if (images.length === 0) return { role: 'user', text }
  if (!model.images)
    throw new Error(
      'The selected language model does not support image references. Choose a model that accepts images.',
    )
  return { role: 'user', text, images }
}
