import { asText, optionalText } from '#shared/core/outside-values.ts'
import { asList, asRecord, definedOnly, ownEntry } from '#shared/core/record.ts'

const CATEGORIES = { model: 'model', thought_level: 'thought', mode: 'mode' } as const
const CLAUDE_ASKS = 'default'
const PLANNING_MODE = /^(?:plan|read-?only)$/i

export interface AcpChoice {
  /** Present when the choice is a config option. Models and modes also have older methods of their own. */
  configId?: string
  values: { value: string; name: string }[]
  current?: string
}

export type ChoiceKind = (typeof CATEGORIES)[keyof typeof CATEGORIES]
export type AcpChoices = Partial<Record<ChoiceKind, AcpChoice>>

/** What a session lets the client choose, from an answer or an update. */
export function acpChoices(answer: unknown): AcpChoices {
  const { configOptions, models, modes } = asRecord(answer)
  const choices: AcpChoices = {}
  for (const { type, id, category, options, currentValue } of asList(configOptions).map(asRecord)) {
    const kind = ownEntry(CATEGORIES, asText(category))
    if (!kind || type !== 'select' || typeof id !== 'string') continue
    choices[kind] ??= { configId: id, values: selectValues(options), current: optionalText(currentValue) }
  }
  const { availableModels, currentModelId } = asRecord(models)
  const { availableModes, currentModeId } = asRecord(modes)
  choices.model ??= listedChoice(availableModels, 'modelId', currentModelId)
  choices.mode ??= listedChoice(availableModes, 'id', currentModeId)
  return definedOnly(choices)
}

/** Groups are flattened. */
function selectValues(options: unknown): AcpChoice['values'] {
  return asList(options)
    .map(asRecord)
    .flatMap((entry) =>
      Array.isArray(entry.options) ? selectValues(entry.options) : named(entry.value, entry.name),
    )
}

function listedChoice(entries: unknown, idField: string, current: unknown): AcpChoice | undefined {
  if (!Array.isArray(entries)) return undefined
  const values = entries.map(asRecord).flatMap((entry) => named(entry[idField], entry.name))
  return { values, current: optionalText(current) }
}

function named(value: unknown, name: unknown): AcpChoice['values'] {
  return typeof value === 'string' ? [{ value, name: optionalText(name) ?? value }] : []
}

/** An update lists every config option, so one that it lacks is gone. */
export function updateChoices(previous: AcpChoices, update: Record<string, unknown>): AcpChoices {
  if (!Array.isArray(update.configOptions)) return previous
  const kept = Object.entries(previous).filter(([, { configId }]) => configId === undefined)
  return { ...Object.fromEntries(kept), ...acpChoices(update) }
}

/** The mode for planning turns. Claude's adapter asks for nothing in its "plan", so it gets the one that asks. */
export function planningMode(modes: AcpChoice | undefined): string | undefined {
  const isClaude = modes?.values.some(({ value }) => value === 'acceptEdits')
  return isClaude ? CLAUDE_ASKS : namedPlanning(modes)
}

/** Whether the agent knows by its mode that it is to plan. */
export function knowsPlanning(modes: AcpChoice | undefined): boolean {
  const mode = planningMode(modes)
  return mode !== undefined && mode !== CLAUDE_ASKS
}

function namedPlanning(modes: AcpChoice | undefined): string | undefined {
  return modes?.values.find(({ value, name }) => PLANNING_MODE.test(value) || PLANNING_MODE.test(name))?.value
}

export function workingMode(modes: AcpChoice | undefined): string | undefined {
  const planning = namedPlanning(modes)
  const candidates = [modes?.current, ...(modes?.values ?? []).map(({ value }) => value)]
  return candidates.find((value) => value !== undefined && value !== planning)
}
