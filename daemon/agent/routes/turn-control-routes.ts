import Type from 'typebox'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError, withErrorReplies } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { refusedAs } from '../../core/http/refused-as.ts'
import type { AgentInstructionsStore } from '../agent-instructions.ts'
import type { AgentManager } from '../agent-manager/index.ts'
import type { ProjectInstructions } from '../agent-prompts/index.ts'
import { readContextUsage } from '../context-usage.ts'
import type { ConversationModels } from '../conversation-settings/conversation-models.ts'
import type { OutsideAgents } from '../conversation-settings/outside-agents.ts'
import type { LimitContinuations } from '../deferred-messages/limit-continuation.ts'
import type { ScheduledMessages } from '../deferred-messages/scheduled-messages.ts'
import { checkReference, type MessageIntake } from '../message-intake/index.ts'
import { shownInstructions } from '../shown-instructions.ts'
import { ConversationParams, findConversation, type LookupServices } from './lookups.ts'

interface TurnControlServices extends LookupServices {
  projects: LookupServices['projects'] & { touch(id: string): Promise<void> }
  agents: AgentManager
  intake: MessageIntake
  models: ConversationModels
  scheduledMessages: ScheduledMessages
  continuations: LimitContinuations
  instructions: AgentInstructionsStore
  pluginInstructions?: (project: ProjectRecord) => Promise<ProjectInstructions['pluginInstructions']>
  outsideAgents?: OutsideAgents
}

const closed = { additionalProperties: false }
/** The last moment that a date can hold. */
const LATEST_TIME = 8_640_000_000_000_000

const ScheduledMessage = Type.Object(
  { prompt: Type.String({ pattern: '\\S' }), at: Type.Integer({ minimum: 0, maximum: LATEST_TIME }) },
  closed,
)
const Compaction = Type.Object({ instructions: Type.Optional(Type.String({ maxLength: 4000 })) }, closed)
const Answers = Type.Object(
  {
    requestId: Type.String({ minLength: 1 }),
    cancelled: Type.Optional(Type.Boolean()),
    answers: Type.Optional(
      Type.Array(
        Type.Object(
          {
            questionId: Type.String({ minLength: 1, maxLength: 80 }),
            value: Type.String({ minLength: 1, maxLength: 42_100 }),
            values: Type.Optional(
              Type.Array(Type.String({ minLength: 1, maxLength: 2000 }), {
                minItems: 1,
                maxItems: 21,
                uniqueItems: true,
              }),
            ),
          },
          closed,
        ),
        { maxItems: 4 },
      ),
    ),
  },
  closed,
)
const Decision = Type.Object({ decision: Type.Enum(['allow', 'allow-always', 'deny']) }, closed)
const Revision = Type.Object(
  { prompt: Type.String({ minLength: 1 }), mode: Type.Optional(Type.Enum(['normal', 'planning'])) },
  closed,
)

function paramsWith<Name extends string>(name: Name) {
  return Type.Intersect([ConversationParams, Type.Record(Type.Literal(name), Type.String())])
}

