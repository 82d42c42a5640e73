import { GameIdeaRequest } from '#shared/models/api.ts'
import { RequestError } from '../core/http/error-reply.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { route } from '../core/http/route.ts'
import { generateGameIdea } from './text-generation/short-answers.ts'
import type { TextModels } from './text-models/index.ts'

const IDEA_TIME_LIMIT = 30_000
/** An outside agent has to start its process first. */
const AGENT_IDEA_TIME_LIMIT = 60_000

/** Suggests a game for the dialog of a new project. */
export function gameIdeaRoutes(server: HttpServer, textModels: TextModels) {
  route(server, 'POST /ideas/game', { body: GameIdeaRequest }, async ({ body }) => {
    const { model: wanted, ...request } = body
    const model = (await textModels.choose(wanted)) ?? (await textModels.choose())
    if (!model) throw new RequestError(409, 'No language model is available')
    const signal = AbortSignal.timeout(model.kind === 'agent' ? AGENT_IDEA_TIME_LIMIT : IDEA_TIME_LIMIT)
    const noIdea = (cause?: unknown) => {
      throw new RequestError(502, 'The language model returned no idea', {}, { cause })
    }
    const idea = (await generateGameIdea(textModels, model, request, signal).catch(noIdea)) || noIdea()
    return { idea }
  })
}
