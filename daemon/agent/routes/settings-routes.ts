import { InstructionsUpdate } from '#shared/agent/api.ts'
import { LocaleQuery } from '#shared/core/api.ts'
import { interfaceLocale, type InterfaceLocale } from '#shared/core/interface-locale.ts'
import type { ComposerPlugin, ComposerSkill } from '#shared/plugins/composer-capabilities.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { refusedAs } from '../../core/http/refused-as.ts'
import { route } from '../../core/http/route.ts'
import type { AgentInstructionsStore } from '../agent-instructions.ts'
import { appendSystemPromptForProject } from '../agent-prompts/index.ts'

const BUILT_IN_INSTRUCTION_TYPES = ['web-game', 'general', 'asset-canvas', 'plugin'] as const

interface Services {
  instructions: AgentInstructionsStore
  invalidateSessions: () => void
  /** What a message can mention before it has a project. */
  homePlugins: (locale: InterfaceLocale) => Promise<ComposerPlugin[]>
  homeSkills: () => Promise<ComposerSkill[]>
}

/** What applies to the agents of all projects. */
export function settingsRoutes(
  server: HttpServer,
  { instructions, invalidateSessions, homePlugins, homeSkills }: Services,
) {
  route(server, 'GET /settings/agent-instructions', () => instructionsView(instructions))
  route(server, 'PUT /settings/agent-instructions', { body: InstructionsUpdate }, async ({ body }) => {
    await instructions.set(body.custom).catch(refusedAs(500))
    invalidateSessions()
    return instructionsView(instructions)
  })
  route(server, 'GET /composer/capabilities', { query: LocaleQuery }, async ({ query }) => {
    const [plugins, skills] = await Promise.all([homePlugins(interfaceLocale(query.locale)), homeSkills()])
    return { plugins, skills }
  })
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
