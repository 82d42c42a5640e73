/*
 * Keeps the texts that accompany the boards, documents and tables in a canvas folder: JSON schemas
 * that describe the file formats, and Markdown guides for whoever edits them. `contractFiles`
 * builds the texts in memory, while `ensureCanvasContract` compares each with the file on disk and
 * writes it where they differ. A schema is replaced whole, but an existing guide has only known
 * older lines swapped. `createCanvas` runs the second function on an empty staging folder and
 * `removeUntouchedCanvas` compares a canvas with the output of the first, so for a new folder both
 * must yield identical bytes.
 */
import { CANVAS_BOARD_SCHEMA } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { CANVAS_INDEX_SCHEMA } from '#shared/canvas/schemas/canvas-index-schema.ts'
import { CANVAS_TABLE_SCHEMA } from '#shared/canvas/schemas/canvas-table-schema.ts'
import {
  formatCanvasJson,
  readCanvasFile,
  removeCanvasFile,
  writeCanvasFile,
} from '../../projects/canvas-files.ts'

/**
 * Each key is the file's name relative to the canvas folder, used both to write the file and to
 * compare it. Dropping an entry here does not delete the file from existing canvases; that takes
 * an explicit removal, as `ensureCanvasContract` does for the layout schema.
 */
const SCHEMAS = {
  'schemas/index.schema.json': CANVAS_INDEX_SCHEMA,
  'schemas/board.schema.json': CANVAS_BOARD_SCHEMA,
  'schemas/table.schema.json': CANVAS_TABLE_SCHEMA,
}

const CANVAS_TOOLS =
  "These files are the project's Design and Asset Canvas. Read the canvas with `canvas_read` and change boards with `canvas_edit`: they fill in IDs, defaults and layout, keep references whole and check each change, and the editor shows the change at once. Don't write board files by hand."
const PARAMS_INSTRUCTIONS =
  "- A generation or text node keeps what it asks its model for in data.params: the settings of its kind, such as an image node's resolution and aspectRatio, beside any settings its model declares (`inspect_media_models` lists them)."
const BACKGROUND_REMOVAL_INSTRUCTIONS =
  "- Background removal is an image node with data.backgroundRemoval:true, an empty prompt, exactly one image reference and a model from `list_background_removal_models`. Keep its required data.params resolution and aspectRatio, though processing ignores them: it keeps the source's dimensions and colours. Add no promptSource or image preset. Generate it through `generate_canvas_media`, so that it runs as a job that the editor shares. It is separate from a cutout that an AI redraws from a prompt."
const MODEL_3D_INSTRUCTIONS =
  '- A model-3d node makes a GLB. Its data.operation is image (from data.images), text (from the prompt), retexture or remesh (of data.source, a model). Its data.params targetPolycount, texture and pbr must fit the model; `inspect_media_models` with media 3d gives the range. An animate-3d node rigs data.source (a model-3d node or a GLB asset) and bakes the moves of data.actionIds. These belong to the provider and rig version; `inspect_media_models` with media animation lists them.'
/**
 * Shared by the README and `LEGACY_LINES`, so that an upgraded guide gets the same row as a new
 * one. It has no line break of its own: the template supplies one, and the legacy pair adds one.
 */
const BOARD_FILE_ROW =
  '| boards/<id>.json | Node IDs, positions, text/document/table/group sizes, optional titles/descriptions, content and references; a node without a position is placed automatically |'

/**
 * Written whole only where `AGENTS.md` is missing. Rewording it therefore changes new canvases
 * alone; to reach guides already on disk, the old line also needs a pair in `LEGACY_LINES`.
 */
const CANVAS_INSTRUCTIONS = `# Canvas workspace

${CANVAS_TOOLS}

- \`index.json\` lists the boards, the documents, optional tables and the main document. Documents are Markdown in \`documents/<id>.md\`: read and edit their bodies as files, and add a new one with \`canvas_edit\`. Tables are \`tables/<id>.json\`: keep row and column IDs stable, and match each cell to its column's type.
- Give nodes meaningful titles. A description explains the role that a node is meant to play; don't describe image pixels you haven't seen as verified facts.
- For game work, let node titles and descriptions tell reference mockups from production assets. Record in the design document how each production asset is to be used in play. A reference mockup does not fulfil those requirements.
- To judge how an image looks, open its actual file with \`read\`. A name, description or generation prompt is no proof of what an image shows.
${PARAMS_INSTRUCTIONS}
${BACKGROUND_REMOVAL_INSTRUCTIONS}
- The canvas can't retry or resume a failed or cancelled media job. Calling \`generate_canvas_media\` again for that node starts new work and pays again, even when the provider finished and charged for the earlier task. When the outcome of a paid task is uncertain, tell the user instead of replacing it with a new call.
- An audio node makes speech, sound effects or music; its model decides which. A model whose capabilities set readsText speaks the prompt word for word, one that sets requiresVoice needs a voiceId from its provider's voice list, and the others follow the prompt as a description. Options that a model does not advertise are ignored. Generation metadata is saved beside the audio. Keep provider credentials out of canvas files: choose a model by provider/id, with only the options that its capabilities advertise.
${MODEL_3D_INSTRUCTIONS}
- A file node points at any other project file by its project-relative path (data.path), such as a source file, font, archive or editor project. With directory: true it points at a folder whose structure matters, such as an asset pack. Files and folders imported on the canvas live under \`.brivalto/media/files/\`. Read them in place; to use one in the game, copy it into the game's own files, as you would any media. Update the node's path when you move its file.
- Editing a prompt or adding a reference does not by itself call for generation. A request to create a game includes the media it needs, unless the user narrows the scope. Call \`generate_canvas_media\` with the boardId and nodeIds to generate the nodes you added or changed; it uses their settings and the shared generation history. Media tools such as \`generate_image\` place their own node instead, or make a new version of the nodeId they are given.
- A plugin node (type "plugin") runs the code of a project's plugin: data.node names it as publisher/name:node, data.params holds its settings, data.inputs maps each input ID to node or asset references, and its output is data.assetId or data.text. Leave data.node unchanged, and generate the node with \`generate_canvas_media\` like other generation nodes.
- An editor-context block names the current board and the selected nodes. Read them before you change them, and preserve the user's other changes.
`

