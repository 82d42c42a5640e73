// Legacy: before beta.5.13.
import { isRecord } from '#shared/core/record.ts'
import { migrateLegacyAudioNodes } from '#shared/media/audio/audio-legacy.ts'
import { migrateNodeParams } from '../canvas-node-params.ts'
import { combineAssetCanvasPrompt } from '../generation-nodes.ts'
import { resolveContinuousActionPrompt } from './canvas-character-tools.ts'
import {
  CANVAS_IMAGE_PRESETS,
  canvasImagePresetPrompt,
  type CanvasImagePreset,
  type CanvasMaterialStyle,
} from './canvas-image-presets.ts'
import { migrateTemplateFields } from './canvas-template-fields.ts'
import {
  EFFECT_COLORS,
  EFFECT_RHYTHMS,
  effectLibraryPrompt,
  type EffectColor,
  type EffectRhythm,
} from './effect-library-prompt.ts'
import {
  migrateNodes,
  savedNodeId,
  savedNodes,
  withoutFields,
  type NodeMigration,
  type SavedNode,
} from './saved-nodes.ts'

/** Every preset node takes its own copy of the text it links to, so a small file could grow to gigabytes. */
const MAX_CONVERTED_PROMPT_BYTES = 32 * 1024 * 1024

/** The message is worded to follow a file's name. */
export class ConvertedPromptsTooLargeError extends Error {
  constructor() {
    super('file is too large')
  }
}

/** The text that a node gives its readers; `undefined` when it can't be read here. */
export type LinkedText = (nodeId: string) => string | undefined

interface PresetFields {
  presetId?: CanvasImagePreset
  promptExpanded?: boolean
  materialStyle?: CanvasMaterialStyle
  effectBasePrompt?: string
  effectColor?: EffectColor
  effectRhythm?: EffectRhythm
  actionDescription?: string
}
type PresetNode = SavedNode & { data: PresetFields & { prompt: string } }

const isText = (value: unknown) => typeof value === 'string'
const oneOf = (allowed: readonly unknown[]) => (value: unknown) => allowed.includes(value)

const PRESET_FIELDS: Record<keyof PresetFields, (value: unknown) => boolean> = {
  presetId: oneOf(CANVAS_IMAGE_PRESETS),
  promptExpanded: oneOf([true, false]),
  materialStyle: oneOf(['pixel', 'general']),
  effectBasePrompt: isText,
  effectColor: oneOf(Object.keys(EFFECT_COLORS)),
  effectRhythm: oneOf(Object.keys(EFFECT_RHYTHMS)),
  actionDescription: isText,
}

/**
 * All conversions, for drafts and pasted nodes; only text nodes give linked text here.
 * Throws `ConvertedPromptsTooLargeError`.
 */
export function migrateSavedNodes<Value>(value: Value): Value {
  const withParams = migrateNodeParams(migrateLegacyAudioNodes(value).value).value
  return migrateTemplateFields(migratePresetFields(withParams, textNodeText(withParams)).value).value
}

/**
 * Writes each preset node's full prompt into the node. `baked` lists those whose linked text became part of it.
 * Throws `ConvertedPromptsTooLargeError`.
 */
export function migratePresetFields<Value>(
  value: Value,
  linkedText: LinkedText,
): NodeMigration<Value> & { baked: string[] } {
  const baked: string[] = []
  const linkedTexts = new Map<string | undefined, string | undefined>()
  const encoder = new TextEncoder()
  let bytes = 0

  const migration = migrateNodes(value, (node) => {
    if (!presetNode(node)) return node
    const sourceId = wrappedNodeId(node)
    // Trimmed once per source: megabytes of white space would cost every node time without adding to `bytes`.
    if (sourceId !== undefined && !linkedTexts.has(sourceId))
      linkedTexts.set(sourceId, linkedText(sourceId)?.trim())
    const linked = linkedTexts.get(sourceId)

    const prompt = convertedPrompt(node, linked)
    bytes += encoder.encode(prompt).length
    if (bytes > MAX_CONVERTED_PROMPT_BYTES) throw new ConvertedPromptsTooLargeError()

    const data = withoutFields({ ...node.data, prompt }, ['promptSource', ...Object.keys(PRESET_FIELDS)])
    if (linked !== undefined) baked.push(savedNodeId(node))
    else if (node.data.promptSource !== undefined) data.promptSource = node.data.promptSource
    if (node.data.effectBasePrompt !== undefined) data.transparentBackground = true
    return { ...node, data }
  })
  return { ...migration, baked }
}

/** The nodes whose text the board's preset nodes wrap, once for each preset node. */
export function presetLinkedNodeIds(value: unknown): string[] {
  return savedNodes(value)
    .filter(presetNode)
    .flatMap((node) => wrappedNodeId(node) ?? [])
}

/** A `LinkedText` over the board's own text nodes. */
export function textNodeText(value: unknown): LinkedText {
  const texts = new Map<unknown, string>()
  for (const { id, type, data } of savedNodes(value)) {
    if (type === 'text' && typeof data.text === 'string') texts.set(id, data.text)
  }
  return (nodeId) => texts.get(nodeId)
}

function presetNode(node: SavedNode): node is PresetNode {
  const { type, data } = node
  if (type !== 'image' || typeof data.prompt !== 'string') return false
  const present = Object.entries(PRESET_FIELDS).filter(([name]) => Object.hasOwn(data, name))
  return (
    present.length > 0 && present.every(([name, isValid]) => data[name] === undefined || isValid(data[name]))
  )
}

/** Whether the preset was applied around the linked text and the node's own prompt together. */
function wrapsLinkedText({ presetId = 'free', promptExpanded, effectBasePrompt }: PresetFields) {
  return presetId !== 'free' && !promptExpanded && effectBasePrompt === undefined
}

function wrappedNodeId({ data }: PresetNode) {
  const nodeId = wrapsLinkedText(data) && isRecord(data.promptSource) ? data.promptSource.nodeId : undefined
  return typeof nodeId === 'string' ? nodeId : undefined
}

function convertedPrompt({ data }: PresetNode, linked: string | undefined) {
  const own = effectLibraryPrompt(data.effectBasePrompt, data.effectColor, data.effectRhythm, data.prompt)
  const text = combineAssetCanvasPrompt(linked, own)
  const action = data.presetId === 'continuous-sequence' && data.actionDescription?.trim()
  const subject = action ? resolveContinuousActionPrompt(text, action) : text
  if (!subject || !wrapsLinkedText(data)) return subject
  const referenceCount = Array.isArray(data.images) ? data.images.length : 0
  return canvasImagePresetPrompt(data.presetId, subject, data.materialStyle, referenceCount)
}
