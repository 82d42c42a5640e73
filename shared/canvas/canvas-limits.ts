// Kept apart from `schemas/`, so that the interface can read a limit without loading TypeBox.

/** The id of a board, document, table, column or row. */
export const CANVAS_ID_PATTERN = /^[a-zA-Z0-9_-]{1,100}$/

export const MAX_CANVAS_BOARDS = 100
export const MAX_CANVAS_DOCUMENTS = 200
export const MAX_CANVAS_TABLES = 200
export const MAX_CANVAS_NAME_LENGTH = 120
export const MAX_CANVAS_TITLE_LENGTH = 200

export const MAX_ASSET_CANVAS_NODES = 2000
export const MAX_ASSET_CANVAS_EDGES = 8000
export const MAX_TEXT_NODE_REFERENCES = 14
export const MAX_CANVAS_OPS = 500

export const MAX_TABLE_COLUMNS = 100
export const MAX_TABLE_ROWS = 1000
export const MAX_TABLE_CELL_LENGTH = 10_000
/** As comma- or tab-separated text. */
export const MAX_TABLE_TEXT_LENGTH = 4 * 1024 * 1024

/** Every canvas length limit counts code points, as JSON Schema does. A lone surrogate counts as one. */
export function codePointLength(text: string): number {
  let length = 0
  for (let index = 0; index < text.length; length++) index += text.codePointAt(index)! > 0xffff ? 2 : 1
  return length
}
