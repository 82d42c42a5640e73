import Type from 'typebox'
import { ACCOUNT_RUNTIME_IDS } from '#shared/agent/agent-runtimes.ts'
import { interfaceLocale, type InterfaceLocale } from '#shared/core/interface-locale.ts'
import { ModelRef } from '#shared/models/model-ref.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError, withErrorReplies } from '../../core/http/error-reply.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { refusedAs } from '../../core/http/refused-as.ts'
import type { ConversationModels } from '../conversation-settings/conversation-models.ts'
import { createConversation } from '../conversation-settings/new-conversation.ts'
import type { OutsideAgents } from '../conversation-settings/outside-agents.ts'
import type { StartingModels } from '../conversation-settings/starting-model.ts'
import { readConversation, type ConversationViewServices } from '../conversation-view.ts'
import { ConversationParams, findConversation, ProjectParams, type LookupServices } from './lookups.ts'

export interface ConversationRouteServices extends ConversationViewServices, LookupServices {
  models: ConversationModels
  startingModels: StartingModels<ModelRef>
  outsideAgents?: OutsideAgents
  /** Plugins that a message of the project may mention. */
  mentionablePlugins?: (project: ProjectRecord, locale: InterfaceLocale) => Promise<unknown[]>
}

const closed = { additionalProperties: false }
const IMAGE_CACHE = 'private, max-age=86400, immutable'

const Branch = Type.Object({ entryId: Type.String({ minLength: 1, maxLength: 128 }) }, closed)
const Title = Type.Object({ title: Type.String({ minLength: 1, maxLength: 80 }) }, closed)
const Account = Type.Object(
  { runtime: Type.Enum([...ACCOUNT_RUNTIME_IDS]), profileId: Type.String({ minLength: 1, maxLength: 80 }) },
  closed,
)
const Reasoning = Type.Object({ level: Type.String({ minLength: 1, maxLength: 100 }) }, closed)
const FastMode = Type.Object({ enabled: Type.Boolean() }, closed)

export function conversationRoutes(server: HttpServer, services: ConversationRouteServices) {
  const { projects, conversations, agents, settings, images, events } = services
  const all = '/projects/:projectId/conversations'
  const one = `${all}/:conversationId`

  withErrorReplies(server, (scope) => {
    scope.get(all, { schema: { params: ProjectParams } }, ({ params }) =>
      conversations.list(findProject(projects, params)),
    )
    scope.post(all, { schema: { params: ProjectParams } }, async ({ params, body }, reply) => {
      const project = findProject(projects, params)
      const { summary } = await createConversation(services, project, body)
      return reply.code(201).send(summary)
    })
    scope.post(
      `${one}/branch`,
      { schema: { params: ConversationParams, body: Branch } },
      async ({ params, body }, reply) => {
        const { project, conversation } = await findConversation(services, params)
        const branch = await conversations.branch(project, conversation, body.entryId)
        return reply.code(201).send(branch?.summary)
      },
    )
    scope.get(
      '/projects/:projectId/conversation-images/:imageId',
      { schema: { params: Type.Object({ projectId: Type.String(), imageId: Type.String() }) } },
      async ({ params }, reply) => {
        const { id } = findProject(projects, params)
        const image = await images.read(id, params.imageId)
        if (!image) throw new RequestError(404, 'Image not found')
        return reply.type(image.mediaType).header('cache-control', IMAGE_CACHE).send(image.data)
      },
    )
    scope.get(one, { schema: { params: ConversationParams } }, async ({ params }) => {
      const { project, conversation } = await findConversation(services, params)
      return readConversation(services, project, conversation)
    })
    scope.get(
      `${one}/capabilities`,
      {
        schema: {
          params: ConversationParams,
          querystring: Type.Object({ locale: Type.Optional(Type.Unknown()) }),
        },
      },
      async ({ params, query }) => {
        const { project, conversation } = await findConversation(services, params)
        const locale = interfaceLocale(query.locale)
        const [plugins, skills] = await Promise.all([
          services.mentionablePlugins?.(project, locale) ?? [],
          agents.skills(project, conversation),
        ])
        return { plugins, skills }
      },
    )

    scope.patch(one, { schema: { params: ConversationParams, body: Title } }, async ({ params, body }) => {
      const project = findProject(projects, params)
      const { conversationId } = params
      const conversation = await conversations.rename(project, conversationId, body.title)
      if (!conversation) throw new RequestError(404, 'Conversation not found')
      events.publish(project.id, 'conversation.renamed', { conversation }, { conversationId })
      return conversation
    })
    scope.get(`${all}/archived`, { schema: { params: ProjectParams } }, ({ params }) =>
      conversations.archived(findProject(projects, params)),
    )
    scope.post(`${one}/archive`, { schema: { params: ConversationParams } }, async ({ params }, reply) => {
      const { project, conversation } = await findConversation(services, params)
      const { id } = conversation.summary
      await agents.release(project.id, id, async () => {
        await conversations.archive(project, id)
      })
      return reply.code(204).send()
    })
    scope.post(`${one}/unarchive`, { schema: { params: ConversationParams } }, async ({ params }) => {
      const project = findProject(projects, params)
      const conversation = await conversations.unarchive(project, params.conversationId)
      if (!conversation) throw new RequestError(404, 'Conversation not found')
      return conversation
    })
    scope.delete(
      `${all}/archived/:conversationId`,
      { schema: { params: ConversationParams } },
      async ({ params }, reply) => {
        const project = findProject(projects, params)
        if (!(await conversations.deleteArchived(project, params.conversationId)))
          throw new RequestError(404, 'Conversation not found')
        return reply.code(204).send()
      },
    )

    scope.put(
      `${one}/account-profile`,
      { schema: { params: ConversationParams, body: Account } },
      async ({ params, body }) => {
        const { project, conversation } = await findConversation(services, params)
        return settings
          .changeAccount(project, conversation, body.runtime, body.profileId)
          .catch(refusedAs(409))
      },
    )
    scope.put(
      `${one}/model`,
      { schema: { params: ConversationParams, body: ModelRef } },
      async ({ params, body }) => {
        const { project, conversation } = await findConversation(services, params)
        return settings.changeModel(project, conversation, body).catch(refusedAs(409))
      },
    )
    scope.put(
      `${one}/reasoning`,
      { schema: { params: ConversationParams, body: Reasoning } },
      async ({ params, body }) => {
        const { project, conversation } = await findConversation(services, params)
        return settings.changeReasoning(project, conversation, body.level).catch(refusedAs(409))
      },
    )
    scope.put(
      `${one}/fast-mode`,
      { schema: { params: ConversationParams, body: FastMode } },
      async ({ params, body }) => {
        const { project, conversation } = await findConversation(services, params)
        return settings.changeFastMode(project, conversation, body.enabled).catch(refusedAs(409))
      },
    )
  })
}
