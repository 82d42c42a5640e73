import { join } from 'node:path'
import type { AgentPermissionMode } from '../../shared/agent/agent-runtimes.ts'
import type { TestPlugin } from '../plugins/plugin-folders.ts'
import type { ScriptedCall } from '../support/scripted-model-server.ts'

/** A real tool: how it runs offline, and how its model calls tools. */
export interface Peer {
  runtime: string
  /** The executable's name. */
  command: string
  program: string
  /** Default: the first that the tool lists. */
  model?: string
  /** `origin` is the scripted model server's. */
  variables(origin: string): Record<string, string>
  /** By path in the home folder. */
  homeFiles(origin: string): Record<string, string>
  /** A plugin to install and turn on, such as the one that adds the agent. */
  plugin?: TestPlugin
  shell(command: string): ScriptedCall
  /** A call of one of the application's tools. */
  ourTool(name: string, args: object): ScriptedCall
  /** In this mode the tool asks before it runs `askingShell`. */
  askingMode: AgentPermissionMode
  /** Default: `shell`. */
  askingShell?(command: string): ScriptedCall
  /** The agent stops its turn when a request is refused, instead of telling its model. */
  stopsOnRefusal?: true
  canCompact: boolean
  canRunSealed: boolean
}

const PACKAGES = join(import.meta.dirname, 'node_modules')
const PLATFORM = `${process.platform}-${process.arch}`

export const CODEX: Peer = {
  runtime: 'codex-cli',
  command: 'codex',
  program: join(PACKAGES, '.bin/codex'),
  variables: () => ({}),
  homeFiles: (origin) => ({
    '.codex/auth.json': JSON.stringify({ OPENAI_API_KEY: 'sk-made-up' }),
    '.codex/config.toml': `model_provider = "script"
approvals_reviewer = "auto_review"
check_for_update_on_startup = false
[features]
plugins = false
[analytics]
enabled = false
[feedback]
enabled = false
[model_providers.script]
name = "Script"
base_url = "${origin}/v1"
wire_api = "responses"
requires_openai_auth = true
request_max_retries = 0
stream_max_retries = 0
`,
  }),
  shell: (cmd) => ({ name: 'exec_command', args: { cmd } }),
  ourTool: (name, args) => ({ name: `brivalto_${name}`, args }),
  askingMode: ':workspace',
  askingShell: (cmd) => ({
    name: 'exec_command',
    args: { cmd, sandbox_permissions: 'require_escalated', justification: 'May I?' },
  }),
  canCompact: true,
  canRunSealed: true,
}

export const CLAUDE_CODE: Peer = {
  runtime: 'claude-code-cli',
  command: 'claude',
  program: join(PACKAGES, `@anthropic-ai/claude-code-${PLATFORM}/claude`),
  model: 'sonnet',
  variables: (origin) => ({
    ANTHROPIC_BASE_URL: origin,
    ANTHROPIC_API_KEY: 'sk-ant-made-up',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    DISABLE_AUTOUPDATER: '1',
    DISABLE_TELEMETRY: '1',
    DISABLE_ERROR_REPORTING: '1',
    IS_SANDBOX: '1', // as root it refuses full access without this; the application must never set it
  }),
  homeFiles: () => ({}),
  shell: (command) => ({ name: 'Bash', args: { command } }),
  ourTool: (name, args) => ({ name: `mcp__brivalto__${name}`, args }),
  askingMode: 'default',
  canCompact: true,
  canRunSealed: true,
}

export const OPENCODE: Peer = {
  runtime: 'opencode-cli',
  command: 'opencode',
  program: join(PACKAGES, `@opencode/cli-${PLATFORM}/bin/opencode`),
  variables: () => ({ OPENCODE_DISABLE_MODELS_FETCH: '1', OPENCODE_DISABLE_AUTOUPDATE: '1' }),
  homeFiles: (origin) => ({
    '.config/opencode/opencode.json': JSON.stringify({
      autoupdate: false,
      share: 'disabled',
      enabled_providers: ['script'],
      model: 'script/script-1',
      permission: { bash: 'ask' },
      provider: {
        script: {
          npm: '@ai-sdk/openai-compatible',
          options: { baseURL: `${origin}/v1`, apiKey: 'made-up' },
          models: { 'script-1': { tool_call: true, limit: { context: 128_000, output: 8192 } } },
        },
      },
    }),
  }),
  shell: (command) => ({ name: 'shell', args: { command } }),
  ourTool: (name, args) => ({ name: `brivalto_${name}`, args }),
  askingMode: 'default',
  canCompact: true,
  canRunSealed: true,
}

/** `opencode acp`, as the agent of a plugin. */
export const OPENCODE_ACP: Peer = {
  ...OPENCODE,
  runtime: 'agent.acme.kit.acp',
  command: 'acp-agent',
  plugin: {
    manifest: {
      capabilities: { processes: ['acp-agent'] },
      contributes: { agents: [{ id: 'acp', title: 'Protocol agent', command: 'acp-agent', args: ['acp'] }] },
    },
  },
  // In this mode it reaches MCP tools only from its script tool.
  ourTool: (name, args) => ({
    name: 'execute',
    args: { code: `return await tools.brivalto.${name}(${JSON.stringify(args)})` },
  }),
  stopsOnRefusal: true, // the protocol can't give a reason with it
  canCompact: false,
  canRunSealed: false,
}
