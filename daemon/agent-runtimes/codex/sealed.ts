import { asRecord } from '#shared/core/record.ts'

/** Codex ignores the names that its version doesn't know. */
const TOOL_FEATURES = [
  'shell_tool',
  'unified_exec',
  'shell_snapshot',
  'multi_agent',
  'code_mode_host',
  'plugins',
  'apps',
  'remote_plugin',
  'browser_use',
  'browser_use_external',
  'browser_use_full_cdp_access',
  'in_app_browser',
  'computer_use',
  'in_app_local_automation',
  'view_image',
  'worktrees',
  'goals',
  'hooks',
  'sleep_tool',
  'tool_suggest',
  'skill_search',
  'skill_mcp_dependency_install',
  'workspace_dependencies',
]

/**
 * Overrides under which a thread can call only its dynamic tools. `config` is the person's own configuration. The
 * instructions file in Codex's home folder stays in effect: no key covers it.
 */
export function sealedCodexConfig(
  config: unknown,
  { imageGeneration = false } = {},
): Record<string, unknown> {
  return {
    ...Object.fromEntries(TOOL_FEATURES.map((name) => [`features.${name}`, false])),
    'features.image_generation': imageGeneration,
    'features.multi_agent_v2.enabled': false, // newer versions hold this feature as a table and ignore a bare false
    'agents_md.max_total': 0,
    'skills.include_instructions': false,
    developer_instructions: '',
    web_search: 'disabled',
    notify: [],
    project_root_markers: [],
    ...mcpServersOff(config),
  }
}

export function mcpServersOff(config: unknown): Record<string, false> {
  const names = Object.keys(asRecord(asRecord(config).mcp_servers))
  return Object.fromEntries(names.map((name) => [`mcp_servers.${name}.enabled`, false]))
}
