import {
  AccountChoice,
  BranchPoint,
  ConversationTitle,
  FastModeChoice,
  ReasoningChoice,
} from '#shared/agent/api.ts'
import { LocaleQuery } from '#shared/core/api.ts'
import { interfaceLocale, type InterfaceLocale } from '#shared/core/interface-locale.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { ModelRef } from '#shared/models/model-ref-schema.ts'
import type { ComposerPlugin } from '#shared/plugins/composer-capabilities.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { refusedAs } from '../../core/http/refused-as.ts'
import { route } from '../../core/http/route.ts'
import type { ConversationModels } from '../conversation-settings/conversation-models.ts'
import { createConversation } from '../conversation-settings/new-conversation.ts'
import type { OutsideAgents } from '../conversation-settings/outside-agents.ts'
import type { StartingModels } from '../conversation-settings/starting-model.ts'
import { readConversation, readTurnItems, type ConversationViewServices } from '../conversation-view.ts'
import { findConversation, type LookupServices } from './lookups.ts'

export interface ConversationRouteServices extends ConversationViewServices, LookupServices {
  models: ConversationModels
  startingModels: StartingModels<ModelRef>
  outsideAgents: OutsideAgents
  /** Plugins that a message of the project may mention. */
  mentionablePlugins: (project: ProjectRecord, locale: InterfaceLocale) => Promise<ComposerPlugin[]>
}

const IMAGE_CACHE = 'private, max-age=86400, immutable'

export function conversationRoutes(server: HttpServer, services: ConversationRouteServices) {
  const { projects, conversations, agents, images, events } = services

  route(server, 'GET /projects/:projectId/conversations', ({ params }) =>
    conversations.list(findProject(projects, params)),
  )
  route(server, 'POST /projects/:projectId/conversations', { status: 201 }, async ({ params, body }) => {
    const { summary } = await createConversation(services, findProject(projects, params), body)
    return summary
  })
  route(server, 'GET /projects/:projectId/conversations/:conversationId', async ({ params }) => {
    const { project, conversation } = await findConversation(services, params)
    return readConversation(services, project, conversation)
  })
  route(
    server,
    'GET /projects/:projectId/conversations/:conversationId/turns/:turnId/items',
    async ({ params }) => {
      const { project, conversation } = await findConversation(services, params)
      return readTurnItems(services, project, conversation, params.turnId)
    },
  )
  route(
    server,
    'PATCH /projects/:projectId/conversations/:conversationId',
    { body: ConversationTitle },
    async ({ params, body }) => {
      const project = findProject(projects, params)
      const { conversationId } = params
      const conversation = await conversations.rename(project, conversationId, body.title)
      if (!conversation) throw conversationNotFound()
      events.publish(project.id, 'conversation.renamed', { conversation }, { conversationId })
      return conversation
    },
  )
  route(
    server,
    'POST /projects/:projectId/conversations/:conversationId/branch',
    { body: BranchPoint, status: 201 },
    async ({ params, body }) => {
      // The copy takes along where each turn ended, without which none could be undone there.
      await agents.turnsClosed(params.projectId)
      const { project, conversation } = await findConversation(services, params)
      const branch = await conversations.branch(project, conversation, body)
      if (!branch) throw conversationNotFound()
      return branch.summary
    },
  )
  route(
    server,
    'GET /projects/:projectId/conversations/:conversationId/capabilities',
    { query: LocaleQuery },
    async ({ params, query }) => {
      const { project, conversation } = await findConversation(services, params)
      const [plugins, skills] = await Promise.all([
        services.mentionablePlugins(project, interfaceLocale(query.locale)),
        agents.skills(project, conversation),
      ])
      return { plugins, skills }
    },
  )
  route(server, 'GET /projects/:projectId/conversation-images/:imageId', async ({ params }, reply) => {
    const image = await images.read(findProject(projects, params).id, params.imageId)
    if (!image) throw new RequestError(404, 'Image not found')
    return reply.type(image.mediaType).header('cache-control', IMAGE_CACHE).send(image.data)
  })
  archiveRoutes(server, services)
  choiceRoutes(server, services)
}

function archiveRoutes(server: HttpServer, services: ConversationRouteServices) {
  const { projects, conversations, agents, scheduledMessages } = services

  route(server, 'GET /projects/:projectId/conversations/archived', ({ params }) =>
    conversations.archived(findProject(projects, params)),
  )
  route(server, 'POST /projects/:projectId/conversations/:conversationId/archive', async ({ params }) => {
    const { project, conversation } = await findConversation(services, params)
    const { id } = conversation.summary
    if (scheduledMessages.list(project.id, id).some(({ missed }) => !missed)) throw hasScheduledMessage()
    await agents.release(project.id, id, async () => {
      await conversations.archive(project, id)
    })
  })
  route(server, 'POST /projects/:projectId/conversations/:conversationId/unarchive', async ({ params }) => {
    const conversation = await conversations.unarchive(findProject(projects, params), params.conversationId)
    if (!conversation) throw conversationNotFound()
    return conversation
  })
  route(server, 'DELETE /projects/:projectId/conversations/archived/:conversationId', async ({ params }) => {
    const wasDeleted = await conversations.deleteArchived(
      findProject(projects, params),
      params.conversationId,
    )
    if (!wasDeleted) throw conversationNotFound()
  })
}

function choiceRoutes(server: HttpServer, services: ConversationRouteServices) {
  const { settings } = services

  route(
    server,
    'PUT /projects/:projectId/conversations/:conversationId/account-profile',
    { body: AccountChoice },
    async ({ params, body }) => {
      const { project, conversation } = await findConversation(services, params)
      return settings.changeAccount(project, conversation, body.runtime, body.profileId).catch(refusedAs(409))
    },
  )
  route(
    server,
    'PUT /projects/:projectId/conversations/:conversationId/model',
    { body: ModelRef },
    async ({ params, body }) => {
      const { project, conversation } = await findConversation(services, params)
      return settings.changeModel(project, conversation, body).catch(refusedAs(409))
    },
  )
  route(
    server,
    'PUT /projects/:projectId/conversations/:conversationId/reasoning',
    { body: ReasoningChoice },
    async ({ params, body }) => {
      const { project, conversation } = await findConversation(services, params)
      return settings.changeReasoning(project, conversation, body.level).catch(refusedAs(409))
    },
  )
  route(
    server,
    'PUT /projects/:projectId/conversations/:conversationId/fast-mode',
    { body: FastModeChoice },
    async ({ params, body }) => {
      const { project, conversation } = await findConversation(services, params)
      return settings.changeFastMode(project, conversation, body.enabled).catch(refusedAs(409))
    },
  )
}

function hasScheduledMessage() {
  const message =
    'This conversation has a scheduled message. Remove it before archiving, or wait until it has been sent.'
  return withCode('conversation_has_scheduled', new RequestError(409, message))
}

function conversationNotFound() {
  return new RequestError(404, 'Conversation not found')
}
