/*
 * Checks the two parts of a project type that lean on other parts of the manifest: `gameUse`,
 * which needs native code, and `ready`, which names a command and a panel. Each generator takes
 * one type, does nothing if its part is left out, and yields paths relative to that type.
 */
import type { ManifestProjectType } from '../contributions-schema.ts'
import type { Finding } from '../index.ts'
import type { PluginManifest } from '../schema.ts'
import { hasPanel, isNative, NEEDS_NATIVE } from './findings.ts'

export function* gameUseFindings(
  manifest: PluginManifest,
  { gameUse, preview }: ManifestProjectType,
): Generator<Finding> {
  if (!gameUse) return
  if (preview !== 'native') yield ['/gameUse', 'only a "native" type runs its game through its plugin']
  if (!isNative(manifest)) yield ['/gameUse', NEEDS_NATIVE]

  const { operations, input, maxFrame } = gameUse
  // An operation and its setting must come together, so both directions are tested, here and for
  // `captureFrame` below.
  const acts = operations.includes('act')
  if (acts && !input) yield ['/gameUse/input', 'act needs the input it takes']
  if (!acts && input) yield ['/gameUse/input', 'only act takes input']
  const capturesFrames = operations.includes('captureFrame')
  if (capturesFrames && !maxFrame)
    yield ['/gameUse/maxFrame', 'captureFrame needs the highest frame it can capture']
  // These are truth tests, so a `maxFrame` of 0 counts as left out.
  if (!capturesFrames && maxFrame) yield ['/gameUse/maxFrame', 'only captureFrame takes a frame']
}

export function* readyFindings(manifest: PluginManifest, { ready }: ManifestProjectType): Generator<Finding> {
  if (!ready) return
  // An unknown command leaves `run` undefined and gets the same message as one that isn't native
  // or takes input.
  const run = manifest.contributes?.commands?.find(({ id }) => id === ready.command)?.run
  if (!run || !('native' in run) || run.input)
    yield ['/ready/command', 'must name a native command without input']
  if (!hasPanel(manifest, ready.panel)) yield ['/ready/panel', `no panel named ${ready.panel}`]
}
