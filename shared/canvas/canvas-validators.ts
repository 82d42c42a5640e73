// The page may not compile code, so the interface's build replaces this module with checkers generated
// from the same schemas (`scripts/canvas-checkers.ts`). Export nothing but validators from here.
import { ASSET_CANVAS_SCHEMA, CANVAS_BOARD_SCHEMA } from './schemas/asset-canvas-schema.ts'
import { GAME_DESIGN_SCHEMA } from './schemas/canvas-document-schema.ts'
import { CANVAS_INDEX_SCHEMA } from './schemas/canvas-index-schema.ts'
import { CANVAS_TABLE_SCHEMA } from './schemas/canvas-table-schema.ts'
import { compileValidator } from './schemas/compile-validator.ts'
import { ASSET_CANVAS_EDITOR_LAYOUT_SCHEMA } from './schemas/editor-layout-schema.ts'

export const boardContentValidator = compileValidator(ASSET_CANVAS_SCHEMA)
export const boardFileValidator = compileValidator(CANVAS_BOARD_SCHEMA)
export const layoutValidator = compileValidator(ASSET_CANVAS_EDITOR_LAYOUT_SCHEMA)
export const indexValidator = compileValidator(CANVAS_INDEX_SCHEMA)
export const documentValidator = compileValidator(GAME_DESIGN_SCHEMA)
export const tableValidator = compileValidator(CANVAS_TABLE_SCHEMA)
