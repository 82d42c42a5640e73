import { CanvasTitle, DocumentImage, MainDocumentChoice } from '#shared/canvas/api.ts'
import { isCanvasDocument } from '#shared/canvas/canvas-document.ts'
import { isCanvasTable } from '#shared/canvas/canvas-table/index.ts'
import { isCanvasId } from '#shared/canvas/canvas-workspace.ts'
import { asRecord } from '#shared/core/record.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import { CanvasError, MAX_CANVAS_FILE_BYTES } from '../../projects/canvas-files.ts'
import { MAX_DOCUMENT_BYTES } from '../canvas-workspace/files.ts'
import type { CanvasStore } from '../canvas-workspace/index.ts'

/** Documents and tables. Saves have no route schema: Fastify would drop unknown members instead of refusing them. */
export function documentRoutes(server: HttpServer, store: CanvasStore) {
  route(
    server,
    'GET /projects/:projectId/canvas',
    async ({ params, query }) => (await store.read(params.projectId, namedDocument(query))) ?? null,
  )
  route(
    server,
    'PUT /projects/:projectId/canvas',
    { bodyLimit: MAX_DOCUMENT_BYTES },
    ({ params, query, body }) => {
      const { document, revision } = asRecord(body)
      if (!isCanvasDocument(document) || typeof revision !== 'string')
        throw new CanvasError('Invalid canvas document update')
      return store.save(params.projectId, { document, revision }, namedDocument(query))
    },
  )
  route(
    server,
    'POST /projects/:projectId/canvas/documents',
    { body: CanvasTitle, status: 201 },
    ({ params, body }) => store.createDocument(params.projectId, body.title),
  )
  route(
    server,
    'POST /projects/:projectId/canvas/documents/:documentId/images',
    { body: DocumentImage },
    ({ params, body }) => store.insertAsset(params.projectId, params.documentId, body.assetId),
  )
  route(
    server,
    'PUT /projects/:projectId/canvas/main-document',
    { body: MainDocumentChoice },
    ({ params, body }) => store.setMainDocument(params.projectId, body.documentId),
  )

  route(
    server,
    'POST /projects/:projectId/canvas/tables',
    { body: CanvasTitle, status: 201 },
    ({ params, body }) => store.createTable(params.projectId, body.title),
  )
  route(server, 'GET /projects/:projectId/canvas/tables/:tableId', ({ params }) =>
    store.table(params.projectId, params.tableId),
  )
  route(
    server,
    'PUT /projects/:projectId/canvas/tables/:tableId',
    { bodyLimit: MAX_CANVAS_FILE_BYTES },
    ({ params, body }) => {
      const { table, revision } = asRecord(body)
      if (!isCanvasTable(table) || table.id !== params.tableId || typeof revision !== 'string')
        throw new CanvasError('Invalid canvas table update')
      return store.saveTable(params.projectId, table, revision)
    },
  )
}

function namedDocument(query: unknown) {
  const { documentId } = asRecord(query)
  if (documentId === undefined || isCanvasId(documentId)) return documentId
  throw new CanvasError('Invalid document ID')
}
