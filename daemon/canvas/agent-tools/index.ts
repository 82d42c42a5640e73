/*
 * Offers an agent two tools for a project's canvas: one describes it as text, the other changes a
 * board with a list of edits. Reading goes straight to describeCanvas. An edit call settles on a
 * board, has canvasEditOps work out the change from the content the store hands over, and leaves
 * applying it to the store. Errors on that way pass through refuseEdits, which tells the agent to
 * correct its list only when the error is a known kind of refusal.
 */
import Type from 'typebox'
import { CanvasOpError } from '#shared/canvas/canvas-core/canvas-op-error.ts'
import type { CanvasBoard } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { Identifier } from '#shared/canvas/schemas/value-schemas.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { CanvasError } from '../../projects/canvas-files.ts'
import { ProjectAssetError } from '../../projects/errors.ts'
import { lastingPath } from '../../projects/project-manager/media.ts'
import { getWorkspaceMedia } from '../../projects/workspace/resolve.ts'
import { defineTool, textResult, type ToolDefinition } from '../../tools/tool-definition.ts'
import { registerCanvasAsset } from '../canvas-assets.ts'
import type { CanvasStore } from '../canvas-workspace/index.ts'
import { canvasEditOps } from './canvas-edit.ts'
import { describeCanvas, type CanvasToolServices } from './canvas-read.ts'
import { CANVAS_EDIT_SCHEMA, type CanvasEdit } from './edit-schema.ts'
import { CanvasEditError } from './working-copy.ts'

/**
 * Limits only the length, for both tools. Whether the board exists is found out later, so that the
 * error can name the boards there are.
 */
const BOARD_ID = { minLength: 1, maxLength: 100 }
const MAX_FULL_NODES = 40

const READ_DESCRIPTION =
  "Read the canvas in brief: its boards, documents and tables, and for each node its ID, type and title, what it is about, the file it made (its current version), whether it is generating, failed, or out of date because something it reads changed, and which nodes it reads. The answer ends with any problems in the canvas files. Pass boardId for all nodes of one board, and nodeIds for those nodes' full data before you change them with canvas_edit."

/**
 * The schema leaves `data` open, so this text is where the model learns which fields each node
 * type takes. A change to those fields has to be made here too.
 */
const EDIT_DESCRIPTION = [
  'Change one canvas board with a list of edits. They are applied together: all of them or, when one fails, none. Makes the canvas when there is none, and returns the IDs of the nodes it added.',
  "- add: a node of a type, with the data fields you set; the rest get their defaults, and a node without a position goes beside the others. Text nodes take data.text, or data.instruction for a model to write the text. Image, video, audio and model-3d nodes take data.prompt, data.model {provider,id} and data.params (inspect_media_models lists a model's settings). Background removal is an image node with data.backgroundRemoval true, an empty prompt, one image and a model from list_background_removal_models. Animate-3d nodes take data.actionIds and data.params.heightMeters. Asset and file nodes take path, a project file. Document nodes take data.documentId, or title and markdown for a new document. Table nodes take data.tableId. Group nodes take title or data.name. Plugin nodes take data.node (publisher/name:node) and data.params.",
  '- update: title, description, position, width/height (text, document, table and group nodes only), parentId, or data as a JSON Merge Patch (objects merge, null removes a key, lists are replaced).',
  '- remove: removes a node together with what other nodes read from it and its lines (edges). What was in a removed group stays.',
  '- group: puts nodes in a new group sized around them. connect and disconnect make node `to` read node `from` (or stop reading it), as its prompt text, reference image, source model or, with input, a plugin input.',
  "Edits don't generate. Generate nodes with generate_canvas_media and their IDs, or call a media tool, which places its own node.",
].join('\n')

