/*
 * Describes a message on its way from the interface to the agent: text with optional mode,
 * mentions, file references, contexts, images and attachments. Uploaded files are named by their
 * ids alone, while images carry their data in the message itself.
 */
import Type from 'typebox'
import { MAX_ATTACHMENT_FILES } from '#shared/core/file-transfer.ts'
import { CONTEXT_KINDS, PROMPT_IMAGE_MEDIA_TYPES } from './turns.ts'

const closed = { additionalProperties: false }
const shortText = Type.String({ minLength: 1, maxLength: 200 })

/**
 * Looser than a UUID: any 36 hex digits and hyphens match, in any arrangement, but no dot or slash
 * can.
 */
export const ATTACHMENT_ID = /^[0-9a-fA-F-]{36}$/
/**
 * `source` drops a pattern's flags, so the expression spells out both letter cases instead of
 * using `i`.
 */
export const AttachmentId = Type.String({ pattern: ATTACHMENT_ID.source })

/** A message as the interface sends it. */
export const TurnRequest = Type.Object(
  {
    prompt: Type.String(),
    mode: Type.Optional(Type.Enum(['normal', 'planning'])),
    mentions: Type.Optional(
      Type.Array(Type.Object({ name: shortText, displayName: shortText, marketplaceId: shortText }, closed), {
        maxItems: 20,
      }),
    ),
    references: Type.Optional(
      Type.Array(
        Type.Object(
          { type: Type.Literal('workspace-file'), path: Type.String({ minLength: 1, maxLength: 1000 }) },
          closed,
        ),
        { maxItems: 20 },
      ),
    ),
    contexts: Type.Optional(
      Type.Array(
        Type.Object(
          {
            kind: Type.Enum([...CONTEXT_KINDS]),
            label: shortText,
            text: Type.String({ minLength: 1, maxLength: 16_000 }),
          },
          closed,
        ),
        { maxItems: 12 },
      ),
    ),
    images: Type.Optional(
      Type.Array(
        Type.Object(
          {
            mediaType: Type.Enum([...PROMPT_IMAGE_MEDIA_TYPES]),
            data: Type.String({ minLength: 1 }),
            name: Type.Optional(Type.String({ minLength: 1, maxLength: 255 })),
          },
          closed,
        ),
      ),
    ),
    attachments: Type.Optional(
      Type.Array(Type.Object({ id: AttachmentId, batchId: AttachmentId }, closed), {
        maxItems: MAX_ATTACHMENT_FILES,
      }),
    ),
  },
  closed,
)
/**
 * Only `prompt` is required, and it may be empty: `{ prompt: '' }` passes.
 */
export type TurnRequest = Type.Static<typeof TurnRequest>
