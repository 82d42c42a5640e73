/*
 * Defines the exchange between the interface and the agent service: schemas for what requests
 * carry, and one map from each route to the shape of its query, body and answer. The exported
 * schemas share their name with the type derived from them, and the map refers to those types. The
 * map exists only at compile time, so a request is checked at run time only where code applies the
 * schema. A turn's id ties the routes together: sending a message returns it, and the cancel,
 * queue and steer routes take it in their path.
 */
import Type from 'typebox'
import type { LocaleQuery } from '#shared/core/api.ts'
import { AGENT_REASONING_LEVELS } from '#shared/core/contracts.ts'
import type { Bytes } from '#shared/core/route-content.ts'
import { ModelRef } from '#shared/models/model-ref-schema.ts'
import type { ComposerCapabilities } from '#shared/plugins/composer-capabilities.ts'
import {
  USER_INSTRUCTIONS_MAX_CHARACTERS,
  type AgentInstructions,
  type ConversationInstructions,
} from './agent-instructions.ts'
import type { AgentNoticePage } from './agent-notices.ts'
import { ACCOUNT_RUNTIME_IDS } from './agent-runtimes.ts'
import type { ContextUsage, ConversationSettings, ConversationView } from './conversation-view.ts'
import { AttachmentId, type TurnRequest } from './turn-request.ts'
import type { ConversationAttachment, ConversationSummary, ThreadItem } from './turns.ts'
import type { WebSearchSettings } from './web-search.ts'

/**
 * A check fails on an unknown field. This holds only for the object it is passed to, so a nested
 * object needs it again, as `custom` of the web search settings does.
 */
const closed = { additionalProperties: false }
/**
 * An empty string is refused, but one of only spaces passes: `text(80)` takes 1 to 80 characters
 * of any kind.
 */
const text = (maxLength: number) => Type.String({ minLength: 1, maxLength })
/** The largest timestamp that a `Date` can hold. */
const LATEST_TIME = 8_640_000_000_000_000

/** For a window that shows the conversation before it is created. */
const ChosenId = Type.Optional(Type.String({ format: 'uuid' }))

/**
 * Every field is optional, so `{}` is valid. The schema lets both reasoning fields through
 * together: the first must be a listed level, the second is any text of up to 100 characters.
 */
export const NewConversation = Type.Object(
  {
    id: ChosenId,
    model: Type.Optional(ModelRef),
    reasoningLevel: Type.Optional(Type.Enum([...AGENT_REASONING_LEVELS])),
    nativeReasoningLevel: Type.Optional(text(100)),
  },
  closed,
)
/**
 * The type is computed from the schema, so a field is added or changed there and both stay in
 * step.
 */
export type NewConversation = Type.Static<typeof NewConversation>

/**
 * `id` is for the new conversation, since the one being branched stands in the path. `entryId`
 * corresponds to the `branchEntryId` that final answers carry.
 */
export const BranchPoint = Type.Object({ id: ChosenId, entryId: text(128) }, closed)
export type BranchPoint = Type.Static<typeof BranchPoint>

export const ConversationTitle = Type.Object({ title: text(80) }, closed)
export type ConversationTitle = Type.Static<typeof ConversationTitle>

/**
 * Names one profile of one runtime, as `accountProfiles` in the settings is keyed by runtime. Only
 * the length of `profileId` is checked here, not whether such a profile exists.
 */
export const AccountChoice = Type.Object(
  { runtime: Type.Enum([...ACCOUNT_RUNTIME_IDS]), profileId: text(80) },
  closed,
)
export type AccountChoice = Type.Static<typeof AccountChoice>

/** The model's settings are included when the account doesn't offer the former model. */
export type AccountChange = AccountChoice &
  Pick<ConversationSettings, 'model' | 'nativeReasoningLevel' | 'fastMode'>

/**
 * Free text instead of the fixed list of levels, with the same bound as `nativeReasoningLevel`, so
 * passing this schema doesn't mean that the model offers the level.
 */
export const ReasoningChoice = Type.Object({ level: text(100) }, closed)
export type ReasoningChoice = Type.Static<typeof ReasoningChoice>

/**
 * Off is sent as `false`, but the settings that come back have no such value: `fastMode` is either
 * `true` or absent.
 */
export const FastModeChoice = Type.Object({ enabled: Type.Boolean() }, closed)
export type FastModeChoice = Type.Static<typeof FastModeChoice>

/**
 * Travels in the query because the body is the file's bytes, so a field added here must be
 * expressible as a string.
 */
export const AttachmentUpload = Type.Object(
  {
    batchId: AttachmentId,
    name: text(255),
    /** The file's path in an attached folder. */
    relativePath: Type.Optional(text(1000)),
  },
  closed,
)
export type AttachmentUpload = Type.Static<typeof AttachmentUpload>

