// Legacy: before beta.5.13.
import { createAssetCanvasDocument } from '#shared/canvas/asset-canvas.ts'
import { migrateNodeParams } from '#shared/canvas/canvas-node-params.ts'
import { layoutValidator } from '#shared/canvas/canvas-validators.ts'
import { fitCanvasLayout } from '#shared/canvas/canvas-workspace.ts'
import {
  ConvertedPromptsTooLargeError,
  migratePresetFields,
  presetLinkedNodeIds,
  textNodeText,
} from '#shared/canvas/legacy/canvas-preset-fields.ts'
import { migrateTemplateFields } from '#shared/canvas/legacy/canvas-template-fields.ts'
import { savedNodes } from '#shared/canvas/legacy/saved-nodes.ts'
import type { AssetCanvasEditorLayout } from '#shared/canvas/schemas/editor-layout-schema.ts'
import { isRecord } from '#shared/core/record.ts'
import { migrateLegacyAudioNodes } from '#shared/media/audio/audio-legacy.ts'
import { placedNode } from '../../projects/canvas-boards.ts'
import { canvasFileError, parseCanvasJson, readCanvasFile } from '../../projects/canvas-files.ts'
import { boardFile, layoutFile, readCanvasDocument } from './files.ts'

const OLDER_AUDIO =
  'saved in an older audio shape. It opens as type "audio" with its text in prompt, without audioReferences, audioReferenceSerial or subtitles, and with any legacy Seed Audio reference moved to its current provider. Save it that way.'
const LOOSE_SETTINGS = 'settings saved at the top of data. They open in data.params; save them there.'
const PRESET = 'saved with preset settings. It opens with them written into its prompt; save it that way.'
const PRESET_WITH_LINK =
  'saved with preset settings. It opens with them written into its prompt, which now also holds the text it linked to, and without promptSource; save it that way.'
const TEMPLATE_FIELDS =
  'saved with fields from an Asset preset or Home template (sourceInput, exampleImage, quickReskinMode, pixelStyle, a guide instruction or examplePrompt). It opens as an ordinary node without them; a filled upload slot opens as an asset node, an empty one as an empty text note, and nodes that read an empty slot no longer reference it. Save it that way.'

/** Every preset node's prompt takes in its document, so more than this would pass the cap on converted prompts anyway. */
const MAX_LINKED_CHARACTERS = 32 * 1024 * 1024

/** Brings a parsed, unchecked board file up to date. `alsoRead` is what the board's revision covers beside its file. */
export async function convertOlderBoard(workspace: string, id: string, json: unknown) {
  const legacy = isRecord(json) && json.version === 1 ? await readLegacyLayout(workspace, id) : undefined
  try {
    const documents = await presetLinkedDocuments(workspace, json)
    return {
      ...convertNodes(legacy ? withLegacyLayout(json, legacy.layout) : json, documents),
      legacyView: legacy && { viewport: legacy.layout.viewport, fitView: legacy.layout.fitView },
      alsoRead: [legacy?.text ?? '', ...(documents.size > 0 ? [[...documents]] : [])],
    }
  } catch (error) {
    throw error instanceof ConvertedPromptsTooLargeError
      ? canvasFileError(boardFile(id), error.message)
      : error
  }
}

async function readLegacyLayout(workspace: string, id: string) {
  const name = layoutFile(id)
  const text = await readCanvasFile(workspace, name)
  if (text === undefined) return { text, layout: createAssetCanvasDocument().editorLayout }
  return { text, layout: parseCanvasJson(text, name, layoutValidator) }
}

/** The Markdown of the documents that preset nodes link to, by the id of the document node. */
async function presetLinkedDocuments(workspace: string, json: unknown) {
  const byNode = new Map<string, string>()
  const linked = new Set(presetLinkedNodeIds(json))
  if (linked.size === 0) return byNode

  const nodes = new Map(savedNodes(json).map((node) => [node.id, node]))
  const byDocument = new Map<string, string | undefined>()
  let characters = 0
  for (const nodeId of linked) {
    const node = nodes.get(nodeId)
    const documentId = node?.type === 'document' && node.data.documentId
    if (typeof documentId !== 'string') continue
    if (!byDocument.has(documentId)) {
      // The node keeps its link when the document can't be read.
      const detail = await readCanvasDocument(workspace, documentId).catch(() => undefined)
      byDocument.set(documentId, detail?.document.markdown)
    }
    const markdown = byDocument.get(documentId)
    if (markdown === undefined) continue
    characters += markdown.length
    if (characters > MAX_LINKED_CHARACTERS) throw new ConvertedPromptsTooLargeError()
    byNode.set(nodeId, markdown)
  }
  return byNode
}

/** A board of version 1 as one of version 2. A malformed one is left for the schema to refuse. */
function withLegacyLayout(json: unknown, layout: AssetCanvasEditorLayout): unknown {
  if (!isRecord(json) || !Array.isArray(json.nodes) || !json.nodes.every(hasId)) return json
  const entries = fitCanvasLayout(json.nodes, layout).nodes
  return { ...json, version: 2, nodes: json.nodes.map((node) => placedNode(node, entries[node.id]!)) }
}

function hasId(node: unknown): node is { id: string } {
  return isRecord(node) && typeof node.id === 'string'
}

function convertNodes(json: unknown, documents: ReadonlyMap<string, string>) {
  const audio = migrateLegacyAudioNodes(json)
  const params = migrateNodeParams(audio.value)
  const textOf = textNodeText(params.value)
  const presets = migratePresetFields(params.value, (nodeId) => textOf(nodeId) ?? documents.get(nodeId))
  const templates = migrateTemplateFields(presets.value)

  const audioNodes = new Set(audio.migrated)
  const baked = new Set(presets.baked)
  const issues = [
    ...audio.migrated.map((id) => `Node ${id}: ${OLDER_AUDIO}`),
    ...params.migrated.filter((id) => !audioNodes.has(id)).map((id) => `Node ${id}: ${LOOSE_SETTINGS}`),
    ...presets.migrated.map((id) => `Node ${id}: ${baked.has(id) ? PRESET_WITH_LINK : PRESET}`),
    ...templates.migrated.map((id) => `Node ${id}: ${TEMPLATE_FIELDS}`),
  ]
  return { value: templates.value, issues }
}
