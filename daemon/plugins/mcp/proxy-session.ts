import type { AgentSession, ExtensionFactory } from '@earendil-works/pi-coding-agent'
import type { ToolDefinition } from '../../tools/tool-definition.ts'
import { PROXY_TOOL } from './gated-extension.ts'

/** The adapter's proxy tool, usable without a framework context. */
export interface ProxySession {
  tool: ToolDefinition
  close: () => Promise<void>
}

/** Opens a framework session without a model, whose only job is to run the adapter. */
export async function openProxySession(
  extension: ExtensionFactory,
  agentDir: string,
  { caller, manage }: { caller: string; manage: (session: AgentSession) => () => Promise<void> },
): Promise<ProxySession> {
  const session = await createSession(extension, agentDir)
  const close = manage(session)
  try {
    await session.bindExtensions({ mode: 'rpc' })
    const tool = session.getToolDefinition(PROXY_TOOL)
    if (!tool) throw new Error('MCP adapter failed to load')
    const execute: ToolDefinition['execute'] = (callId, input, signal, onUpdate) =>
      tool.execute(callId, input, signal, onUpdate, session.extensionRunner.createToolContext(caller, signal))
    return { tool: { ...tool, execute }, close }
  } catch (error) {
    await close()
    throw error
  }
}

async function createSession(factory: ExtensionFactory, agentDir: string) {
  const [framework, { InMemoryCredentialStore }] = await Promise.all([
    import('@earendil-works/pi-coding-agent'),
    import('@earendil-works/pi-ai'),
  ])
  const settingsManager = framework.SettingsManager.inMemory({ packages: [] }, { projectTrusted: false })
  const folders = { cwd: agentDir, agentDir }
  const resourceLoader = new framework.DefaultResourceLoader({
    ...folders,
    settingsManager,
    noExtensions: true,
    noSkills: true,
    noPromptTemplates: true,
    noThemes: true,
    noContextFiles: true,
    extensionFactories: [{ name: 'plugin-mcp', factory }],
  })
  await resourceLoader.reload()
  const { errors } = resourceLoader.getExtensions()
  if (errors.length > 0) throw new Error(JSON.stringify(errors))

  const { session } = await framework.createAgentSession({
    ...folders,
    settingsManager,
    resourceLoader,
    // An empty runtime: the default one would read the person's credentials and pick a model.
    modelRuntime: await framework.ModelRuntime.create({
      credentials: new InMemoryCredentialStore(),
      modelsPath: null,
      refreshOnCreate: false,
    }),
    sessionManager: framework.SessionManager.inMemory(agentDir),
    noTools: 'builtin',
  })
  return session
}
