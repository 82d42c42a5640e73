/*
 * Finds what is wrong with a workspace's canvas files and puts it into words, for the whole canvas
 * or for one file. The whole check starts at the index, since that names the documents, tables and
 * boards to read, and stops there if it can't be read. Failed reads become entries in one shared
 * list, so one broken file doesn't hide the problems of the next. Boards come last: their nodes
 * are compared with the index's lists and with assets looked up through the registry, which the
 * media type rules then consult.
 */
import type { CanvasAsset } from '#shared/canvas/api.ts'
import { canvasNodeAssetIds } from '#shared/canvas/canvas-assets.ts'
import { CANVAS_INDEX_FILE, canvasDocumentPath } from '#shared/canvas/canvas-document.ts'
import { canvasTablePath } from '#shared/canvas/canvas-table/index.ts'
import { canvasBoardPath } from '#shared/canvas/canvas-workspace.ts'
import { resolveAssetCanvasAssetId } from '#shared/canvas/generation-nodes.ts'
import type { AssetCanvasNode, CanvasReference } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { CanvasIndex } from '#shared/canvas/schemas/canvas-index-schema.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import type { ProjectAssets } from '#shared/projects/project-assets.ts'
import { ASSET_METADATA_FILE } from '#shared/projects/project-layout.ts'
import { readProjectAssets } from '../../projects/asset-registry/index.ts'
import { readCanvasFile } from '../../projects/canvas-files.ts'
import { resolveWorkspaceEntry } from '../../projects/workspace/resolve.ts'
import { canvasAssetCatalog } from '../canvas-assets.ts'
import { REFERENCE_IMAGE_TYPES } from '../canvas-text-references.ts'
import { inspectCanvasBoard } from '../canvas-workspace/board-loader.ts'
import {
  layoutFile,
  readCanvasIndex,
  readListedDocument,
  readListedTable,
} from '../canvas-workspace/files.ts'

export interface CanvasProblem {
  /** From the workspace's root. */
  file: string
  message: string
}

/** The problems of the whole canvas that an agent should know of. Mends nothing, takes no lock and never fails. */
export async function checkCanvasWorkspace(
  workspace: string,
): Promise<{ ok: boolean; issues: CanvasProblem[] }> {
  // A new instance for each call, so neither issues nor looked-up assets carry over from an
  // earlier check.
  const check = new CanvasCheck(workspace)
  await check.run()
  return { ok: check.issues.length === 0, issues: check.issues }
}

/**
 * Pairs a path with the read that rejects when the file is bad. Group 1 is the id for that read:
 * `canvas/boards/main.json` gives `main`. The index pattern captures the word `index` merely to
 * have a non-empty group, as the others do.
 */
const FILE_CHECKS: [name: RegExp, check: (workspace: string, id: string) => Promise<unknown>][] = [
  [/^canvas\/(index)\.json$/, readCanvasIndex],
  [/^canvas\/boards\/(.+)\.json$/, inspectCanvasBoard],
  [/^canvas\/tables\/(.+)\.json$/, (workspace, id) => readListedTable(workspace, { id })],
]

/** Why the canvas can't show a file that was written by hand. Returns `undefined` when it can, and for all other files. */
export async function canvasFileProblem(workspace: string, file: string): Promise<string | undefined> {
  for (const [name, check] of FILE_CHECKS) {
    // A path that doesn't match leaves `id` undefined, and the next pattern is tried.
    const [, id] = name.exec(file) ?? []
    // What the read resolves to is dropped: here a file has a problem only if its read rejects.
    if (id) return check(workspace, id).then(() => undefined, errorMessage)
  }
  return undefined
}

/**
 * The state of one run. `issues` keeps the order of the checks, and a second `run` would add the
 * same issues again.
 */
class CanvasCheck {
  readonly issues: CanvasProblem[] = []
  #workspace: string
  /** The assets looked up so far; `undefined` for one whose file can't be used. */
  #assets = new Map<string, CanvasAsset | undefined>()

  constructor(workspace: string) {
    this.#workspace = workspace
  }

