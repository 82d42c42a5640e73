/*
 * Measures the service on a large board: opening it, changing one node, and the time until an edit
 * made outside reaches the event stream. Reading, parsing and rewriting the same file in this
 * process is the reference for the first two. The board goes straight to its file, and the
 * requests then go over HTTP. The event stream is opened only after the requests have been timed,
 * so reading it does not add to them.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { writeFileAtomic } from '../daemon/core/files/atomic-file.ts'
import { canvasBoardContent } from '../daemon/projects/canvas-boards.ts'
import { formatCanvasJson } from '../daemon/projects/canvas-files.ts'
import { longChainBoard } from '../tests/support/canvas/canvas-boards.ts'
import { canvasFolder } from '../tests/support/canvas/canvas-store.ts'
import type { Bench } from './run.ts'
import { startBenchService } from './support/bench-service.ts'
import { median } from './support/timing.ts'

const RUNS = 21
/** Longer than a batch of the watch, so that each edit is measured alone. */
const QUIET_TIME = 250

/** The real service over HTTP, on a board of 2,000 nodes and 8,000 edges. */
const bench: Bench = async () => {
  await using service = await startBenchService()
  const { send } = service

  const project = (await (await send('/projects', { name: 'Bench' })).json()) as ProjectRecord
  const canvas = `/projects/${project.id}/canvas`
  const folder = canvasFolder(project.workspacePath)
  await folder.writeBoard([])
  const board = longChainBoard()
  const file = folder.path(`boards/${board.id}.json`)
  const text = formatCanvasJson(canvasBoardContent(board))
  await writeFile(file, text)

  // In turns, so that a busy moment of the machine meets all three alike.
  const times = { rewrite: [] as number[], open: [] as number[], operation: [] as number[] }
  for (let x = 1; x <= RUNS; x++) {
    // `x` is different in each run, so an operation never repeats the position that the one before
    // it set.
    const ops = [{ op: 'update-node', id: 'n1000', patch: { position: { x } } }]
    await time(times.rewrite, async () =>
      writeFileAtomic(file, formatCanvasJson(JSON.parse(await readFile(file, 'utf8')))),
    )
    // Reads the whole body, so that the time includes the transfer and not just the headers.
    await time(times.open, async () => (await send(`${canvas}/boards/${board.id}`)).arrayBuffer())
    await time(times.operation, async () => (await send(`${canvas}/boards/${board.id}/ops`, { ops })).json())
  }

  const frames = (await send(`${canvas}/events`)).body!.pipeThrough(new TextDecoderStream()).getReader()
  // Reads on until a piece of the stream mentions a board, and drops what comes before it. If the
  // stream ends, `value` is undefined and the loop throws instead of waiting for ever.
  const hearBoard = async () => {
    while (!(await frames.read()).value!.includes('"board"'));
  }
  // Takes the first board message out of the stream. Left there, it would end the first timing at
  // once.
  await hearBoard()
  const edits: number[] = []
  for (let run = 0; run < 9; run++) {
    await delay(QUIET_TIME)
    await writeFile(file, text)
    // The clock starts when the file is written, so the time for writing 2,000 nodes is not part
    // of the result.
    await time(edits, hearBoard)
  }
  await frames.cancel()

  const beside = { reference: median(times.rewrite), referenceName: 'read, parse, rewrite' }
  return [
    { what: 'Opening a board of 2,000 nodes and 8,000 edges', ours: median(times.open), ...beside, limit: 3 },
    { what: 'One operation on that board', ours: median(times.operation), ...beside, limit: 5 },
    { what: 'An outside edit reaches the stream', ours: median(edits), limit: 150 },
  ]
}
export default bench

/**
 * Adds a time only when the work succeeds. An error goes to the caller and ends the benchmark.
 */
async function time(times: number[], work: () => Promise<unknown>) {
  const start = performance.now()
  await work()
  times.push(performance.now() - start)
}
