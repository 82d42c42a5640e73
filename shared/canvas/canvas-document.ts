import { documentValidator } from './canvas-validators.ts'
import type { CanvasDocument } from './schemas/canvas-document-schema.ts'

export const CANVAS_INDEX_FILE = 'canvas/index.json'

export function canvasDocumentPath(id: string): string {
  return `canvas/documents/${id}.md`
}

export function createCanvasDocument(title: string): CanvasDocument {
  return { id: crypto.randomUUID(), title, markdown: '' }
}

export function isCanvasDocument(value: unknown): value is CanvasDocument {
  return documentValidator.check(value)
}