export function turnControlRoutes(server: HttpServer, services: TurnControlServices) {
  const { agents, projects, intake, scheduledMessages, continuations } = services
  const path = '/projects/:projectId/conversations/:conversationId'

  withErrorReplies(server, (scope) => {
    scope.post(
      `${path}/scheduled-messages`,
      { schema: { params: ConversationParams, body: ScheduledMessage } },
      async ({ params, body }, reply) => {
        const { project } = await findConversation(services, params)
        services.conversations.store(project, params.conversationId)
        scheduledMessages.add(params.projectId, params.conversationId, body.prompt, body.at)
        return reply.code(204).send()
      },
    )
    scope.delete(
      `${path}/scheduled-messages/:messageId`,
      { schema: { params: paramsWith('messageId') } },
      async ({ params: { projectId, conversationId, messageId } }, reply) => {
        if (!scheduledMessages.remove(projectId, conversationId, messageId))
          throw new RequestError(404, 'Scheduled message not found')
        return reply.code(204).send()
      },
    )
    scope.post(
      `${path}/limit-resume/skip`,
      { schema: { params: ConversationParams } },
      async ({ params }, reply) => {
        continuations.skip(params.projectId, params.conversationId)
        return reply.code(204).send()
      },
    )
    scope.post(
      `${path}/compact`,
      { schema: { params: ConversationParams, body: Compaction } },
      async ({ params, body }, reply) => {
        const { project, conversation } = await findConversation(services, params)
        await intake.assertProviderEnabled(project, conversation)
        const instructions = body.instructions?.trim() || undefined
        const compaction = agents.compact(project, conversation, instructions)
        await compaction.then(({ result }) => result).catch(refusedAs(409))
        return reply.code(204).send()
      },
    )
    scope.get(`${path}/instructions`, { schema: { params: ConversationParams } }, async ({ params }) => {
      const { project, conversation } = await findConversation(services, params)
      return shownInstructions(services, project, conversation)
    })
    scope.get(
      `${path}/context-usage`,
      {
        schema: {
          params: ConversationParams,
          querystring: Type.Object({ passive: Type.Optional(Type.Unknown()) }),
        },
      },
      async ({ params, query }) => {
        const { project, conversation } = await findConversation(services, params)
        return readContextUsage(services, project, conversation, query.passive === '1').catch(refusedAs(409))
      },
    )

    scope.post(
      `${path}/questionnaire/:requestId/hold`,
      { schema: { params: paramsWith('requestId') } },
      async ({ params: { projectId, conversationId, requestId } }, reply) => {
        agents.holdQuestionnaire(projectId, conversationId, requestId)
        return reply.code(204).send()
      },
    )
    scope.post(
      `${path}/questionnaire`,
      { schema: { params: ConversationParams, body: Answers } },
      async ({ params, body }, reply) => {
        await findConversation(services, params)
        const { requestId, answers, cancelled } = body
        await agents
          .answerQuestionnaire(params.projectId, params.conversationId, requestId, answers, cancelled)
          .catch(refusedAs(409))
        return reply.code(204).send()
      },
    )
    scope.post(
      `${path}/approvals/:requestId`,
      { schema: { params: paramsWith('requestId'), body: Decision } },
      async ({ params, body }, reply) => {
        await findConversation(services, params)
        agents.answerApproval(params.projectId, params.conversationId, params.requestId, body.decision)
        return reply.code(204).send()
      },
    )
    scope.post(
      `${path}/native-tasks/:taskId/cancel`,
      { schema: { params: paramsWith('taskId') } },
      async ({ params }, reply) => {
        await findConversation(services, params)
        await agents
          .cancelNativeTask(params.projectId, params.conversationId, params.taskId)
          .catch(refusedAs(409))
        return reply.code(204).send()
      },
    )

    scope.post(
      `${path}/revise-last`,
      { schema: { params: ConversationParams, body: Revision } },
      async ({ params, body: { prompt, mode } }, reply) => {
        const { project, conversation } = await findConversation(services, params)
        await intake.assertProviderEnabled(project, conversation)
        if (!prompt.trim()) throw new RequestError(400, 'Prompt is required')
        const { turnId } = await agents.rewind
          .reviseLast(project, conversation, prompt, (reference) => checkReference(project, reference), mode)
          .catch(refusedAs(409))
        await projects.touch(project.id)
        return reply.code(202).send({ turnId, queued: false })
      },
    )
    scope.delete(
      `${path}/queue/:turnId`,
      { schema: { params: paramsWith('turnId') } },
      async ({ params }, reply) => {
        await findConversation(services, params)
        const { projectId, conversationId, turnId } = params
        if (!(await agents.removePending(projectId, conversationId, turnId).catch(refusedAs(409))))
          throw alreadyStarted()
        return reply.code(204).send()
      },
    )
    scope.post(
      `${path}/queue/:turnId/steer`,
      { schema: { params: paramsWith('turnId') } },
      async ({ params }, reply) => {
        await findConversation(services, params)
        const { projectId, conversationId, turnId } = params
        if (!(await agents.steerPending(projectId, conversationId, turnId).catch(refusedAs(409))))
          throw alreadyStarted()
        return reply.code(204).send()
      },
    )
    scope.post(
      `${path}/turns/:turnId/cancel`,
      { schema: { params: paramsWith('turnId') } },
      async ({ params }, reply) => {
        await findConversation(services, params)
        await agents.cancel(params.projectId, params.conversationId, params.turnId)
        return reply.code(202).send({ accepted: true })
      },
    )
  })
}

function alreadyStarted() {
  return new RequestError(409, 'Queued message has already started')
}
