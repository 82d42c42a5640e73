import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { AGENT_PERMISSION_MODES, FULL_ACCESS_PERMISSION_MODES } from '#shared/agent/agent-runtimes.ts'
import { isOneOf } from '#shared/core/outside-values.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import { EXTERNAL_MCP_SERVER_NAME } from '#shared/mcp/external-mcp.ts'
import type { DriverContext, NativeTurnInput } from '../session/driver.ts'
import { skillInstruction } from '../skills.ts'
import { CODEX_FAST_TIER, requireCodexPermissionProfile, type CodexAppServer } from './app-server.ts'
import { dataUrl, expiredThread, idOf, READ_PROFILE, textInput, TOOL_PREFIX } from './protocol.ts'
import { scriptMode } from './script-mode.ts'
import { sealedCodexConfig } from './sealed.ts'
import type { CodexLease } from './server-pool.ts'

const FULL_ACCESS = FULL_ACCESS_PERMISSION_MODES['codex-cli']

/** Returns the new thread's id. */
export async function startThread({ server }: CodexLease, context: DriverContext): Promise<string> {
  const settings = await threadSettings(server, context)
  // Dynamic tools are fixed at the start, so a thread that begins with planning gets all of them too.
  const dynamicTools = context.bridge.list('all').map(({ name, description, inputSchema }) => ({
    type: 'function',
    name: TOOL_PREFIX + name,
    description,
    inputSchema,
  }))
  const ephemeral = context.sealed?.ephemeral || undefined
  const started = await server.request('thread/start', { ...settings, ephemeral, dynamicTools })
  requireCodexPermissionProfile(started, settings.permissions)
  const threadId = idOf(asRecord(started).thread)
  if (!threadId) throw new Error('Codex did not start a thread')
  return threadId
}

/** Returns the id that Codex confirms. Throws `NativeSessionExpiredError` when the thread is gone. */
export async function resumeThread(
  lease: CodexLease,
  context: DriverContext,
  threadId: string,
): Promise<string> {
  const { server } = lease
  const settings = await threadSettings(server, context)
  const { permissions, approvalPolicy, approvalsReviewer } = settings
  const resume = async () =>
    asRecord(await server.request('thread/resume', { threadId, ...settings, excludeTurns: true }))
  lease.bind(threadId) // the resume reports the usage so far, which the pool drops for an unbound thread
  try {
    let resumed = await resume()
    // A thread that is still loaded ignores the resume's settings, and keeps those of its last turn.
    if (idOf(resumed.activePermissionProfile) !== permissions) {
      const changed = { permissions, approvalPolicy, approvalsReviewer }
      await server.request('thread/settings/update', { threadId, ...changed })
      resumed = await resume()
    }
    requireCodexPermissionProfile(resumed, permissions)
    return idOf(resumed.thread) ?? threadId
  } catch (error) {
    throw expiredThread(error) ?? error
  }
}

/** The params of "turn/start", without the thread. */
export function turnSettings(input: NativeTurnInput, context: DriverContext, skillsRoot: string | undefined) {
  const { model, reasoningLevel, fastMode } = context
  return {
    input: codexInput(input, skillsRoot),
    effort: reasoningLevel,
    model,
    serviceTierForTurn: fastMode && CODEX_FAST_TIER,
    collaborationMode: {
      mode: input.readOnly ? 'plan' : 'default',
      settings: { model, reasoning_effort: reasoningLevel ?? null, developer_instructions: null },
    },
    permissions: input.readOnly ? READ_PROFILE : writeProfile(context),
  }
}

async function threadSettings(server: CodexAppServer, context: DriverContext) {
  const { workspacePath: cwd, model, instructions, sealed } = context
  const permissions = writeProfile(context)
  return {
    cwd,
    approvalPolicy: sealed || permissions === FULL_ACCESS ? 'never' : 'on-request',
    approvalsReviewer: 'user', // the person's settings may leave approvals to a model
    permissions,
    model,
    [sealed ? 'baseInstructions' : 'developerInstructions']: instructions,
    config: {
      ...(await configOverrides(server, context)),
      ...scriptMode(server, { isSealed: sealed !== undefined }),
      'tools.update_plan.enabled': false, // the conversation's checklist comes from our own tool
    },
  }
}

/** The permission profile of the turns that aren't planning turns. */
function writeProfile({ sealed, permissionMode }: DriverContext): string {
  if (sealed) return READ_PROFILE
  return isOneOf(AGENT_PERMISSION_MODES['codex-cli'], permissionMode) ? permissionMode : FULL_ACCESS
}

async function configOverrides(server: CodexAppServer, { workspacePath: cwd, sealed }: DriverContext) {
  const reading = server.request('config/read', { cwd }).then((answer) => asRecord(answer).config)
  if (sealed) return sealedCodexConfig(await reading)
  // Codex must not connect back to the application through the person's own MCP settings.
  const servers = asRecord(asRecord(await reading.catch(() => undefined)).mcp_servers)
  return isRecord(servers[EXTERNAL_MCP_SERVER_NAME])
    ? { [`mcp_servers.${EXTERNAL_MCP_SERVER_NAME}.enabled`]: false }
    : {}
}

function codexInput({ text, images, skills = [], projectSkills = [] }: NativeTurnInput, skillsRoot?: string) {
  const named = skills.map((name) => {
    const path = skillsRoot && join(skillsRoot, name, 'SKILL.md')
    return { name, path: path && existsSync(path) ? path : undefined }
  })
  const unstaged = named.filter(({ path }) => !path).map(({ name }) => name)
  return [
    textInput(unstaged.length > 0 ? `${skillInstruction(unstaged)}\n\n${text}` : text),
    ...named.filter(({ path }) => path).map((skill) => ({ type: 'skill', ...skill })),
    ...projectSkills.map(({ name, file }) => ({ type: 'skill', name, path: file })),
    ...images.map(({ mimeType, data }) => ({ type: 'image', url: dataUrl(mimeType, data) })),
  ]
}
