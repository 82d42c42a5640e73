import { CanvasBoardChange, CanvasOpsRequest, CanvasView, NewCanvasBoard } from '#shared/canvas/api.ts'
import { isCanvasBoard } from '#shared/canvas/canvas-workspace.ts'
import { CANVAS_OPS_SCHEMA } from '#shared/canvas/schemas/canvas-ops-schema.ts'
import { compileValidator } from '#shared/canvas/schemas/compile-validator.ts'
import { asRecord } from '#shared/core/record.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import { CanvasError, MAX_CANVAS_FILE_BYTES } from '../../projects/canvas-files.ts'
import type { CanvasStore } from '../canvas-workspace/index.ts'
import type { CanvasGeneration } from '../generation/index.ts'
import { unlessKnown } from './known-revision.ts'

const opsValidator = compileValidator(CANVAS_OPS_SCHEMA)

interface BoardRouteServices {
  store: CanvasStore
  generation: Pick<CanvasGeneration, 'followNodes'>
}

export function boardRoutes(server: HttpServer, { store, generation }: BoardRouteServices) {
  route(
    server,
    'POST /projects/:projectId/canvas/boards',
    { body: NewCanvasBoard, status: 201 },
    ({ params, body }) => store.changeBoards(params.projectId, { type: 'create', name: body.name }),
  )
  route(
    server,
    'PATCH /projects/:projectId/canvas/boards/:boardId',
    { body: CanvasBoardChange },
    ({ params: { projectId, boardId }, body: { name, direction } }) =>
      store.changeBoards(
        projectId,
        direction ? { type: 'move', boardId, direction } : { type: 'rename', boardId, name: name! },
      ),
  )
  route(server, 'DELETE /projects/:projectId/canvas/boards/:boardId', ({ params: { projectId, boardId } }) =>
    store.changeBoards(projectId, { type: 'delete', boardId }),
  )

  route(server, 'GET /projects/:projectId/canvas/boards/:boardId', async ({ params, query }) => {
    const detail = await store.board(params.projectId, params.boardId)
    generation.followNodes(params.projectId, detail.board) // each change of the board is followed by a read
    return unlessKnown(detail, query)
  })
  route(
    server,
    'PUT /projects/:projectId/canvas/boards/:boardId',
    { bodyLimit: MAX_CANVAS_FILE_BYTES },
    ({ params, body }) => {
      const { board, revision } = asRecord(body)
      if (!isCanvasBoard(board) || board.id !== params.boardId || typeof revision !== 'string')
        throw new CanvasError('Invalid canvas board update')
      return store.saveBoard(params.projectId, board, revision)
    },
  )
  route(
    server,
    'POST /projects/:projectId/canvas/boards/:boardId/ops',
    { body: CanvasOpsRequest, bodyLimit: MAX_CANVAS_FILE_BYTES },
    async ({ params, body: { ops, batch } }) => {
      if (!opsValidator.check(ops)) throw new CanvasError('Invalid canvas operations')
      const { from, revision } = await store.applyOps(params.projectId, params.boardId, ops, batch)
      return { from, revision }
    },
  )
  route(
    server,
    'PUT /projects/:projectId/canvas/boards/:boardId/view',
    { body: CanvasView },
    ({ params, body }) => store.saveView(params.projectId, params.boardId, body),
  )
}
