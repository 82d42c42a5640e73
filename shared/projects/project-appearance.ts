import { isRecord } from '#shared/core/record.ts'

/** The order is fixed for good: a project without a chosen icon picks one from it by its id. */
export const PROJECT_ICONS = [
  'planet',
  'leaf',
  'ghost',
  'compass',
  'cat',
  'rocket',
  'cup',
  'gamepad',
  'moon',
  'balloon',
  'book',
  'palette',
  'cloud-sun',
  'crown',
  'music',
  'box',
  'camera',
  'star',
  'ufo',
  'sun',
  'lightbulb',
  'umbrella',
  'globe',
  'fire',
] as const
export type ProjectIcon = (typeof PROJECT_ICONS)[number]

/** The background tones of a project drawn without a cover. */
export const PROJECT_TONES = 4

export interface ProjectAppearance {
  icon?: ProjectIcon
  tone?: number
  /** Shows the drawn template in place of the project's cover. */
  cover?: 'template'
  /** A logo was uploaded. */
  logo?: true
}

const CHECKS: Record<keyof ProjectAppearance, (value: unknown) => boolean> = {
  icon: (value) => PROJECT_ICONS.some((icon) => icon === value),
  tone: (value) => Number.isInteger(value) && Number(value) >= 0 && Number(value) < PROJECT_TONES,
  cover: (value) => value === 'template',
  logo: (value) => value === true,
}

/** The appearance as it is saved, or `undefined` when the value holds anything that isn't allowed. */
export function parseProjectAppearance(value: unknown): ProjectAppearance | undefined {
  if (!isRecord(value)) return undefined
  if (Object.keys(value).some((key) => !Object.hasOwn(CHECKS, key))) return undefined

  const given = Object.entries(CHECKS).flatMap(([key, check]) => {
    const item = value[key]
    return item === undefined ? [] : [{ key, item, valid: check(item) }]
  })
  if (given.some(({ valid }) => !valid)) return undefined
  return Object.fromEntries(given.map(({ key, item }) => [key, item]))
}

/** What the project shows without a cover: a choice of the person, else picked by the project's id. */
export function projectSymbol(projectId: string, appearance: ProjectAppearance = {}) {
  const hash = fnv1a(projectId)
  return {
    icon: appearance.icon ?? PROJECT_ICONS[hash % PROJECT_ICONS.length]!,
    tone: appearance.tone ?? (hash >>> 16) % PROJECT_TONES,
  }
}

function fnv1a(text: string) {
  let hash = 2166136261
  for (const character of text) hash = Math.imul(hash ^ character.charCodeAt(0), 16777619) >>> 0
  return hash
}
