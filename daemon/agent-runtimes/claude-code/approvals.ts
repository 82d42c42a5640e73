import { resolve } from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import type { ApprovalDecision, ApprovalRequest } from '#shared/agent/requests.ts'
import { asText, optionalText } from '#shared/core/outside-values.ts'
import { asList, asRecord, definedOnly, isRecord } from '#shared/core/record.ts'
import { isInside } from '../../core/files/contained-path.ts'
import { canonicalPath } from '../paths.ts'
import { approvalInput } from '../session/approval-input.ts'

type Fields = Record<string, unknown>

export const CLAUDE_CHANGE_TOOLS = ['Edit', 'MultiEdit', 'Write', 'NotebookEdit']

/** Tools that search the project when a call names no folder. */
const SEARCH_TOOLS = ['Glob', 'Grep', 'LS']
/** Every edit in the project, but for the files that Claude Code always asks about. */
const PROJECT_EDITS = {
  type: 'addRules',
  behavior: 'allow',
  destination: 'session',
  rules: [{ toolName: 'Edit', ruleContent: '/**' }],
}

/** A permission prompt as the person sees it. */
export function claudeApproval(tool: string, request: Fields, workspace: string): ApprovalRequest {
  const input = asRecord(request.input)
  // What an MCP server's arguments mean is the server's own matter, also when one is called "command".
  const isOfServer = tool.startsWith('mcp__')
  const own = isOfServer ? {} : input
  const named = [own.file_path, own.notebook_path, request.blocked_path, own.path]
  const path =
    named.find((each) => typeof each === 'string') ?? (SEARCH_TOOLS.includes(tool) ? workspace : '')
  const command = optionalText(own.command)
  const reason = optionalText(request.decision_reason)
  const kind = command !== undefined ? 'command' : path && !isOfServer ? 'file' : 'tool'
  return definedOnly({
    kind,
    tool,
    title: optionalText(request.title) ?? optionalText(request.display_name),
    command,
    path: path || undefined,
    input: kind === 'tool' ? approvalInput(input) : undefined,
    reason: reason && stripVTControlCharacters(reason),
    always:
      request.suppress_always_allow_rule === true
        ? undefined
        : claudeAlways(suggestionsOf(request, workspace), workspace),
  })
}

export function claudeAnswer(decision: ApprovalDecision, request: Fields, workspace: string): object {
  if (decision === 'deny')
    return {
      behavior: 'deny',
      message: 'The person denied this request.',
      decisionClassification: 'user_reject',
    }
  const allowed = { behavior: 'allow', updatedInput: asRecord(request.input) }
  const suggestions = suggestionsOf(request, workspace)
  return decision === 'allow-always' && suggestions.length > 0
    ? { ...allowed, updatedPermissions: suggestions, decisionClassification: 'user_permanent' }
    : { ...allowed, decisionClassification: 'user_temporary' }
}

/**
 * The permission changes after which Claude Code doesn't ask again. The mode that it suggests with many of them is left
 * out: it would let through every edit, and commands such as "rm", whatever the request was about.
 */
function suggestionsOf({ tool_name, input, permission_suggestions }: Fields, workspace: string): Fields[] {
  const suggested = asList(permission_suggestions).filter(isRecord)
  const others = suggested.filter(({ type }) => type !== 'setMode')
  const needsMode = others.length < suggested.length && CLAUDE_CHANGE_TOOLS.includes(asText(tool_name))
  if (!needsMode) return others
  return changesProject(asRecord(input), workspace) ? [PROJECT_EDITS] : []
}

/** Whether a call of one of the `CLAUDE_CHANGE_TOOLS` is about the project. One that names no file is taken to be. */
export function changesProject({ file_path, notebook_path }: Fields, workspace: string): boolean {
  const target = file_path ?? notebook_path
  return (
    typeof target !== 'string' ||
    isInside(canonicalPath(resolve(workspace, target)), canonicalPath(workspace))
  )
}

function claudeAlways(suggestions: Fields[], workspace: string): ApprovalRequest['always'] {
  const allowing = suggestions
    .map((each) => ({ destination: each.destination, rules: coveredBy(each, workspace) }))
    .filter(({ rules }) => rules.length > 0)
  if (allowing.length === 0) return undefined
  const isSaved = allowing.some(({ destination }) => destination !== 'session')
  return { scope: isSaved ? 'saved' : 'session', rules: allowing.flatMap(({ rules }) => rules) }
}

/** Commands, folders and sites that a suggestion lets through, without Claude Code's notation where that is known. */
function coveredBy({ type, behavior, rules, directories }: Fields, workspace: string): string[] {
  if (type === 'addDirectories')
    return asList(directories)
      .map(asText)
      .filter((folder) => folder && !isInside(canonicalPath(folder), canonicalPath(workspace)))
      .map((folder) => `${folder}/**`)
  if (type !== 'addRules' || behavior !== 'allow') return []
  return asList(rules).flatMap((rule) => {
    const { toolName, ruleContent } = asRecord(rule)
    return typeof toolName === 'string' ? coveredText(toolName, asText(ruleContent), workspace) : []
  })
}

function coveredText(tool: string, rule: string, workspace: string): string {
  if (!rule) return tool
  if (tool === 'Bash' || tool === 'PowerShell') return rule.replace(/:\*$/, ' *')
  if (tool === 'WebFetch') return rule.replace(/^domain:/, '')
  if (tool !== 'Read' && tool !== 'Edit') return `${tool}(${rule})`
  // "//" begins a path of the disk, "/" one of the project.
  return rule.startsWith('//') ? rule.slice(1) : rule.replace(/^\//, `${workspace}/`)
}
