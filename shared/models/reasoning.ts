import { AGENT_REASONING_LEVELS, type AgentReasoningLevel } from '#shared/core/contracts.ts'

/** What a request sends for each level; `null` disables the level. */
export type ThinkingLevelMap = Partial<Record<AgentReasoningLevel, string | null>>

/** A custom model's detected reasoning levels, and their source. */
export interface ReasoningCapabilities {
  source: 'provider' | 'catalog'
  thinkingLevelMap: ThinkingLevelMap
  /** What the known model of that id has, beside a map of the provider's own. */
  catalogThinkingLevelMap?: ThinkingLevelMap
}

interface ReasoningModel {
  reasoning: boolean
  thinkingLevelMap?: ThinkingLevelMap
}

/** The two highest levels exist only for models that list them explicitly. */
const NAMED_LEVELS = new Set<AgentReasoningLevel>(['xhigh', 'max'])

/** The levels a person may choose for a model. One that doesn't reason has "off", so that it can be chosen at all. */
export function supportedReasoningLevels({
  reasoning,
  thinkingLevelMap,
}: ReasoningModel): AgentReasoningLevel[] {
  if (!reasoning) return ['off']
  return AGENT_REASONING_LEVELS.filter((level) => {
    const sent = thinkingLevelMap?.[level]
    return NAMED_LEVELS.has(level) ? typeof sent === 'string' : sent !== null
  })
}

/** The level itself, else the next higher one that the model has, else the next lower one. */
export function clampReasoningLevel(
  level: AgentReasoningLevel,
  supported: readonly AgentReasoningLevel[],
): AgentReasoningLevel {
  const place = AGENT_REASONING_LEVELS.indexOf(level)
  const higher = AGENT_REASONING_LEVELS.slice(place).find((each) => supported.includes(each))
  return (
    higher ?? AGENT_REASONING_LEVELS.slice(0, place).findLast((each) => supported.includes(each)) ?? 'off'
  )
}

export function parseReasoningLevel(text: unknown): AgentReasoningLevel | undefined {
  return AGENT_REASONING_LEVELS.find((level) => level === text)
}

export function automaticThinkingLevelMap(
  capabilities: ReasoningCapabilities | undefined,
): ThinkingLevelMap | undefined {
  if (!capabilities?.catalogThinkingLevelMap) return capabilities?.thinkingLevelMap
  return { ...capabilities.catalogThinkingLevelMap, ...capabilities.thinkingLevelMap }
}

/** Whether two interfaces take the same words for a level. */
export function compatibleReasoningProtocols(one: string, other: string): boolean {
  const openai = ['openai-completions', 'openai-responses']
  return one === other || (openai.includes(one) && openai.includes(other))
}
