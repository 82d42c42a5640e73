// An oxlint plugin. Its one rule keeps each program's folders in layers; `.oxlintrc.json` lists them.
import { dirname, join, relative, sep } from 'node:path'

const root = dirname(import.meta.dirname)

interface Context {
  filename: string
  /** For each program its folders from the top down: a folder imports only those after it. */
  options: [Record<string, string[]>]
  report(problem: { node: unknown; message: string }): void
}

function checkLayers(context: Context) {
  const [program = '', folder = '', ...rest] = relative(root, context.filename).split(sep)
  const layers = context.options[0][program]
  if (!layers || rest.length === 0) return {}

  const check = ({ source }: { source?: { value?: unknown } | null }) => {
    if (typeof source?.value !== 'string' || !source.value.startsWith('.')) return
    const [imported = ''] = relative(
      join(root, program),
      join(dirname(context.filename), source.value),
    ).split(sep)
    if (!layers.includes(imported) || layers.indexOf(imported) >= layers.indexOf(folder)) return
    const message = `${program}/${folder}/ may not import ${program}/${imported}/. Pass it in, or move it down.`
    context.report({ node: source, message })
  }
  return {
    Program(node: unknown) {
      if (!layers.includes(folder))
        context.report({ node, message: `Add "${folder}" to the layers in .oxlintrc.json.` })
    },
    ImportDeclaration: check,
    ImportExpression: check,
    ExportNamedDeclaration: check,
    ExportAllDeclaration: check,
  }
}

export default {
  meta: { name: 'brivalto' },
  rules: { layers: { meta: { schema: [{ type: 'object' }] }, create: checkLayers } },
}
