/*
 * Tests how tool calls and their results turn into the items a conversation shows: which server
 * and tool a call belongs to, which arguments appear, and what is read from output, details and
 * plans. Several cases sit exactly on a length limit, so changing a limit or a truncation notice
 * means changing their numbers too.
 */
import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { GODOT_PLUGIN_MCP_SERVER_ID, mcpToolInput, parseMcpToolIdentity } from '#shared/agent/mcp.ts'
import { toolArguments, toolOutput, toolPlan, toolThreadItem } from './tool-calls.ts'
import { boundToolOutput } from './tool-output.ts'

test.each([
  { args: { server: ' files ', tool: 'files_read' }, identity: { server: 'files', tool: 'read' } },
  { args: { tool: 'brivalto-godot_run' }, identity: { server: 'brivalto-godot', tool: 'run' } },
  { args: {}, identity: { tool: 'status' } },
  { args: { server: 'files' }, identity: { server: 'files', tool: 'list_tools' } },
  { args: { server: 'files', describe: 'files_read' }, identity: { server: 'files', tool: 'describe_read' } },
  { args: { search: 'x' }, identity: { tool: 'search_tools' } },
  { args: ['a'], identity: undefined },
])('a call of the proxy tool with $args is $identity', ({ args, identity }) => {
  expect(parseMcpToolIdentity('mcp', args)).toEqual(identity)
})

test('the Godot plugin is known by the hash of its id', () => {
  // Only the first 12 hexadecimal digits of the SHA-256 hash enter the id, so this recomputes the
  // constant from the plugin's name.
  const hash = createHash('sha256').update('brivalto/godot').digest('hex').slice(0, 12)
  expect(GODOT_PLUGIN_MCP_SERVER_ID).toBe(`plugin-${hash}-v2-godot`)
})

test.each([
  { args: { tool: 'x' }, input: undefined },
  { args: { tool: 'x', args: { a: 1 } }, input: { a: 1 } },
  { args: { connect: '', search: 'x' }, input: { connect: '', search: 'x' } },
  { args: [], input: undefined },
])('$args passes on $input', ({ args, input }) => {
  expect(mcpToolInput(args)).toEqual(input)
})

// The JSON around the text takes 11 characters: 1989 more make exactly 2000 and stay an object,
// while 1990 make 2001 and lose the closing brace to the cut.
test.each([
  { tool: 'bash', args: { command: 'ls', secret: 1 }, shown: { command: 'ls' } },
  { tool: 'bash', args: { other: 1 }, shown: undefined },
  { tool: 'write', args: { path: 'a', content: 'long' }, shown: { path: 'a' } },
  { tool: 'read', args: ['a'], shown: ['a'] },
  { tool: 'custom', args: { text: 'x'.repeat(1989) }, shown: { text: 'x'.repeat(1989) } },
  {
    tool: 'custom',
    args: { text: 'x'.repeat(1990) },
    shown: `{"text":"${'x'.repeat(1990)}"\n... arguments truncated ...`,
  },
])('$tool shows its arguments', ({ tool, args, shown }) => {
  expect(toolArguments(tool, args)).toEqual(shown)
})

test('a call becomes one of its server once its arguments are known', () => {
  // Without arguments the proxy tool can't be tied to a server yet, so the same call first appears
  // as a plain tool call.
  const call = { turnId: 't', id: 't:tool:0', toolCallId: 'c', toolName: 'mcp', status: 'preparing' as const }
  expect(toolThreadItem(call)).toMatchObject({ type: 'dynamicToolCall', tool: 'mcp' })
  const args = toolArguments('mcp', { server: 'files', tool: 'read', args: { path: 'a' } })
  expect(toolThreadItem({ ...call, args })).toMatchObject({
    type: 'mcpToolCall',
    server: 'files',
    tool: 'read',
    arguments: { path: 'a' },
  })
})

test('long output keeps its beginning and its end, and is cut only once', () => {
  const result = (length: number) => ({ content: [{ type: 'text', text: 'x'.repeat(length) }] })
  expect(toolOutput(result(12_000))).toEqual({ output: 'x'.repeat(12_000) })
  const cut = toolOutput(result(12_001))
  expect(cut).toEqual({
    output: `${'x'.repeat(6000)}\n\n... output truncated ...\n\n${'x'.repeat(6000)}`,
    truncated: true,
  })
  // The cut text is longer than 12,000 characters because of its marker, yet a second pass must
  // recognise it and leave it alone.
  expect(boundToolOutput(cut.output ?? '')).toBe(cut.output)
  // Feeding the shortened text back in must keep the `truncated` flag, although nothing more is
  // removed.
  expect(toolOutput({ content: cut.output })).toEqual(cut)
  expect(toolOutput(result(12_001), true)).toEqual({ output: 'x'.repeat(12_001) })
})

test('shows what a tool tells in its details, when it reads', () => {
  const details = {
    exitCode: 2,
    artifact: { type: 'image', path: 'a.png', mediaType: 'image/png', extra: 1 },
    webSearch: { provider: 'exa', providerName: 'Exa', fallbackFrom: 'other' },
    lineChanges: { added: 1, removed: 0 },
  }
  // Unlisted fields and an unknown fallback provider vanish without costing the rest, and empty
  // content gives no `output`.
  expect(toolOutput({ content: [], details })).toEqual({
    exitCode: 2,
    artifact: { type: 'image', path: 'a.png', mediaType: 'image/png' },
    webSearch: { provider: 'exa', providerName: 'Exa' },
    lineChanges: { added: 1, removed: 0 },
  })
  // GIF is not an accepted image type, so no artifact appears; with no `content` either, the
  // result is shown as text.
  expect(
    toolOutput({ details: { artifact: { type: 'image', path: 'a.gif', mediaType: 'image/gif' } } }),
  ).toEqual({
    output: expect.any(String),
  })
})

test('one malformed step makes it no plan', () => {
  const plan = (status: string) => ({
    details: {
      plan: {
        steps: [
          { step: ' Draw ', status: 'pending' },
          { step: 'Play', status },
        ],
      },
    },
  })
  expect(toolPlan(plan('completed'))).toEqual({
    steps: [
      { step: ' Draw ', status: 'pending' },
      { step: 'Play', status: 'completed' },
    ],
  })
  // The first step is still valid here, yet the plan is refused as a whole.
  expect(toolPlan(plan('done'))).toBeUndefined()
})
