import { definedOnly, ownEntry } from '#shared/core/record.ts'

export type PluginParamValue = string | number | boolean
export type CanvasNodeInputKind = 'image' | 'text' | 'audio' | 'video' | 'model'

/** A setting that a plugin's canvas node, or a media model, declares. */
export interface PluginParam {
  type: 'text' | 'number' | 'boolean' | 'select'
  title: string
  description?: string
  default?: PluginParamValue
  options?: readonly (string | { value: string; title: string })[]
  minimum?: number
  maximum?: number
}

/** A setting as a form shows it, in one language. */
export interface PluginParamView extends PluginParam {
  key: string
  options?: { value: string; title: string }[]
}

export interface CanvasNodeInput {
  id: string
  title: string
  accepts: CanvasNodeInputKind
  multiple?: boolean
  optional?: boolean
}

/** A canvas node that one of the project's active plugins offers. */
export interface PluginCanvasNode {
  /** "publisher/name:node" */
  id: string
  plugin: string
  pluginName: string
  title: string
  description?: string
  inputs: CanvasNodeInput[]
  params: PluginParamView[]
  output: CanvasNodeInputKind
}

/** Turns a declared title or description into the words shown. */
type Translate = (text: string) => string

const untranslated: Translate = (text) => text

/** The chosen value, else the declared default, else the empty value of the setting's type. */
export function canvasNodeParamValue(param: PluginParam, value?: PluginParamValue): PluginParamValue {
  const given = value ?? param.default
  if (given !== undefined) return given
  if (param.type === 'boolean') return false
  if (param.type === 'number') return param.minimum ?? 0
  return param.type === 'select' ? (optionValues(param)[0] ?? '') : ''
}

/** What is wrong with a value, worded to follow the setting's title; `undefined` when it fits. */
export function pluginParamIssue(param: PluginParam, value: unknown): string | undefined {
  if (param.type === 'boolean') return typeof value === 'boolean' ? undefined : 'must be a boolean'
  if (param.type === 'number') {
    if (typeof value !== 'number' || !Number.isFinite(value)) return 'must be a number'
    const fits = value >= (param.minimum ?? -Infinity) && value <= (param.maximum ?? Infinity)
    return fits ? undefined : `must be between ${param.minimum ?? '-∞'} and ${param.maximum ?? '∞'}`
  }
  if (typeof value !== 'string') return 'must be a text'
  const allowed = optionValues(param)
  return param.type === 'select' && !allowed.includes(value)
    ? `must be one of: ${allowed.join(', ')}`
    : undefined
}

/** A value for every declared setting, and for no other key. Throws on the first that doesn't fit. */
export function pluginParams(
  declared: Readonly<Record<string, PluginParam>> | undefined,
  values: Readonly<Record<string, PluginParamValue>> | undefined,
  title: Translate = untranslated,
): Record<string, PluginParamValue> {
  const entries = Object.entries(declared ?? {}).map(([key, param]) => {
    const value = canvasNodeParamValue(param, ownEntry(values, key))
    const issue = pluginParamIssue(param, value)
    if (issue) throw new Error(`${title(param.title)} ${issue}`)
    return [key, value] as const
  })
  return Object.fromEntries(entries)
}

export function pluginParamViews(
  declared: Readonly<Record<string, PluginParam>> | undefined,
  text: Translate,
): PluginParamView[] {
  return Object.entries(declared ?? {}).map(([key, param]) =>
    definedOnly({
      key,
      type: param.type,
      title: text(param.title),
      description: param.description ? text(param.description) : undefined,
      default: param.default,
      options: param.options?.map((option) =>
        typeof option === 'string'
          ? { value: option, title: option }
          : { value: option.value, title: text(option.title) },
      ),
      minimum: param.minimum,
      maximum: param.maximum,
    }),
  )
}

/** The sources of every declared input, and of no other. Throws on the first input that doesn't fit. */
export function canvasNodeInputs<Source extends { type: string }>(
  definition: { inputs?: readonly CanvasNodeInput[] },
  inputs: Readonly<Record<string, Source[]>>,
  title: Translate = untranslated,
): Record<string, Source[]> {
  const entries = (definition.inputs ?? []).map(({ id, accepts, ...input }) => {
    const sources = ownEntry(inputs, id) ?? []
    const name = title(input.title)
    if (sources.length === 0 && !input.optional) throw new Error(`Connect something to ${name}`)
    if (sources.length > 1 && !input.multiple) throw new Error(`${name} takes one ${accepts}`)
    if (sources.some(({ type }) => type !== accepts)) {
      throw new Error(`${name} takes ${accepts === 'model' ? '3D model' : accepts} only`)
    }
    return [id, sources] as const
  })
  return Object.fromEntries(entries)
}

export function pluginParamOptionValue(option: string | { value: string }): string {
  return typeof option === 'string' ? option : option.value
}

function optionValues({ options = [] }: PluginParam) {
  return options.map(pluginParamOptionValue)
}
