/*
 * Generates the listed nodes of one canvas board and answers with a line for each. The tool reads
 * the board once, turns the references between listed nodes into a wait map, and refuses a cycle
 * before anything starts. Independent nodes then start together, while a dependent one is held
 * until its sources have a job. Errors become outcomes instead of stopping the other nodes, and
 * the outcomes end as one result, or as an error when nothing was generated and nothing is still
 * coming.
 */
import Type from 'typebox'
import { canvasNodeSourceIds } from '#shared/canvas/canvas-chains.ts'
import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import { ownEntry } from '#shared/core/record.ts'
import type { CanvasGenerationJob, StartedJob } from '#shared/media/media-job.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { readProjectAssets } from '../../projects/asset-registry/index.ts'
import { defineTool, textResult } from '../tool-definition.ts'
import { runCanvasNode, StillGenerating } from './canvas-run.ts'
import type { MediaToolServices } from './index.ts'
import { assertNodeOn } from './make-media.ts'

const MAX_NODES = 8
const DESCRIPTION = [
  'Generate saved canvas media nodes with their current prompt, configured model and references.',
  "List nodes that don't depend on each other together to generate them at once; a node that uses another listed node's output starts after it.",
  'Use it for nodes whose generation model is available.',
  'A game-creation request includes its needed media unless the user narrows the scope; editing a prompt or reference alone does not request generation.',
  'It saves output into the project, updates the nodes and shares the canvas generation history.',
  'Add or change nodes with canvas_edit first.',
  'A node already generating is waited for; a node whose current output came from the same settings returns it without generating again unless regenerate is true.',
].join(' ')

/** `job` is absent when the node failed, and `text` is then the reason. */
interface Outcome {
  nodeId: string
  text: string
  job?: CanvasGenerationJob
  /** The wait was stopped, and the output still comes. */
  isComing?: boolean
}

/** For each listed node, the listed nodes whose output it uses. */
type Waits = ReadonlyMap<string, string[]>

export function generateCanvasMediaTool(project: ProjectRecord, { canvas, models }: MediaToolServices) {
  return defineTool({
    name: 'generate_canvas_media',
    label: 'Generate Canvas Media',
    description: DESCRIPTION,
    parameters: Type.Object({
      boardId: Type.String({ minLength: 1, maxLength: 100 }),
      nodeIds: Type.Array(Type.String({ minLength: 1, maxLength: 120 }), {
        minItems: 1,
        maxItems: MAX_NODES,
        uniqueItems: true,
      }),
      regenerate: Type.Optional(
        Type.Boolean({
          description:
            "Start a new paid generation even when a node's current output came from the same settings, for example when the user wants another variation.",
        }),
      ),
    }),
    async execute(_callId, { boardId, nodeIds, regenerate }, signal) {
      signal?.throwIfAborted()
      const nodes = new Map((await canvas.nodes(project.id, boardId)).map((node) => [node.id, node]))
      // Sources that aren't listed are dropped, so nothing waits for them, and so is the node's
      // own id, since a node would otherwise wait for itself. An id that isn't on the board gets
      // an empty list and still goes on to `runCanvasNode`.
      const waits = new Map(
        nodeIds.map((id) => [
          id,
          nodeReferences(nodes.get(id)).filter((source) => source !== id && nodeIds.includes(source)),
        ]),
      )
      // Must come before `runInOrder`: there, `run` is called for a source before the node's own
      // promise is stored, so two nodes that use each other would recurse without end.
      for (const id of nodeIds) refuseCycle(waits, id, [])

      const outcomes = await runInOrder(waits, async (nodeId) => {
        const node = nodes.get(nodeId)
        if (node) await assertNodeOn(models, node)
        const address = { projectId: project.id, boardId, nodeId }
        const { job, reused } = await runCanvasNode(canvas, address, { reuse: !regenerate }, signal)
        return { nodeId, job, text: successLine(nodeId, reused, await savedPaths(project, job)) }
      })
      // An abort is rethrown only when no output is still to come. Otherwise the summary has to
      // reach the agent, since it says which nodes go on generating.
      if (!outcomes.some(({ isComing }) => isComing)) signal?.throwIfAborted()
      return summary(outcomes)
    },
  })
}

