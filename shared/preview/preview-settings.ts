/**
 * Defines a project's preview settings and the rules that they must meet. previewSettingsProblem
 * holds all the rules and returns a sentence or undefined; one exported function throws that
 * sentence, the other turns it into a type guard, so both accept exactly the same values.
 * previewSettings only picks out fields and doesn't check them.
 */
export const PREVIEW_MODES = ['auto', 'script', 'static', 'command'] as const
export type PreviewMode = (typeof PREVIEW_MODES)[number]

/** Minutes that a preview nobody looks at keeps running; 0 keeps it running. */
export const DEFAULT_PREVIEW_IDLE_MINUTES = 1

export interface PreviewSettings {
  previewAutoStart?: boolean
  previewMode?: PreviewMode
  previewCommand?: string
  previewArguments?: string[]
  previewPort?: number
  previewIdleMinutes?: number
}

/**
 * A new setting has to be added here too, or previewSettings drops it: `satisfies` rejects an
 * unknown key but doesn't notice a missing one.
 */
export const PREVIEW_SETTING_KEYS = [
  'previewAutoStart',
  'previewMode',
  'previewCommand',
  'previewArguments',
  'previewPort',
  'previewIdleMinutes',
] as const satisfies (keyof PreviewSettings)[]

/** The preview settings that are set, in their order. */
export function previewSettings(settings: PreviewSettings): PreviewSettings {
  // Only undefined counts as unset, so false and an idle time of 0 are kept.
  const set = PREVIEW_SETTING_KEYS.filter((key) => settings[key] !== undefined)
  return Object.fromEntries(set.map((key) => [key, settings[key]]))
}

/** Fails with the sentence that the person sees. */
export function validatePreviewSettings(settings: object) {
  const problem = previewSettingsProblem(settings)
  if (problem) throw new Error(problem)
}

export function validPreviewSettings(settings: object): settings is PreviewSettings {
  return previewSettingsProblem(settings) === undefined
}

/**
 * Reports the first problem in the order below and ignores properties that aren't preview
 * settings.
 */
function previewSettingsProblem(settings: { [Key in keyof PreviewSettings]?: unknown }): string | undefined {
  const { previewAutoStart, previewMode, previewCommand, previewArguments, previewPort, previewIdleMinutes } =
    settings
  if (previewAutoStart !== undefined && typeof previewAutoStart !== 'boolean')
    return 'Automatic preview must be a boolean'
  if (previewMode !== undefined && !PREVIEW_MODES.some((mode) => mode === previewMode))
    return 'Unsupported preview mode'
  if (previewCommand !== undefined && !isLine(previewCommand, 2000))
    return 'Preview command must be a single line'
  // The one rule that spans two fields: the mode "command" needs a command that isn't blank, while
  // in other modes it may be missing.
  if (previewMode === 'command' && !(typeof previewCommand === 'string' && previewCommand.trim()))
    return 'Enter a command that starts a local web server'
  if (previewArguments !== undefined && !isArgumentList(previewArguments))
    return 'Preview arguments must be an array of up to 20 strings'
  if (previewPort !== undefined && !isIntegerWithin(previewPort, 1024, 65535))
    return 'Preview port must be between 1024 and 65535'
  if (previewIdleMinutes !== undefined && !isIntegerWithin(previewIdleMinutes, 0, 60))
    return 'Idle timeout must be between 0 and 60 minutes'
  return undefined
}

function isArgumentList(value: unknown) {
  return Array.isArray(value) && value.length <= 20 && value.every((item) => isLine(item, 500))
}

/**
 * Refuses line breaks and null characters. The length counts UTF-16 units, and an empty text
 * passes.
 */
function isLine(value: unknown, maxLength: number) {
  return typeof value === 'string' && value.length <= maxLength && !/[\0\r\n]/.test(value)
}

/**
 * Both ends are included. Numbers in text form, fractions and NaN are refused, so '3000' is no
 * port.
 */
function isIntegerWithin(value: unknown, min: number, max: number) {
  return Number.isInteger(value) && Number(value) >= min && Number(value) <= max
}
