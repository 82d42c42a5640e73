import { fileURLToPath } from 'node:url'
import { normalizePath, type Plugin } from 'vite'

const VALIDATORS = normalizePath(
  fileURLToPath(new URL('../shared/canvas/canvas-validators.ts', import.meta.url)),
)

/** Ajv's generated code requires these two CommonJS helpers; ours do the same. */
const RUNTIME = {
  'require("ajv/dist/runtime/ucs2length").default': 'codePointLength',
  'require("ajv/dist/runtime/equal").default': 'sameJson',
}

/**
 * The page's content security policy forbids compiling code, so this replaces the canvas validators with
 * checkers generated from the same schemas. The page then loads neither Ajv nor TypeBox for them.
 */
export function canvasCheckers(): Plugin {
  return {
    name: 'canvas-checkers',
    load: {
      filter: { id: /canvas-validators\.ts$/ },
      handler: (id) => (id === VALIDATORS ? generate() : null),
    },
  }
}

// Vite watches what its configuration imports, so in development a changed schema restarts the server.
async function generate() {
  const [{ Ajv }, { default: standalone }, { AJV_OPTIONS }, validators] = await Promise.all([
    import('ajv'),
    import('ajv/dist/standalone/index.js'),
    import('../shared/canvas/schemas/compile-validator.ts'),
    import('../shared/canvas/canvas-validators.ts'),
  ])
  // Each checker has a scope of its own, marked pure, so that the bundler drops those the page never calls.
  const checkers = Object.entries(validators).map(([name, { schema }]) => {
    const ajv = new Ajv({ ...AJV_OPTIONS, code: { source: true } })
    let code = standalone.default(ajv, ajv.compile(schema))
    for (const [helper, ours] of Object.entries(RUNTIME)) code = code.replaceAll(helper, ours)
    if (code.includes('require('))
      throw new Error(`${name} needs a helper of Ajv that the page doesn't have.`)
    return `export const ${name} = /* @__PURE__ */ (() => {
      const module = {};
      ${code};
      return generatedValidator(module.exports)
    })()`
  })
  return [
    "import { sameJson } from '../core/same-json.ts'",
    "import { codePointLength } from './canvas-limits.ts'",
    "import { generatedValidator } from './schema-validator.ts'",
    ...checkers,
  ].join('\n')
}