/** The nodes whose files a node reads. Its prompt source is text, which this tool never generates. */
function nodeReferences(node: AssetCanvasNode | undefined) {
  if (!node) return []
  const promptSource = 'promptSource' in node.data ? node.data.promptSource : undefined
  return canvasNodeSourceIds(node).filter((id) => id !== promptSource?.nodeId)
}

/**
 * Walks the sources depth first, carrying the route so far. If X waits for A, A for B and B for A,
 * the route is X, A, B when A comes up again; slicing from A leaves X out, and the message reads A
 * → B → A.
 */
function refuseCycle(waits: Waits, id: string, path: string[]) {
  if (path.includes(id))
    throw new Error(`Nodes ${[...path.slice(path.indexOf(id)), id].join(' → ')} use each other's output`)
  for (const source of waits.get(id)!) refuseCycle(waits, source, [...path, id])
}

/** Generates each node once, as soon as the nodes that it waits for have succeeded. */
function runInOrder(waits: Waits, generate: (nodeId: string) => Promise<Outcome>) {
  const runs = new Map<string, Promise<Outcome>>()
  function run(nodeId: string) {
    // The stored promise lets two nodes share a source that runs once. Its `catch` turns a
    // rejection into an outcome, so `Promise.all` below waits for the other nodes even when one
    // fails.
    if (!runs.has(nodeId))
      runs.set(
        nodeId,
        afterSources(nodeId).catch((error: unknown) => ({
          nodeId,
          text: errorMessage(error),
          isComing: error instanceof StillGenerating,
        })),
      )
    return runs.get(nodeId)!
  }
  // The loop awaits sources one after another, but they don't generate one after another, since
  // `run` is called for all listed nodes at once below. A source that ends without a job stops
  // this node before `generate` is called.
  async function afterSources(nodeId: string): Promise<Outcome> {
    for (const source of waits.get(nodeId)!)
      if (!(await run(source)).job)
        throw new Error(`Not generated, because node ${source}, whose output it uses, failed`)
    return generate(nodeId)
  }
  return Promise.all([...waits.keys()].map(run))
}

/**
 * A file without an entry in the asset registry is left out, and a job without a run gives an
 * empty text.
 */
async function savedPaths({ workspacePath }: ProjectRecord, { run }: CanvasGenerationJob) {
  const { assets } = await readProjectAssets(workspacePath)
  const paths = run?.files.flatMap(({ assetId = '' }) => ownEntry(assets, assetId)?.path ?? [])
  return paths?.join(', ') ?? ''
}

function successLine(nodeId: string, reused: StartedJob['reused'], paths: string) {
  if (reused === 'output')
    return `Node ${nodeId} already has output from these settings, so nothing new was generated. Existing: ${paths}. Pass regenerate: true only when another variation is wanted.`
  if (reused === 'running')
    return `Node ${nodeId} was already generating, so this waited for that run instead of starting another. Saved: ${paths}.`
  return `Generated media for node ${nodeId}. Saved: ${paths}.`
}

function summary(outcomes: Outcome[]) {
  const canvasGenerations = outcomes.flatMap(({ job }) => job ?? [])
  // One success is enough for a result: with A generated and B failed, the answer holds A's line
  // and then B's reason. When every node failed, throwing makes the call itself fail with the
  // reasons.
  if (canvasGenerations.length === 0 && !outcomes.some(({ isComing }) => isComing)) {
    const reasons = outcomes.map(({ nodeId, text }) =>
      outcomes.length > 1 ? `Node ${nodeId}: ${text}` : text,
    )
    throw new Error(reasons.join('\n'))
  }
  const lines = outcomes.map(({ nodeId, text, job, isComing }) => {
    if (job) return text
    return isComing ? `Node ${nodeId}: ${text}` : `Node ${nodeId} failed: ${text}`
  })
  const closing = 'Inspect or play the relevant output to evaluate the actual result.'
  return textResult([...lines, closing].join('\n'), { canvasGenerations })
}
