/*
 * Registers HTTP routes for the settings that span projects, plus one route for what the composer
 * offers without a project. A request body is first matched against a closed schema, then handed
 * to the settings service that owns the value, and the reply is what that service returns. Some
 * writes have a follow-up for running agents or stored history. It comes after the awaited save,
 * so a refused value has no side effects.
 */
import Type from 'typebox'
import { USER_INSTRUCTIONS_MAX_CHARACTERS } from '#shared/agent/agent-instructions.ts'
import { AgentInstructionsError } from '../agent/agent-instructions.ts'
import { appendSystemPromptForProject } from '../agent/agent-prompts/index.ts'
import { withErrorReplies } from '../core/http/error-reply.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { alwaysRefusedAs } from '../core/http/refused-as.ts'
import { QUESTION_DELAYS } from '../core/settings/questionnaire-settings.ts'
import { FILE_HISTORY_AUTO_CLEAR_DAYS } from '../history/file-history-settings.ts'
import type { Services } from './services.ts'

/**
 * Shared by the body schemas below: a property that a schema doesn't name isn't part of its shape.
 */
const closed = { additionalProperties: false }
const networkSettingsSchema = Type.Object(
  {
    mode: Type.Enum(['auto', 'manual', 'direct']),
    proxyUrl: Type.String({ maxLength: 2000 }),
    noProxy: Type.String({ maxLength: 4000 }),
  },
  closed,
)
/**
 * Built from the list that the settings module exports, so a choice added there is accepted here
 * without an edit.
 */
const FileHistory = Type.Object({ autoClearDays: Type.Enum([...FILE_HISTORY_AUTO_CLEAR_DAYS]) }, closed)
const Questions = Type.Object({ delaySeconds: Type.Enum([...QUESTION_DELAYS]) }, closed)
/** Only keeps requests small: the store counts the trimmed text, and tells its limit in words. */
const agentInstructionsSchema = Type.Object(
  { custom: Type.String({ maxLength: 2 * USER_INSTRUCTIONS_MAX_CHARACTERS }) },
  closed,
)
/**
 * The order here is the order of the built-in texts in the reply.
 */
const BUILT_IN_INSTRUCTION_TYPES = ['web-game', 'general', 'asset-canvas', 'plugin'] as const

/** The settings that hold for all projects. */
export function settingsRoutes(server: HttpServer, services: Services) {
  const { networkSettings, questionnaireSettings, fileHistorySettings, history, projects, agent } = services
  withErrorReplies(server, (scope) => {
    const network = '/settings/network'
    scope.get(network, async () => networkSettings.get())
    scope.put(network, { schema: { body: networkSettingsSchema } }, ({ body }) =>
      networkSettings.update(body).catch(alwaysRefusedAs(400)),
    )
    // Tests the settings in the body, not the stored ones, so a proxy can be tried before it is
    // saved.
    scope.post(`${network}/test`, { schema: { body: networkSettingsSchema } }, ({ body }) =>
      networkSettings.test(body).catch(alwaysRefusedAs(400)),
    )
    // A failed detection is told as 502 with a fixed text; the caught error itself isn't passed
    // on.
    scope.post(`${network}/detect`, async (_request, reply) =>
      networkSettings.detect().catch(() =>
        reply.code(502).send({
          error: 'Could not detect the system proxy. Check your system network settings.',
        }),
      ),
    )

    scope.get('/settings/file-history', () => fileHistorySettings.get())
    scope.put('/settings/file-history', { schema: { body: FileHistory } }, async ({ body }) => {
      const settings = await fileHistorySettings.set(body.autoClearDays).catch(alwaysRefusedAs(409))
      // Not awaited, so the reply doesn't wait for the pruning. With 0 days none is started.
      if (settings.autoClearDays > 0) void history.pruneAll(0)
      return settings
    })

    scope.get('/settings/questions', () => questionnaireSettings.get())
    scope.put('/settings/questions', { schema: { body: Questions } }, async ({ body }) => {
      const settings = await questionnaireSettings.set(body.delaySeconds).catch(alwaysRefusedAs(409))
      // Runs after the save, and for a delay of 0 alone; other delays leave the agents untouched.
      if (settings.delaySeconds === 0) agent.agents.holdQuestionnaires()
      return settings
    })

    const instructions = '/settings/agent-instructions'
    scope.get(instructions, () => agentInstructionsView(agent.instructions))
    scope.put(instructions, { schema: { body: agentInstructionsSchema } }, async ({ body }, reply) => {
      try {
        await agent.instructions.set(body.custom)
      } catch (error) {
        // The module's own error brings its status with it; anything else counts as a server
        // error.
        const status = error instanceof AgentInstructionsError ? error.statusCode : 500
        return reply.code(status).send({ error: (error as Error).message })
      }
      // A failed save has already returned, so sessions are invalidated for accepted instructions
      // only.
      for (const { id } of projects.list()) agent.agents.invalidateProjectSessions(id)
      return agentInstructionsView(agent.instructions)
    })

    // Which plugins a message can mention without a project, only the plugins themselves will tell.
    scope.get('/composer/capabilities', async () => ({ plugins: [], skills: await agent.homeSkills() }))
  })
}

async function agentInstructionsView(instructions: Services['agent']['instructions']) {
  // `problem` is left out of the reply when there is none, rather than sent empty.
  const [custom, problem] = await Promise.all([instructions.get(), instructions.problem()])
  // One text per built-in type, as for a managed workspace, with the web preview on for `general`
  // alone.
  const builtIn = BUILT_IN_INSTRUCTION_TYPES.map((type) => ({
    type,
    text: appendSystemPromptForProject({
      type,
      webPreviewEnabled: type === 'general',
      workspaceLocation: 'managed',
    }).join('\n\n'),
  }))
  return { custom, ...(problem && { problem }), builtIn }
}
