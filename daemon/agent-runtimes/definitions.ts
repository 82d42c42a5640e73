import type { BinarySource } from '#shared/agent/agent-runtimes-api.ts'
import {
  AGENT_RUNTIME_IDS,
  isBuiltInAgentRuntimeId,
  type BuiltInAgentRuntimeId,
} from '#shared/agent/agent-runtimes.ts'

/** How one agent is found, checked, signed in and started. */
export interface AgentRuntimeDefinition {
  id: string
  /** Used in every message about the agent. */
  name: string
  /** Executable names, without extension. */
  binaries: readonly string[]
  /** Copies inside other applications. A leading "~/" is the home folder. */
  bundledPaths?: Partial<Record<NodeJS.Platform, readonly { path: string; source: BinarySource }[]>>
  versionArgs: readonly string[]
  testedVersion?: string
  loginCommand?: string
  installUrl?: string
  /** How a plugin's agent speaks the Agent Client Protocol. */
  acp?: {
    plugin: string
    args: readonly string[]
    /** Starts it without its own tools, instructions and MCP servers. */
    sealed?: { args: readonly string[]; env: Record<string, string> }
  }
  /** Changes with the plugin's package, so that the interface fetches the logo again. */
  iconRevision?: string
}

const BUNDLED_CODEX = 'Contents/Resources/codex-cli/CodexCLI.app/Contents/MacOS/codex'

export const AGENT_RUNTIME_DEFINITIONS: Record<BuiltInAgentRuntimeId, AgentRuntimeDefinition> = {
  'claude-code-cli': {
    id: 'claude-code-cli',
    name: 'Claude Code',
    binaries: ['claude'],
    versionArgs: ['--version'],
    testedVersion: '2.1.302',
    loginCommand: 'claude auth login',
    installUrl: 'https://code.claude.com/docs/en/setup',
  },
  'codex-cli': {
    id: 'codex-cli',
    name: 'Codex',
    binaries: ['codex'],
    bundledPaths: {
      darwin: ['/Applications', '~/Applications'].flatMap((folder) => [
        { path: `${folder}/Codex.app/${BUNDLED_CODEX}`, source: 'codex-app' },
        { path: `${folder}/ChatGPT.app/${BUNDLED_CODEX}`, source: 'chatgpt-app' },
      ]),
    },
    versionArgs: ['--version'],
    testedVersion: '0.172.0',
    loginCommand: 'codex login',
    installUrl: 'https://developers.openai.com/codex/cli',
  },
  'opencode-cli': {
    id: 'opencode-cli',
    name: 'OpenCode',
    binaries: ['opencode'],
    versionArgs: ['--version'],
    testedVersion: '2.1.0',
    loginCommand: 'opencode auth login',
    installUrl: 'https://opencode.ai/v2/docs',
  },
}

let pluginAgents = new Map<string, AgentRuntimeDefinition>()

/** Replaces the plugins' agents. Returns the ids that were added, changed or removed. */
export function setPluginAgentDefinitions(definitions: readonly AgentRuntimeDefinition[]): string[] {
  const before = pluginAgents
  pluginAgents = new Map(definitions.map((definition) => [definition.id, definition]))
  return [...new Set([...before.keys(), ...pluginAgents.keys()])].filter(
    (id) => JSON.stringify(before.get(id)) !== JSON.stringify(pluginAgents.get(id)),
  )
}

export function agentRuntimeIds(): string[] {
  return [...AGENT_RUNTIME_IDS, ...pluginAgents.keys()]
}

export function findAgentRuntimeDefinition(id: string): AgentRuntimeDefinition | undefined {
  return isBuiltInAgentRuntimeId(id) ? AGENT_RUNTIME_DEFINITIONS[id] : pluginAgents.get(id)
}

export function agentRuntimeDefinition(id: string): AgentRuntimeDefinition {
  const definition = findAgentRuntimeDefinition(id)
  if (!definition) throw new Error('The plugin that adds this coding agent is not installed or is turned off')
  return definition
}

/** Whether the agent can answer a sealed turn, outside a conversation. */
export function standaloneRuntime(id: string): boolean {
  return isBuiltInAgentRuntimeId(id) || pluginAgents.get(id)?.acp?.sealed !== undefined
}

/** The first version number in a command's output. */
export function parseVersion(output: string): string | undefined {
  return /(?<!\d)\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?/.exec(output)?.[0]
}

export function versionAtLeast(version: string, minimum: string): boolean {
  return compareVersions(version, minimum) >= 0
}

/** -1, 0 or 1, by Semantic Versioning precedence. */
export function compareVersions(a: string, b: string): number {
  const [left, right] = [splitVersion(a), splitVersion(b)]
  for (const index of [0, 1, 2]) {
    const difference = compareIdentifiers(left.core[index] ?? '0', right.core[index] ?? '0')
    if (difference) return difference
  }
  if (left.prerelease.length === 0 || right.prerelease.length === 0)
    return order(right.prerelease.length, left.prerelease.length)
  for (const [index, identifier] of left.prerelease.slice(0, right.prerelease.length).entries()) {
    const difference = compareIdentifiers(identifier, right.prerelease[index]!)
    if (difference) return difference
  }
  return order(left.prerelease.length, right.prerelease.length)
}

function splitVersion(version: string) {
  const [, core = '', prerelease = ''] = /^([^+-]*)-?([^+]*)/.exec(version)!
  return { core: core.split('.'), prerelease: prerelease ? prerelease.split('.') : [] }
}

function compareIdentifiers(a: string, b: string) {
  const [aIsNumber, bIsNumber] = [/^\d+$/.test(a), /^\d+$/.test(b)]
  if (aIsNumber && bIsNumber) return order(BigInt(a), BigInt(b))
  if (aIsNumber !== bIsNumber) return aIsNumber ? -1 : 1
  return order(a, b)
}

function order<T extends string | number | bigint>(a: T, b: T) {
  return a < b ? -1 : a > b ? 1 : 0
}