  async run() {
    const workspace = this.#workspace
    // A missing index and an unreadable one are both reported, with different texts, and both end
    // the run.
    const index = await this.#guarded(
      CANVAS_INDEX_FILE,
      readCanvasIndex(workspace),
      'No canvas workspace exists. Create index.json and the files it references.',
    )
    if (!index) return

    // If the registry can't be read, that is reported once here. The boards then skip the asset
    // lookups, and the media type rules find no asset to object to.
    const registry = await this.#guarded(ASSET_METADATA_FILE, readProjectAssets(workspace))
    // The values are dropped, since the read itself is the check. Documents, and tables after
    // them, are read one at a time, which keeps the issues in the index's order.
    for (const entry of index.documents)
      await this.#guarded(canvasDocumentPath(entry.id), readListedDocument(workspace, entry))
    for (const entry of index.tables ?? [])
      await this.#guarded(canvasTablePath(entry.id), readListedTable(workspace, entry))
    for (const { id } of index.boards) await this.#checkBoard(id, index, registry)
  }

  async #checkBoard(id: string, index: CanvasIndex, registry: ProjectAssets | undefined) {
    const file = canvasBoardPath(id)
    const report = (messages: string[]) => messages.forEach((message) => this.issues.push({ file, message }))
    const inspection = await this.#guarded(
      file,
      inspectCanvasBoard(this.#workspace, id),
      'Board file is missing',
    )
    // Without a readable board there are no nodes to judge, and the reason is already in `issues`.
    if (!inspection) return

    const { nodes } = inspection.detail.board
    report(inspection.issues)
    // A board still shown through its legacy view isn't told that its layout file is left over.
    if (!inspection.legacyView) await this.#checkLeftoverLayout(id)
    report(unlistedContent(nodes, index))
    report(await missingFiles(this.#workspace, nodes))
    // Must come before the media type rules below, which look in `#assets` and take an asset that
    // isn't there as nothing to judge.
    if (registry) await this.#lookUpAssets(file, nodes, registry)
    const assetOf = (assetId: string | undefined) => (assetId ? this.#assets.get(assetId) : undefined)
    // What a plugin node takes and makes is for its plugin to judge, when the node runs.
    for (const node of nodes.filter(({ type }) => type !== 'plugin'))
      report([...wrongOutput(node, assetOf), ...wrongReferences(node, nodes, assetOf)])
  }

  /** Legacy: before beta.5.13. */
  async #checkLeftoverLayout(id: string) {
    const name = layoutFile(id)
    // `undefined` stands for no such file. A failed read becomes an empty string instead, so a
    // layout file that exists but can't be read is still reported.
    if ((await readCanvasFile(this.#workspace, name).catch(() => '')) === undefined) return
    this.issues.push({
      file: `canvas/${name}`,
      message: `No longer read: set each node's position, and width/height for text, document, table and group nodes, in ${canvasBoardPath(id)}`,
    })
  }

  async #lookUpAssets(file: string, nodes: AssetCanvasNode[], registry: ProjectAssets) {
    for (const id of canvasNodeAssetIds(nodes)) {
      // Looks at own keys only, so an id such as `constructor` isn't found on the prototype. An
      // unrecorded asset is reported again for another board that uses it, because the issue names
      // the board file.
      if (!Object.hasOwn(registry.assets, id)) {
        this.issues.push({ file, message: `Asset ${id} is not recorded in ${ASSET_METADATA_FILE}` })
      } else if (!this.#assets.has(id)) {
        const lookUp = canvasAssetCatalog(this.#workspace, registry, [id])
        // A failed lookup is stored too, as `undefined`. Together with the `has` test above, this
        // keeps a second board from repeating the lookup and its issue.
        this.#assets.set(id, (await this.#guarded(`${ASSET_METADATA_FILE} /assets/${id}`, lookUp))?.[0])
      }
    }
  }

  /** A read that fails, or that finds nothing where there must be something, is a problem of that file. */
  async #guarded<T>(file: string, read: Promise<T>, whenMissing?: string): Promise<T | undefined> {
    try {
      const value = await read
      // Without `whenMissing`, an `undefined` result passes silently.
      if (value === undefined && whenMissing) this.issues.push({ file, message: whenMissing })
      return value
    } catch (error) {
      this.issues.push({ file, message: errorMessage(error) })
      return undefined
    }
  }
}

/**
 * Compares with the index's lists, not with the files on disk. A document node n1 that shows d1,
 * with d1 absent from the index, gives `Node n1: unknown document d1`.
 */
function unlistedContent(nodes: AssetCanvasNode[], { documents, tables = [] }: CanvasIndex) {
  const isListed = (entries: { id: string }[], wanted: string) => entries.some(({ id }) => id === wanted)
  return [
    ...nodes
      .filter((node) => node.type === 'document')
      .filter(({ data }) => !isListed(documents, data.documentId))
      .map(({ id, data }) => `Node ${id}: unknown document ${data.documentId}`),
    ...nodes
      .filter((node) => node.type === 'table')
      .filter(({ data }) => !isListed(tables, data.tableId))
      .map(({ id, data }) => `Node ${id}: unknown table ${data.tableId}`),
  ]
}

async function missingFiles(workspace: string, nodes: AssetCanvasNode[]) {
  // Each check settles to a list of no or one message instead of rejecting, so one bad path
  // doesn't hide the others, and the messages keep the order of the nodes.
  const checks = nodes
    .filter((node) => node.type === 'file')
    .map(({ id, data: { path } }) =>
      resolveWorkspaceEntry(workspace, path).then(
        () => [],
        (error: unknown) => [`Node ${id}: file ${path}: ${errorMessage(error)}`],
      ),
    )
  return (await Promise.all(checks)).flat()
}

type AssetOf = (assetId: string | undefined) => CanvasAsset | undefined

function wrongOutput({ id, type, data }: AssetCanvasNode, assetOf: AssetOf) {
  const output = 'assetId' in data ? assetOf(data.assetId) : undefined
  // The two 3D node types make media of type `model`; for the others the node type serves as the
  // media type. An animate-3d node whose output is an image gives `output asset must be model,
  // found image`.
  const made = type === 'model-3d' || type === 'animate-3d' ? 'model' : type
  const expected = type === 'asset' ? data.mediaType : made
  // Nodes without an output, or whose asset wasn't found, have nothing to compare.
  if (!output || output.mediaType === expected) return []
  return [`Node ${id}: output asset must be ${expected}, found ${output.mediaType}`]
}

function wrongReferences(node: AssetCanvasNode, nodes: AssetCanvasNode[], assetOf: AssetOf) {
  return mediaInputs(node).flatMap(({ reference, accepts }) => {
    // A reference is first resolved to an asset id with the help of the board's nodes. One that
    // leads to no known asset passes, so a source without an output isn't called a wrong type.
    const asset = assetOf(resolveAssetCanvasAssetId(nodes, reference))
    if (!asset || accepts(asset)) return []
    return [`Node ${node.id}: reference ${asset.id} has unsupported media type ${asset.contentType}`]
  })
}

type Accepts = (asset: CanvasAsset) => boolean

const isGlb: Accepts = ({ contentType }) => contentType === 'model/gltf-binary'
/**
 * Goes by the broad media type, whereas `isPicture` below wants one of the listed content types.
 */
const isImage: Accepts = ({ mediaType }) => mediaType === 'image'
const isPicture: Accepts = ({ contentType }) => REFERENCE_IMAGE_TYPES.includes(contentType)
const isStillPicture: Accepts = (asset) => isPicture(asset) && asset.contentType !== 'image/gif'

/** The media references of a node, each with what it may stand for. */
function mediaInputs({ type, data }: AssetCanvasNode) {
  // Takes one reference, a list or nothing. Wrapping and then flattening makes a list of all
  // three: `a` gives [a], [a, b] stays [a, b], and `undefined` gives [].
  const each = (references: CanvasReference | CanvasReference[] | undefined, accepts: Accepts) =>
    [references ?? []].flat().map((reference) => ({ reference, accepts }))
  // The rules per node type; types that aren't named here have no references checked.
  switch (type) {
    case 'model-3d':
      return [...each(data.images, isStillPicture), ...each(data.source, isGlb)]
    case 'animate-3d':
      return each(data.source, isGlb)
    case 'image':
      return each(data.images, isPicture)
    case 'video':
      return each(data.references, isImage)
    case 'text':
    case 'document':
      return each(data.references, isPicture)
    default:
      return []
  }
}