/** `canvas_read` and `canvas_edit` for one project. A call that has started runs to its end. */
export function createCanvasTools(project: ProjectRecord, services: CanvasToolServices): ToolDefinition[] {
  const { store } = services
  return [
    defineTool({
      name: 'canvas_read',
      label: 'Read Canvas',
      description: READ_DESCRIPTION,
      parameters: Type.Object({
        boardId: Type.Optional(Type.String(BOARD_ID)),
        nodeIds: Type.Optional(
          Type.Array(Identifier, {
            minItems: 1,
            maxItems: MAX_FULL_NODES,
            uniqueItems: true,
            description: 'Nodes on boardId, or on the first board, to give in full.',
          }),
        ),
      }),
      async execute(_callId, selection, signal) {
        signal?.throwIfAborted()
        return textResult(await describeCanvas(project, services, selection), {})
      },
    }),
    defineTool({
      name: 'canvas_edit',
      label: 'Edit Canvas',
      description: EDIT_DESCRIPTION,
      parameters: Type.Object({
        boardId: Type.Optional(
          Type.String({ ...BOARD_ID, description: 'The board to edit; the first one when absent.' }),
        ),
        edits: CANVAS_EDIT_SCHEMA,
      }),
      async execute(_callId, { boardId: named, edits }, signal) {
        signal?.throwIfAborted()
        // A project without a canvas already gets a board from this lookup, so a first edit needs
        // no boardId. It runs before the `catch` below, so an error from it reaches the caller as
        // it is, without the advice to send the list again.
        const boardId = named ?? (await firstBoardId(store, project))
        const { board, added } = await applyEdits(store, project, { boardId, edits }).catch(refuseEdits)
        const summary = `Board ${boardId}: ${edits.length} ${edits.length === 1 ? 'edit' : 'edits'} applied.`
        return textResult([summary, ...added.map((id) => addedLine(board, id))].join('\n'), {
          boardId,
          added,
        })
      },
    }),
  ]
}

async function firstBoardId(store: CanvasStore, project: ProjectRecord) {
  const [first] = (await store.workspace(project.id)).boards
  if (!first) throw new CanvasError('The canvas has no board', 409)
  return first.id
}

/**
 * The callback works on the content that the store passes in, not on a board read earlier. `added`
 * is carried out through the closure, because applyOps is only asked for the board here. It is
 * assigned and not appended to, so it holds the ids of one run of the callback.
 */
async function applyEdits(
  store: CanvasStore,
  { id, workspacePath }: ProjectRecord,
  { boardId, edits }: { boardId: string; edits: CanvasEdit[] },
) {
  let added: string[] = []
  const { board } = await store.applyOps(id, boardId, async (content) => {
    const change = await canvasEditOps(content, edits, {
      record: (path) => recordMedia(workspacePath, path),
      lastingPath: (path) => lastingPath(workspacePath, path).catch(asEditError(path)),
    })
    added = change.added
    return change
  })
  return { board, added }
}

/**
 * The lookup comes first, so a path that can't be used fails before anything is recorded, and it
 * also gives the media type. A file that is recorded already keeps its asset id, so adding it
 * twice gives two nodes with the same asset.
 */
async function recordMedia(workspace: string, path: string) {
  const file = await getWorkspaceMedia(workspace, path).catch(asEditError(path))
  return { assetId: (await registerCanvasAsset(workspace, file)).id, mediaType: file.mediaType }
}

/**
 * Makes a handler for `catch` that puts the path before the reason, as in `none.png: File not
 * found`, so the agent can tell which edit of a long list to correct.
 */
function asEditError(path: string) {
  return (cause: unknown): never => {
    throw new CanvasEditError(`${path}: ${errorMessage(cause)}`, { cause })
  }
}

/**
 * Only these four kinds count as a refusal. Anything else is thrown on unchanged, since sending a
 * corrected list wouldn't help against it. The return type `never` lets the awaited result in
 * `execute` keep the type of applyEdits.
 */
function refuseEdits(cause: unknown): never {
  const refusals = [CanvasEditError, CanvasOpError, CanvasError, ProjectAssetError]
  if (!refusals.some((refusal) => cause instanceof refusal)) throw cause
  throw new Error(
    `No edit was applied: ${errorMessage(cause)}. Fix that edit and send the whole list again.`,
    {
      cause,
    },
  )
}

/**
 * A list may add a node and remove it again. Its id is then still among the added ones but not on
 * the saved board, which is why the lookup can come back empty.
 */
function addedLine({ nodes }: CanvasBoard, nodeId: string) {
  const node = nodes.find(({ id }) => id === nodeId)
  if (!node) return `Added ${nodeId} (removed again)`
  return `Added ${nodeId} (${node.type}${node.title ? ` "${node.title}"` : ''})`
}
