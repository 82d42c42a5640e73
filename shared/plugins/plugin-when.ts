// The language in which a manifest says where a command or a panel shows. No plugin code runs to decide that.

export const WHEN_NAMES = [
  'project.type',
  'panel.focused',
  'selection.kind',
  'selection.count',
  'preview.status',
  'platform',
] as const
export const WHEN_MAX_CHARS = 300
/**
 * Each "!" and each "(" adds one level. Level 20 still parses and level 21 is refused, which
 * bounds the recursion of the parsers.
 */
export const WHEN_MAX_DEPTH = 20

type Value = string | number | boolean | undefined

export interface WhenContext {
  /**
   * A name without a value here reads as `undefined`, which is false by itself and unequal to
   * every literal.
   */
  values: Partial<Record<(typeof WHEN_NAMES)[number], Value>>
  /** The ids of the plugins that are on where the entry would show. */
  plugins?: ReadonlySet<string>
}

export type CompiledWhen =
  | { ok: true; evaluate: (context: WhenContext) => boolean }
  | { ok: false; error: string }

/** An entry without an expression always shows; one whose expression doesn't compile never does. */
export function matchesWhen(expression: string | undefined, context: WhenContext): boolean {
  if (expression === undefined) return true
  const compiled = compileWhen(expression)
  return compiled.ok && compiled.evaluate(context)
}

/**
 * Splits the text into tokens, then turns them into nested closures, so `evaluate` can run many
 * times without parsing again. Empty text doesn't compile, because `parsePrimary` finds no token.
 */
export function compileWhen(text: string): CompiledWhen {
  if (text.length > WHEN_MAX_CHARS) return { ok: false, error: `longer than ${WHEN_MAX_CHARS} characters` }
  try {
    const tokens = tokenize(text)
    const expression = parseOr(tokens, 0)
    // The parsers share and empty one array, so whatever is left is text that no rule could take,
    // such as the second "==" in "1 == 1 == 1".
    if (tokens.length > 0) throw new WhenError('has extra text at the end')
    // A lone name or literal gives its raw value, so this turns 0 and `undefined` into false.
    return { ok: true, evaluate: (context) => Boolean(expression(context)) }
  } catch (error) {
    if (error instanceof WhenError) return { ok: false, error: error.message }
    throw error
  }
}

class WhenError extends Error {}

type Token = { kind: 'operator' | 'name'; value: string } | { kind: 'literal'; value: string | number }
type Expression = (context: WhenContext) => Value

/**
 * Two-character operators come before "!", so "!=" isn't read as "!". The sticky flag makes
 * matching stop at the first gap instead of skipping over it, which `tokenize` relies on.
 */
const TOKEN = /\s*(?:(\|\||&&|==|!=|[!()])|('[^'\\]*'|"[^"\\]*")|(-?\d+(?:\.\d+)?)|([A-Za-z][A-Za-z.]*))/gy

function tokenize(text: string): Token[] {
  const matches = [...text.matchAll(TOKEN)]
  // The matches touch each other from the start, so their total length is where reading stopped:
  // "platform = 1" stops after 8 characters and reports text at 9.
  const end = matches.reduce((length, [match]) => length + match.length, 0)
  if (text.slice(end).trim() !== '') throw new WhenError(`unexpected text at ${end + 1}`)
  return matches.map(([, operator, quoted, number, name]) => {
    if (operator) return { kind: 'operator', value: operator }
    if (name) return { kind: 'name', value: name }
    return { kind: 'literal', value: quoted ? quoted.slice(1, -1) : Number(number) }
  })
}

// Each parser removes from the front of `tokens` what it has read.

function parseOr(tokens: Token[], depth: number): Expression {
  // `parseAnd` reads each operand whole, so "&&" binds tighter than "||": "true || true && false"
  // is true.
  const operands = [parseAnd(tokens, depth)]
  while (take(tokens, '||')) operands.push(parseAnd(tokens, depth))
  return operands.length === 1 ? operands[0]! : (context) => operands.some((operand) => operand(context))
}

function parseAnd(tokens: Token[], depth: number): Expression {
  const operands = [parseNot(tokens, depth)]
  while (take(tokens, '&&')) operands.push(parseNot(tokens, depth))
  return operands.length === 1 ? operands[0]! : (context) => operands.every((operand) => operand(context))
}

function parseNot(tokens: Token[], depth: number): Expression {
  if (depth > WHEN_MAX_DEPTH) throw new WhenError('nested too deeply')
  // "!" takes a whole comparison, so "!1 == 2" means "!(1 == 2)" and is true.
  if (!take(tokens, '!')) return parseComparison(tokens, depth)
  const operand = parseNot(tokens, depth + 1)
  return (context) => !operand(context)
}

function parseComparison(tokens: Token[], depth: number): Expression {
  const left = parsePrimary(tokens, depth)
  const wantsEqual = take(tokens, '==')
  if (!wantsEqual && !take(tokens, '!=')) return left
  const right = parsePrimary(tokens, depth)
  // Strict, without conversion: the number 2 isn't equal to '2'. For "!=", `wantsEqual` is false,
  // so the result is true when the sides differ.
  return (context) => (left(context) === right(context)) === wantsEqual
}

function parsePrimary(tokens: Token[], depth: number): Expression {
  const token = tokens.shift()
  if (!token) throw new WhenError('ends too soon')
  if (token.kind === 'literal') return () => token.value
  if (token.kind === 'name') return parseName(token.value, tokens)
  if (token.value !== '(') throw new WhenError(`unexpected ${token.value}`)
  const inner = parseOr(tokens, depth + 1)
  expect(tokens, ')')
  return inner
}

function parseName(name: string, tokens: Token[]): Expression {
  if (name === 'true' || name === 'false') return () => name === 'true'
  if (name === 'project.plugin') return parsePluginQuestion(tokens)
  const known = WHEN_NAMES.find((each) => each === name)
  if (!known) throw new WhenError(`unknown name ${name}`)
  return ({ values }) => values[known]
}

function parsePluginQuestion(tokens: Token[]): Expression {
  expect(tokens, '(')
  const token = tokens.shift()
  // `false` for a missing token or another kind, and a number for a numeric literal; neither is a
  // string, so both are refused.
  const id = token?.kind === 'literal' && token.value
  if (typeof id !== 'string') throw new WhenError('project.plugin takes a plugin id')
  expect(tokens, ')')
  return ({ plugins }) => plugins?.has(id) ?? false
}

function take(tokens: Token[], operator: string) {
  const isNext = tokens[0]?.kind === 'operator' && tokens[0].value === operator
  if (isNext) tokens.shift()
  return isNext
}

function expect(tokens: Token[], operator: string) {
  if (!take(tokens, operator)) throw new WhenError(`expected ${operator}`)
}
