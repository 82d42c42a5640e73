import { pluginParamOptionValue, type PluginParam } from '#shared/canvas/canvas-plugin-nodes.ts'
import type { Finding } from './index.ts'

export const PLUGIN_MAX_PARAMS = 16

/** A board keeps settings and inputs in plain objects, so none may be named like a member that those inherit. */
export function isReservedName(name: string): boolean {
  return name in Object.prototype
}

/** What is wrong with the settings that a canvas node or a media model declares. */
export function pluginParamIssues(params: Readonly<Record<string, PluginParam>>): Finding[] {
  const entries = Object.entries(params)
  const findings = entries.flatMap(([name, param]) => [...paramFindings(name, param)])
  return entries.length > PLUGIN_MAX_PARAMS
    ? [['', `at most ${PLUGIN_MAX_PARAMS} settings`], ...findings]
    : findings
}

function* paramFindings(name: string, param: PluginParam): Generator<Finding> {
  const { type, default: initial, minimum = -Infinity, maximum = Infinity } = param
  if (isReservedName(name)) yield [`/${name}`, `${name} is a reserved name`]

  const options = param.options?.map(pluginParamOptionValue)
  if (type === 'select' && options && new Set(options).size < options.length) {
    yield [`/${name}/options`, 'has an option twice']
  }
  yield* selectFindings(`/${name}`, { type, options, default: initial })

  if (type !== 'number' && (param.minimum ?? param.maximum) !== undefined) {
    yield [`/${name}`, 'only a number has a minimum or maximum']
  }
  if (minimum > maximum) yield [`/${name}/minimum`, 'must not be more than the maximum']

  const expected = type === 'text' || type === 'select' ? 'string' : type
  if (initial !== undefined && typeof initial !== expected)
    yield [`/${name}/default`, `must be a ${expected}`]
  else if (typeof initial === 'number' && (initial < minimum || initial > maximum)) {
    yield [`/${name}/default`, 'must be within the minimum and maximum']
  }
}

/** Ties `options` to `type`, for settings and configuration fields alike. */
export function* selectFindings(
  path: string,
  {
    type,
    options,
    default: initial,
  }: { type: string; options?: string[]; default?: string | number | boolean },
): Generator<Finding> {
  if (type !== 'select') {
    if (options) yield [`${path}/options`, 'only a select has options']
  } else if (!options) yield [`${path}/options`, 'a select needs options']
  else if (initial !== undefined && !options.includes(String(initial))) {
    yield [`${path}/default`, 'must be one of the options']
  }
}
