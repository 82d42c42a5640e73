/*
 * Reads from a model's listed entry which reasoning levels it takes, as a map from level to the
 * word sent, with null for a level it lacks. An explicit map wins, then a list of efforts, then
 * Anthropic's flags; undefined means that nothing was reported.
 */
import { AGENT_REASONING_LEVELS } from '#shared/core/contracts.ts'
import { isRecord } from '#shared/core/record.ts'
import type { ThinkingLevelMap } from '#shared/models/reasoning.ts'
import { normalizeThinkingLevelMap } from '../custom-providers/custom-model-capabilities.ts'

type Entry = Record<string, unknown>

/** Anthropic's lists say of each ability whether it is supported. */
export function supportFlag(value: unknown): boolean | undefined {
  return isRecord(value) && typeof value.supported === 'boolean' ? value.supported : undefined
}

/** The levels of reasoning that an endpoint reports for a model, in whichever of the usual ways. */
export function reportedThinkingLevels(entry: Entry, capabilities: Entry): ThinkingLevelMap | undefined {
  // A map that is given but invalid is not passed over: normalizing throws, which fails the whole
  // discovery.
  const explicit = entry.thinkingLevelMap ?? entry.thinking_level_map
  if (explicit !== undefined) return normalizeThinkingLevelMap(explicit)

  const reasoning = isRecord(entry.reasoning) ? entry.reasoning : {}
  const efforts = reportedEfforts(entry, reasoning)
  const levels: ThinkingLevelMap =
    Array.isArray(efforts) && efforts.length > 0
      ? levelsOfEfforts(efforts, reasoning.mandatory === false)
      : levelsOfFlags(capabilities.effort)

  const thinking = isRecord(capabilities.thinking) ? capabilities.thinking : {}
  const canBeOff = supportFlag(isRecord(thinking.types) ? thinking.types.disabled : undefined)
  // Applied after the efforts, so a statement about switching off overrides them, and a mandatory
  // one comes last.
  if (canBeOff !== undefined) levels.off = canBeOff ? 'none' : null
  if (reasoning.mandatory === true) levels.off = null
  return Object.keys(levels).length > 0 ? levels : undefined
}

function reportedEfforts(entry: Entry, reasoning: Entry): unknown {
  const parameters = isRecord(entry.supported_parameters) ? entry.supported_parameters : {}
  const effort = isRecord(parameters.reasoning_effort) ? parameters.reasoning_effort : {}
  return entry.supported_reasoning_efforts ?? effort.values ?? reasoning.supported_efforts
}

function levelsOfEfforts(efforts: unknown[], isOptional: boolean): ThinkingLevelMap {
  const levels: ThinkingLevelMap = {}
  // Each level gets a value: `['low', 'ultra']` gives `low: 'low'`, `max: 'ultra'` and null for
  // the others.
  for (const level of AGENT_REASONING_LEVELS) levels[level] = efforts.includes(level) ? level : null
  if (efforts.includes('none') || isOptional) levels.off = 'none'
  if (efforts.includes('ultra')) levels.max = 'ultra'
  return levels
}

function levelsOfFlags(effort: unknown): ThinkingLevelMap {
  const levels: ThinkingLevelMap = {}
  if (!isRecord(effort) || effort.supported === false) return levels
  for (const level of AGENT_REASONING_LEVELS) {
    const flag = supportFlag(effort[level])
    if (flag !== undefined) levels[level] = flag ? level : null
  }
  // Replaces even a reported `minimal`, but only if some level was reported, so that an empty map
  // stays empty.
  if (Object.keys(levels).length > 0) levels.minimal = null
  return levels
}
