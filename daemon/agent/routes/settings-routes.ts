import Type from 'typebox'
import { USER_INSTRUCTIONS_MAX_CHARACTERS } from '#shared/agent/agent-instructions.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { refusedAs } from '../../core/http/refused-as.ts'
import type { AgentInstructionsStore } from '../agent-instructions.ts'
import { appendSystemPromptForProject } from '../agent-prompts/index.ts'

/** The limit only keeps requests small: the store counts the trimmed text and explains its own limit. */
const InstructionsUpdate = Type.Object(
  { custom: Type.String({ maxLength: 2 * USER_INSTRUCTIONS_MAX_CHARACTERS }) },
  { additionalProperties: false },
)
const BUILT_IN_INSTRUCTION_TYPES = ['web-game', 'general', 'asset-canvas', 'plugin'] as const

interface Services {
  instructions: AgentInstructionsStore
  invalidateSessions: () => void
  /** The skills that a message can mention before it has a project. */
  homeSkills: () => Promise<unknown[]>
}

/** What applies to the agents of all projects. */
export function settingsRoutes(
  server: HttpServer,
  { instructions, invalidateSessions, homeSkills }: Services,
) {
  server.get('/settings/agent-instructions', () => instructionsView(instructions))
  server.put('/settings/agent-instructions', { schema: { body: InstructionsUpdate } }, async ({ body }) => {
    await instructions.set(body.custom).catch(refusedAs(500))
    invalidateSessions()
    return instructionsView(instructions)
  })
  server.get('/composer/capabilities', async () => ({ plugins: [], skills: await homeSkills() }))
}

async function instructionsView(instructions: AgentInstructionsStore) {
  const [custom, problem] = await Promise.all([instructions.get(), instructions.problem()])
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