const CANVAS_README = `# Canvas workspace

The canvas edits ordinary project files: documents are Markdown, and media files are files of the project like any other. Brivalto keeps the media that it generates or copies in under \`.brivalto/media/\`. Other files imported on the canvas are stored beside that media, under \`files/\`, and shown as file nodes.

| File | Content |
| --- | --- |
| index.json | Board IDs/names, document and table IDs/titles, and mainDocumentId |
${BOARD_FILE_ROW}
| documents/<id>.md | Canonical document body |
| tables/<id>.json | Typed columns and rows with stable IDs; cells keyed by column ID |
| schemas/ | Exact persisted file contracts |

\`AGENTS.md\` holds the editing conventions. Asset IDs and their project-relative paths are recorded in \`.brivalto/assets.json\`. Markdown image links are relative to the document file. Node IDs need only be unique within their board; asset, document and table IDs are shared across the canvas workspace.
`

/**
 * Kept apart from the schemas because the two are updated differently: people may add to a guide,
 * so its current text has to be merged, not overwritten.
 */
const GUIDES = { 'AGENTS.md': CANVAS_INSTRUCTIONS, 'README.md': CANVAS_README }

/** The files that `ensureCanvasContract` writes into a new canvas, with their texts. */
export function contractFiles(): [name: string, text: string][] {
  // Uses the same formatter as `ensureCanvasContract`. Formatting the schemas differently in one
  // place would make a fresh canvas look edited to `removeUntouchedCanvas`.
  const schemas = Object.entries(SCHEMAS).map(([name, schema]): [string, string] => [
    name,
    formatCanvasJson(schema),
  ])
  // Three schemas and two guides make five pairs. `removeUntouchedCanvas` adds the index and one
  // board, and so expects exactly seven files; one extra file in the folder means that the canvas
  // is kept.
  return [...schemas, ...Object.entries(GUIDES)]
}

/** Lines that earlier releases generated, each with what replaces it. Legacy: before beta.5.14. */
const LEGACY_LINES: [older: string, current: string][] = [
  [
    '| boards/<id>.json | Node IDs, optional titles/descriptions, content and references |\n',
    `${BOARD_FILE_ROW}\n`,
  ],
  [
    '| editor/<id>.json | Positions, text/document/table node dimensions and canvas viewport; missing node positions are filled automatically |\n',
    '',
  ],
  ['- Read README.md and schemas/ before changing a contract. Run canvas_check after editing.\n', ''],
]

/** Brings the published schemas and the two guides up to date. What a person added to a guide stays. */
export async function ensureCanvasContract(workspace: string): Promise<void> {
  // The callback ignores the text on disk, so a schema edited by hand goes back to the published
  // one, and a missing schema is created.
  for (const [name, schema] of Object.entries(SCHEMAS))
    await updateFile(workspace, name, () => formatCanvasJson(schema))
  await removeCanvasFile(workspace, 'schemas/layout.schema.json') // of boards of version 1; goes with `LEGACY_LINES`
  // Tests for `undefined`, not for an empty text: a missing guide is written whole, whereas one
  // that a person emptied stays empty, as no legacy line matches in it.
  for (const [name, whole] of Object.entries(GUIDES))
    await updateFile(workspace, name, (text) => (text === undefined ? whole : withCurrentLines(text)))
}

/**
 * `update` receives `undefined` when the file is missing, and must return the complete new text,
 * not just the changed part.
 */
async function updateFile(workspace: string, name: string, update: (text: string | undefined) => string) {
  const current = await readCanvasFile(workspace, name)
  const text = update(current)
  // Running the update again on a current canvas writes nothing, so the files don't show up as
  // changed. A missing file always gets written, since `undefined` never equals a string.
  if (text !== current) await writeCanvasFile(workspace, name, text)
}

function withCurrentLines(guide: string) {
  // The pairs apply in order, each to the result of the one before, and a string pattern replaces
  // only its first match. Take a README with the old boards row followed by the editor row: the
  // first pair swaps the boards row, and the second removes the other together with its line
  // break, so no blank line splits the table. A line that a person reworded no longer matches and
  // stays. In a new pair, avoid `$` sequences such as `$&` in the replacement, which `replace`
  // expands, and an older text that the current guide still contains, or the next run would alter
  // it.
  return LEGACY_LINES.reduce((text, [older, current]) => text.replace(older, current), guide)
}
