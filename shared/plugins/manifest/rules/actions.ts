/*
 * Checks tools, hooks and commands against the rest of the same manifest, such as its panels, its
 * other commands and its native entrypoint. A finding is a path with a message, and the generators
 * yield it without stopping the checks that follow. `toolFindings` covers its lists itself, so its
 * paths start at `/tools` or `/hooks`. `commandFindings` takes one command, and its caller must
 * put that command's position before the paths.
 */
import { panelStateIssue } from '../../plugin-panel-state.ts'
import type { ManifestCommand } from '../contributions-schema.ts'
import { AGENT_TOOL_NAME_MAX, agentToolName, type Finding } from '../index.ts'
import type { PluginManifest } from '../schema.ts'
import { eachItem, hasPanel, isNative, NEEDS_NATIVE, whenFindings } from './findings.ts'

/** Tools, and hooks, which need native code as tools do. The paths are relative to `contributes`. */
export function* toolFindings(manifest: PluginManifest): Generator<Finding> {
  const { tools = [], hooks } = manifest.contributes ?? {}
  yield* eachItem('/tools', tools, function* ({ name }, earlier) {
    // The later of two is reported: for the names a, b, a the finding is at `/tools/2/name`.
    if (earlier.some((tool) => tool.name === name)) yield ['/name', `duplicate tool ${name}`]
  })
  // One tool without a panel is enough for this, and the finding is on the whole list.
  if (!isNative(manifest) && tools.some(({ panel }) => !panel)) {
    yield ['/tools', 'tools run in the native entrypoint unless they name the panel that answers them']
  }
  if (!isNative(manifest) && hooks) yield ['/hooks', 'hooks run in the native entrypoint']
  yield* eachItem('/tools', tools, function* ({ name }) {
    // The limit is on the joined name, so a tool name that fits one plugin id can be too long for
    // another.
    if (agentToolName(manifest.id, name).length > AGENT_TOOL_NAME_MAX) {
      yield ['/name', `with the plugin id it must fit in ${AGENT_TOOL_NAME_MAX} characters`]
    }
  })
  yield* eachItem('/tools', tools, function* ({ panel }) {
    if (panel && !hasPanel(manifest, panel)) yield ['/panel', `no panel ${panel}`]
  })
}

export function* commandFindings(
  manifest: PluginManifest,
  { run, slots, slash }: ManifestCommand,
  earlier: ManifestCommand[],
): Generator<Finding> {
  yield* runFindings(manifest, run)
  yield* eachItem('/slots', slots, function* (placement) {
    yield* whenFindings(placement)
    // Ends the rule for this slot only; `eachItem` goes on to the next one.
    if (placement.slot !== 'panel.toolbar') return
    if (!manifest.contributes?.panels) yield ['/slot', 'panel.toolbar needs a panel']
    if ('native' in run && run.input) yield ['/slot', 'a toolbar button has no input to give this command']
  })
  // Commands that set no slash name can't clash here.
  if (slash && earlier.some((command) => command.slash === slash)) {
    yield ['/slash', `duplicate slash command ${slash}`]
  }
}

function* runFindings(manifest: PluginManifest, run: ManifestCommand['run']): Generator<Finding> {
  if ('tool' in run && !manifest.contributes?.tools?.some(({ name }) => name === run.tool)) {
    yield ['/run/tool', `no tool named ${run.tool}`]
  }
  if ('native' in run && !isNative(manifest)) yield ['/run/native', NEEDS_NATIVE]
  // What follows is for commands that open a panel, which are the ones whose `state` is checked.
  if (!('openPanel' in run)) return
  if (!hasPanel(manifest, run.openPanel)) yield ['/run/openPanel', `no panel named ${run.openPanel}`]
  const stateIssue = run.state !== undefined && panelStateIssue(run.state)
  if (stateIssue) yield ['/run/state', stateIssue]
}
