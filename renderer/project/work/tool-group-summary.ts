/*
 * Sums up a group of tool calls in one sentence. Calls that didn't fail are sorted into
 * categories, each category becomes a phrase with a count, and failed and stopped calls are added
 * at the end. Phrases start in lower case where they are built from names, because the first
 * letter of the joined line is raised at the very end.
 */
import { t } from '../../i18n/translate.ts'
import type { ToolCall } from '../timeline/turn-display.ts'
import { argumentPath } from './tool-arguments.ts'
import {
  humanizeToolName,
  isStillComing,
  lowerFirst,
  mcpServerLabel,
  pluginToolName,
  toolPresentation,
  upperFirst,
  type NamedPlugin,
} from './tool-names.ts'
import './tool-texts.ts'

/**
 * Tools that share a value here are counted together: one read and two greps become a single
 * phrase with the count 3.
 */
const CATEGORIES = new Map([
  ['edit', 'edit'],
  ['write', 'edit'],
  ['read', 'read'],
  ['grep', 'read'],
  ['find', 'read'],
  ['ls', 'read'],
  ['bash', 'command'],
  ['web_search', 'web-search'],
  ['game_use', 'playtest'],
])
const FIRST_CATEGORIES = ['edit', 'read', 'command']

/**
 * One line for what a group of tool calls did: "Edited 2 files, ran a command". The last calls of a turn that the person
 * stopped count as failed, too, but didn't fail.
 */
export function toolGroupSummary(
  tools: readonly ToolCall[],
  plugins: readonly NamedPlugin[],
  isStopped = false,
): string {
  const done = tools.filter(({ status }) => status !== 'failed')
  // The sort is stable, so categories of equal weight stay in the order in which their first calls
  // came.
  const groups = [...Map.groupBy(done, categoryOf)].toSorted(([one], [other]) => weight(one) - weight(other))
  const phrases = groups.map(([category, calls]) => phrase(category, calls, plugins))
  // The stopped calls are the unbroken run of failures at the end. For completed, failed,
  // completed, failed, failed the last call that didn't fail is at 2, so 5 - 1 - 2 = 2 were
  // stopped and 5 - 2 - 2 = 1 failed. If every call failed, the index is -1 and the whole group
  // counts as stopped.
  const stopped = isStopped ? tools.length - 1 - tools.findLastIndex(({ status }) => status !== 'failed') : 0
  const failed = tools.length - done.length - stopped
  if (failed > 0) phrases.push(t(`timeline.summary.${failed === 1 ? 'actionFailed' : 'actionsFailed'}`))
  if (stopped > 0) phrases.push(t(`timeline.summary.${stopped === 1 ? 'actionStopped' : 'actionsStopped'}`))
  if (phrases.length === 0) return t('timeline.summary.usedTools')
  return upperFirst(phrases.join(t('timeline.summary.separator')))
}

/**
 * The prefixes keep a server or tool from landing in a category of the same name. A generation
 * without its artifact is sorted out before the lookup by name, so it isn't announced as done.
 */
function categoryOf(item: ToolCall) {
  if (item.type === 'mcpToolCall') return `mcp:${item.server ?? ''}`
  if (isStillComing(item)) return 'still-coming'
  return CATEGORIES.get(item.tool) ?? `tool:${item.tool}`
}

function weight(category: string) {
  const place = FIRST_CATEGORIES.indexOf(category)
  // Categories outside the list share the weight 3 and follow the listed ones.
  return place === -1 ? FIRST_CATEGORIES.length : place
}

function phrase(category: string, calls: readonly ToolCall[], plugins: readonly NamedPlugin[]): string {
  const count = calls.length
  const summary = (one: string, many: string, amount = count) =>
    t(`timeline.summary.${amount === 1 ? one : many}`, { count: amount })
  switch (category) {
    case 'edit': {
      // Counts files, not calls: three edits of two paths give 2. If no call has a path, the size
      // is 0 and the number of calls is used.
      const paths = new Set(calls.map(argumentPath).filter((path) => path !== undefined))
      return summary('editedFile', 'editedFiles', paths.size || count)
    }
    case 'read':
      return summary('readFile', 'readFiles')
    case 'command':
      return summary('ranCommand', 'ranCommands')
    case 'web-search':
      return summary('searchedWeb', 'searchedWebMultiple')
    case 'still-coming':
      return lowerFirst(t('timeline.stillComing'))
    case 'playtest':
      return t('timeline.summary.playtested')
  }
  const [first] = calls
  if (first!.type === 'mcpToolCall') {
    // The ending is cut because the text adds its own word for a tool: a server labelled "Pixel
    // tools" goes in as "Pixel".
    return usedTool(mcpServerLabel(first!.server).replace(/\s+tools?$/i, ''), count)
  }
  const { tool } = first!
  const own = toolPresentation(tool)
  if (own) return lowerFirst(own.done(count))
  const plugin = pluginToolName(tool, plugins)
  if (plugin) return t('timeline.summary.usedPlugin', { name: plugin.plugin.displayName })
  return usedTool(lowerFirst(humanizeToolName(tool)), count)
}

function usedTool(name: string, count: number) {
  if (count > 1) return t('timeline.summary.usedToolsNamed', { name, count })
  return t(`timeline.summary.${takesAn(name) ? 'usedToolAn' : 'usedToolA'}`, { name })
}

/** "an MCP tool", "a URL tool": capitals are read letter by letter. */
function takesAn(name: string) {
  const [word = ''] = name.trim().split(/\s+/)
  return /^[A-Z]{2,}$/.test(word) ? /^[AEFHILMNORSX]/.test(word) : /^[aeiou]/i.test(word)
}
