import { stripVTControlCharacters } from 'node:util'
import type { ApprovalDecision, ApprovalRequest } from '#shared/agent/requests.ts'
import { optionalText } from '#shared/core/outside-values.ts'
import { asList, asRecord, definedOnly, isRecord } from '#shared/core/record.ts'
import { approvalInput } from '../session/approval-input.ts'

type Fields = Record<string, unknown>

/** Tools that search the project when a call names no folder. */
const SEARCH_TOOLS = ['Glob', 'Grep', 'LS']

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
    always: request.suppress_always_allow_rule === true ? undefined : claudeAlways(suggestionsOf(request)),
  })
}

export function claudeAnswer(decision: ApprovalDecision, request: Fields): object {
  if (decision === 'deny')
    return {
      behavior: 'deny',
      message: 'The person denied this request.',
      decisionClassification: 'user_reject',
    }
  const allowed = { behavior: 'allow', updatedInput: asRecord(request.input) }
  const suggestions = suggestionsOf(request)
  return decision === 'allow-always' && suggestions.length > 0
    ? { ...allowed, updatedPermissions: suggestions, decisionClassification: 'user_permanent' }
    : { ...allowed, decisionClassification: 'user_temporary' }
}

/** The permission changes that Claude Code would record, so as not to ask again. */
function suggestionsOf(request: Fields): Fields[] {
  return asList(request.permission_suggestions).filter(isRecord)
}

function claudeAlways(suggestions: Fields[]): ApprovalRequest['always'] {
  const rules = suggestions.flatMap((suggestion) => ruleTexts(suggestion) ?? [])
  if (rules.length === 0) return undefined
  const isSaved = suggestions.some((each) => ruleTexts(each) && each.destination !== 'session')
  return { scope: isSaved ? 'saved' : 'session', rules }
}

/** `undefined` for a suggestion that allows nothing. */
function ruleTexts({ type, behavior, rules, directories, mode }: Fields): string[] | undefined {
  if (type === 'addDirectories') return asList(directories).filter((each) => typeof each === 'string')
  if (type === 'setMode' && typeof mode === 'string') return [mode]
  if (type !== 'addRules' || behavior !== 'allow') return undefined
  return asList(rules).flatMap((rule) => {
    const { toolName, ruleContent } = asRecord(rule)
    if (typeof toolName !== 'string') return []
    return typeof ruleContent === 'string' && ruleContent ? `${toolName}(${ruleContent})` : toolName
  })
}
