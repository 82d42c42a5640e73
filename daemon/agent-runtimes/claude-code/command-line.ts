import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { FULL_ACCESS_PERMISSION_MODES, isAgentPermissionMode } from '#shared/agent/agent-runtimes.ts'
import { EXTERNAL_MCP_SERVER_NAME } from '#shared/mcp/external-mcp.ts'
import type { DriverContext } from '../session/driver.ts'
import { BRIDGE_SERVER_NAME } from '../session/tool-bridge.ts'
import { stagedSkillsRoot, stageSkills } from '../skills.ts'

/** Claude Code names a staged Skill "brivalto:" and the Skill's name. */
export const SESSION_PLUGIN = 'brivalto'

/** Background tasks and scheduled prompts would report after the turn has ended, when nobody listens. */
export const FOREGROUND_ONLY = { CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: '1', CLAUDE_CODE_DISABLE_CRON: '1' }

const FULL_ACCESS = FULL_ACCESS_PERMISSION_MODES['claude-code-cli']
const MCP_CONFIG = { mcpServers: { [BRIDGE_SERVER_NAME]: { type: 'sdk', name: BRIDGE_SERVER_NAME } } }

/** In the tool's catalog: the model that the person's settings name, else the tool's own choice. */
export const DEFAULT_MODEL = 'default'

/** A sealed turn reads the user-level settings, since they may name the person's vendor and key. */
const OWN_INSTRUCTIONS_OFF = {
  disableAllHooks: true,
  claudeMdExcludes: ['**'],
  outputStyle: 'default',
  language: '',
  agent: '',
}

export function permissionModeFor({ sealed, permissionMode }: DriverContext, readOnly: boolean): string {
  if (sealed) return 'default'
  if (readOnly) return 'plan'
  return isAgentPermissionMode('claude-code-cli', permissionMode) ? permissionMode : FULL_ACCESS
}

/** Whether a working turn has full access, which the process must then allow from its start. */
export function worksWithFullAccess(context: DriverContext): boolean {
  return permissionModeFor(context, false) === FULL_ACCESS
}

/** The arguments that don't depend on the session or its Skills. */
export function claudeArguments(context: DriverContext, mode: string): string[] {
  const { model, reasoningLevel, fastMode, sealed } = context
  const settings = {
    fastMode,
    // By default plan mode leaves commands to auto mode's safety check, so they never reach our refusal.
    useAutoModeDuringPlan: false,
    // The "!" lines of a Skill would run as it is loaded, unasked and in planning too.
    disableSkillShellExecution: true,
    ...(sealed && OWN_INSTRUCTIONS_OFF),
  }
  return [
    ['-p', '--input-format', 'stream-json', '--output-format', 'stream-json', '--verbose'],
    [
      '--include-partial-messages',
      '--include-hook-events',
      '--permission-prompt-tool',
      'stdio',
      '--permission-mode',
      mode,
    ],
    ['--mcp-config', JSON.stringify(MCP_CONFIG)],
    // Naming the default would override the model that the person's own settings name.
    model === DEFAULT_MODEL ? [] : ['--model', model],
    promptArguments(context),
    reasoningLevel ? ['--effort', reasoningLevel] : [],
    ['--settings', JSON.stringify(settings)],
    // Without it, a process that began by planning can't switch to full access.
    worksWithFullAccess(context) ? ['--allow-dangerously-skip-permissions'] : [],
    // The person may have registered the application itself as an MCP server.
    ['--disallowedTools', `mcp__${EXTERNAL_MCP_SERVER_NAME}`],
  ].flat()
}

function promptArguments({ sealed, instructions }: DriverContext): string[] {
  if (!sealed) return ['--append-system-prompt', instructions]
  return [
    ['--system-prompt', instructions, '--tools', '', '--strict-mcp-config', '--setting-sources', 'user'],
    ['--disable-slash-commands'],
    sealed.ephemeral ? ['--no-session-persistence'] : [],
  ].flat()
}

/** Stages the Skills as a plugin. Returns their names and the arguments that load them. */
export async function stageSessionPlugin({ sealed, skillDirectories, privateDirectory }: DriverContext) {
  if (sealed || skillDirectories.length === 0) return { skills: [], args: [] }
  const skillsRoot = stagedSkillsRoot('claude-code-cli', privateDirectory)
  const plugin = dirname(skillsRoot)
  const manifest = { name: SESSION_PLUGIN, version: '1.0.0', description: 'Brivalto Skills for this project' }
  await mkdir(join(plugin, '.claude-plugin'), { recursive: true, mode: 0o700 })
  await writeFile(join(plugin, '.claude-plugin', 'plugin.json'), JSON.stringify(manifest))
  const skills = await stageSkills(skillDirectories, skillsRoot)
  // "--add-dir" lets the agent read the Skills' files without a permission prompt.
  return { skills, args: skills.length > 0 ? ['--plugin-dir', plugin, '--add-dir', plugin] : [] }
}
