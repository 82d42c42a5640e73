import Type from 'typebox'
import { MAX_CANVAS_OPS } from '../canvas-limits.ts'
import type { AssetCanvasEdge, AssetCanvasNode } from './asset-canvas-schema.ts'
import { closed, Identifier } from './value-schemas.ts'

// What is added needs only an id here: the board is validated after the whole list is applied.
const Added = Type.Object({ id: Identifier })
const index = Type.Optional(Type.Integer({ minimum: 0 }))
const Patch = Type.Unsafe<Record<string, unknown>>({ type: 'object' })

// Fastify strips unknown members while it tries a branch, so `update-node` must precede `remove-node`.
const CanvasOp = Type.Union([
  Type.Object({ op: Type.Literal('add-node'), node: Type.Unsafe<AssetCanvasNode>(Added), index }, closed),
  Type.Object({ op: Type.Literal('update-node'), id: Identifier, patch: Patch }, closed),
  Type.Object({ op: Type.Literal('remove-node'), id: Identifier }, closed),
  Type.Object({ op: Type.Literal('add-edge'), edge: Type.Unsafe<AssetCanvasEdge>(Added), index }, closed),
  Type.Object({ op: Type.Literal('remove-edge'), id: Identifier }, closed),
])
export type CanvasOp = Type.Static<typeof CanvasOp>

export const CANVAS_OPS_SCHEMA = Type.Array(CanvasOp, { minItems: 1, maxItems: MAX_CANVAS_OPS })
