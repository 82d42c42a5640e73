import Type from 'typebox'
import { PROJECT_TYPE_IDS } from '#shared/core/contracts.ts'
import { ModelRef } from '#shared/models/model-ref.ts'
import { RequestError } from '../core/http/error-reply.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { generateGameIdea } from './text-generation/short-answers.ts'
import type { TextModels } from './text-models/index.ts'

const IDEA_TIME_LIMIT = 30_000
/** An outside agent has to start its process first. */
const AGENT_IDEA_TIME_LIMIT = 60_000

const GameIdea = Type.Object(
  {
    type: Type.Enum([...PROJECT_TYPE_IDS]),
    locale: Type.String({ minLength: 1, maxLength: 20 }),
    model: Type.Optional(ModelRef),
    avoid: Type.Optional(Type.String({ maxLength: 2000 })),
  },
  { additionalProperties: false },
)

/** Suggests a game for the dialog of a new project. */
export function gameIdeaRoutes(server: HttpServer, textModels: TextModels) {
  server.post('/ideas/game', { schema: { body: GameIdea } }, async ({ body }) => {
    const { model: wanted, ...request } = body
    const model = (await textModels.choose(wanted)) ?? (await textModels.choose())
    if (!model) throw new RequestError(409, 'No language model is available')
    const signal = AbortSignal.timeout(model.kind === 'agent' ? AGENT_IDEA_TIME_LIMIT : IDEA_TIME_LIMIT)
    const idea = await generateGameIdea(textModels, model, request, signal).catch(() => undefined)
    if (!idea) throw new RequestError(502, 'The language model returned no idea')
    return { idea }
  })
}