/**
 * `id` and `batchId` together are what a `TurnRequest` lists under `attachments` to send the file
 * with a message.
 */
export interface UploadedAttachment extends ConversationAttachment {
  id: string
  batchId: string
}

/**
 * A queued message has its turn id already, and the routes under `queue/:turnId` use it to remove
 * or steer the message.
 */
export interface AcceptedTurn {
  turnId: string
  /** The agent is working, so the message waits in the queue. */
  queued: boolean
}

/**
 * Replaces text and mode only: attachments, images or mentions would be refused as unknown fields.
 * Unlike in `TurnRequest`, the prompt can't be empty. The schema can't tell which turn is last, so
 * that rule needs a check against the conversation.
 */
export const TurnRevision = Type.Object(
  {
    /** The turn whose message is replaced. It must be the conversation's last one. */
    turnId: text(128),
    prompt: Type.String({ minLength: 1 }),
    mode: Type.Optional(Type.Enum(['normal', 'planning'])),
  },
  closed,
)
export type TurnRevision = Type.Static<typeof TurnRevision>

/** `at` is the time to send it. */
export const NewScheduledMessage = Type.Object(
  { prompt: Type.String({ pattern: '\\S' }), at: Type.Integer({ minimum: 0, maximum: LATEST_TIME }) },
  closed,
)
export type NewScheduledMessage = Type.Static<typeof NewScheduledMessage>

/**
 * `{}` is enough, and empty instructions pass as well.
 */
export const CompactionRequest = Type.Object(
  { instructions: Type.Optional(Type.String({ maxLength: 4000 })) },
  closed,
)
export type CompactionRequest = Type.Static<typeof CompactionRequest>

/**
 * `value` is required even when `values` is given. Its limit leaves room for a full selection as
 * one text: 21 values of 2000 characters are 42,000, with 100 left for separators.
 */
const QuestionAnswer = Type.Object(
  {
    questionId: text(80),
    value: text(42_100),
    values: Type.Optional(Type.Array(text(2000), { minItems: 1, maxItems: 21, uniqueItems: true })),
  },
  closed,
)
/**
 * Only `requestId` is required, so the schema accepts neither, either or both of `cancelled` and
 * `answers`. Answers carry no `label` or `custom`, which `QuestionnaireAnswer` has in addition.
 */
export const QuestionnaireAnswers = Type.Object(
  {
    requestId: Type.String({ minLength: 1 }),
    cancelled: Type.Optional(Type.Boolean()),
    answers: Type.Optional(Type.Array(QuestionAnswer, { maxItems: 4 })),
  },
  closed,
)
export type QuestionnaireAnswers = Type.Static<typeof QuestionnaireAnswers>

/**
 * The request's id stands in the path. `allow-always` passes for any request, although only one
 * with `always` can be allowed for good.
 */
export const ApprovalAnswer = Type.Object({ decision: Type.Enum(['allow', 'allow-always', 'deny']) }, closed)
export type ApprovalAnswer = Type.Static<typeof ApprovalAnswer>

/** The limit only keeps requests small: the store counts the trimmed text and explains its own limit. */
export const InstructionsUpdate = Type.Object(
  { custom: Type.String({ maxLength: 2 * USER_INSTRUCTIONS_MAX_CHARACTERS }) },
  closed,
)
export type InstructionsUpdate = Type.Static<typeof InstructionsUpdate>

/** A key that is absent stays, `null` removes it. */
const keyUpdate = Type.Optional(Type.Union([Type.String({ maxLength: 10_000 }), Type.Null()]))
/**
 * The three plain fields must be sent at every update, while keys may be left out to keep them.
 * The schema doesn't link `provider` to `custom`: `provider: 'custom'` passes without a `custom`
 * object.
 */
export const WebSearchSettingsUpdate = Type.Object(
  {
    enabled: Type.Boolean(),
    provider: Type.Enum(['auto', 'exa', 'parallel', 'custom']),
    fallback: Type.Boolean(),
    exaApiKey: keyUpdate,
    parallelApiKey: keyUpdate,
    custom: Type.Optional(
      Type.Object({ name: text(100), endpoint: text(2000), toolName: text(200), apiKey: keyUpdate }, closed),
    ),
  },
  closed,
)
export type WebSearchSettingsUpdate = Type.Static<typeof WebSearchSettingsUpdate>

/**
 * A key is the method and the path, with `:name` for a variable segment. `GET
 * .../conversations/archived` also fits the pattern `.../conversations/:conversationId`, so
 * matching has to prefer the literal segment.
 */
