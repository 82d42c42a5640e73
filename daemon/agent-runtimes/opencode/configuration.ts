import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { DriverContext } from '../session/driver.ts'
import { stagedSkillsRoot, stageSkills } from '../skills.ts'

export const SEALED_AGENT = 'brivalto-sealed'

/** Denied one by one, because a rule on "*" also removes every MCP tool, ours included. */
const OPENCODE_OWN_TOOLS = [
  'shell bash read write edit multiedit patch apply_patch glob grep list lsp codesearch webfetch websearch task',
  'subagent todowrite todoread skill question context init models review batch session_move session_rename',
  'worktree_create worktree_list worktree_remove list_mcp_resources read_mcp_resource plan_enter plan_exit',
  'external_directory doom_loop',
  'execute opencode_*', // its script tool, and the session tools that a script can reach
].flatMap((names) => names.split(' '))

const COMMON = { share: 'disabled', snapshots: false }

type Setup = Pick<DriverContext, 'sealed' | 'instructions' | 'privateDirectory' | 'skillDirectories'>

/** The variables that configure the server, on top of the person's own configuration. Writes the files they name. */
export async function openCodeEnvironment(setup: Setup): Promise<Record<string, string>> {
  const { sealed, instructions, privateDirectory, skillDirectories } = setup
  if (sealed) return sealedEnvironment(instructions)

  const skillsRoot = stagedSkillsRoot('opencode-cli', privateDirectory)
  const staged = skillDirectories.length > 0 ? await stageSkills(skillDirectories, skillsRoot) : []
  const instructionsFile = join(privateDirectory, 'instructions.md')
  await writeFile(instructionsFile, instructions, { mode: 0o600 })
  const config = {
    ...COMMON,
    instructions: [instructionsFile],
    ...(staged.length > 0 && { skills: [skillsRoot] }),
  }
  return { OPENCODE_CONFIG_CONTENT: JSON.stringify(config) }
}

function sealedEnvironment(prompt: string) {
  const permission = Object.fromEntries(OPENCODE_OWN_TOOLS.map((name) => [name, 'deny']))
  const agent = { [SEALED_AGENT]: { mode: 'primary', prompt, permission } }
  return {
    OPENCODE_DISABLE_CLAUDE_CODE: '1',
    OPENCODE_DISABLE_PROJECT_CONFIG: '1',
    OPENCODE_CONFIG_CONTENT: JSON.stringify({ ...COMMON, agent }),
  }
}
