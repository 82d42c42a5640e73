/*
 * Checks that bad input is turned down before the driver sees it. The driver counts as available,
 * so the refusals come from the input checks alone.
 */
import { expect, test, vi } from 'vitest'
import { createBrowserUseTool } from './browser-tools.ts'

const INVALID = 'Invalid browser operation or actions'
const act = (action: object) => ({ operation: 'act', tabId: 'a', actions: [action] })

// The first row fits the schema and fails the later tab rule. The others fail the schema.
test.each([
  [{ operation: 'read' }, 'tabId is required for this operation'],
  [act({ type: 'wait', milliseconds: 5001 }), INVALID],
  [act({ type: 'type', target: { x: 1, y: 1 }, text: '' }), INVALID],
  [{ operation: 'tabs', projectId: 'another' }, INVALID],
])('%j is refused before anything is sent', async (input, refusal) => {
  const request = vi.fn()
  const tool = createBrowserUseTool('game', { available: true, request })
  await expect(tool.execute('call', input, undefined, undefined, undefined as never)).rejects.toThrow(refusal)
  expect(request).not.toHaveBeenCalled()
})