export interface AgentApi {
  'GET /projects/:projectId/conversations': { answer: ConversationSummary[] }
  'POST /projects/:projectId/conversations': {
    body: NewConversation | undefined
    answer: ConversationSummary
  }
  'GET /projects/:projectId/conversations/archived': { answer: ConversationSummary[] }
  'DELETE /projects/:projectId/conversations/archived/:conversationId': {}
  'GET /projects/:projectId/conversation-images/:imageId': { answer: Bytes }
  'POST /projects/:projectId/attachments': {
    query: AttachmentUpload
    body: Bytes
    answer: UploadedAttachment
  }

  'GET /projects/:projectId/conversations/:conversationId': {
    /**
     * A flag that is either `'1'` or absent; there is no value for "no".
     */
    query: { reset?: '1' }
    answer: ConversationView
  }
  /** All of a turn, with the long results that a `ConversationView` leaves out. */
  'GET /projects/:projectId/conversations/:conversationId/turns/:turnId/items': { answer: ThreadItem[] }
  'PATCH /projects/:projectId/conversations/:conversationId': {
    body: ConversationTitle
    answer: ConversationSummary
  }
  'POST /projects/:projectId/conversations/:conversationId/branch': {
    body: BranchPoint
    answer: ConversationSummary
  }
  'POST /projects/:projectId/conversations/:conversationId/archive': {}
  'POST /projects/:projectId/conversations/:conversationId/unarchive': { answer: ConversationSummary }
  'GET /projects/:projectId/conversations/:conversationId/capabilities': {
    query: LocaleQuery
    answer: ComposerCapabilities
  }
  'GET /projects/:projectId/conversations/:conversationId/instructions': { answer: ConversationInstructions }
  /** With `passive`, no agent session is loaded for it. */
  'GET /projects/:projectId/conversations/:conversationId/context-usage': {
    query: { passive?: '1' }
    answer: { contextUsage?: ContextUsage }
  }

  'PUT /projects/:projectId/conversations/:conversationId/model': {
    body: ModelRef
    /**
     * All settings come back, not just the model, because they hold only what the model offers and
     * may change with it.
     */
    answer: ConversationSettings
  }
  'PUT /projects/:projectId/conversations/:conversationId/reasoning': {
    body: ReasoningChoice
    answer: ReasoningChoice
  }
  'PUT /projects/:projectId/conversations/:conversationId/fast-mode': {
    body: FastModeChoice
    answer: ConversationSettings
  }
  'PUT /projects/:projectId/conversations/:conversationId/account-profile': {
    body: AccountChoice
    answer: AccountChange
  }

  'POST /projects/:projectId/conversations/:conversationId/turns': {
    query: LocaleQuery
    body: TurnRequest
    answer: AcceptedTurn
  }
  'POST /projects/:projectId/conversations/:conversationId/turns/:turnId/cancel': {
    /**
     * There is no `false`, so this answer can't express a refusal.
     */
    answer: { accepted: true }
  }
  'POST /projects/:projectId/conversations/:conversationId/revise-last': {
    body: TurnRevision
    answer: AcceptedTurn
  }
  'POST /projects/:projectId/conversations/:conversationId/compact': { body: CompactionRequest }
  'DELETE /projects/:projectId/conversations/:conversationId/queue/:turnId': {}
  'POST /projects/:projectId/conversations/:conversationId/queue/:turnId/steer': {}
  'POST /projects/:projectId/conversations/:conversationId/scheduled-messages': { body: NewScheduledMessage }
  'DELETE /projects/:projectId/conversations/:conversationId/scheduled-messages/:messageId': {}
  'POST /projects/:projectId/conversations/:conversationId/limit-resume/skip': {}
  'POST /projects/:projectId/conversations/:conversationId/questionnaire': { body: QuestionnaireAnswers }
  'POST /projects/:projectId/conversations/:conversationId/questionnaire/:requestId/hold': {}
  'POST /projects/:projectId/conversations/:conversationId/approvals/:requestId': { body: ApprovalAnswer }
  'POST /projects/:projectId/conversations/:conversationId/native-tasks/:taskId/cancel': {}

  'GET /agent-notices': { query: { after?: number }; answer: AgentNoticePage }
  'GET /composer/capabilities': { query: LocaleQuery; answer: ComposerCapabilities }
  'GET /settings/agent-instructions': { answer: AgentInstructions }
  'PUT /settings/agent-instructions': { body: InstructionsUpdate; answer: AgentInstructions }
  'GET /settings/web-search': { answer: WebSearchSettings }
  'PUT /settings/web-search': { body: WebSearchSettingsUpdate; answer: WebSearchSettings }
}
