import { expect, test } from 'vitest'
import { parseMcpServersJson } from './new-connections.ts'

const server = { command: 'npx', args: ['kit'] }

test.each([
  [{ mcpServers: { kit: server } }, 'kit'],
  [{ theme: 'dark', mcp: { inputs: [], servers: { kit: server } } }, 'kit'],
  [{ mcp: { kit: server } }, 'kit'],
  [{ mcp: server }, 'mcp'],
  [{ kit: server }, 'kit'],
])('the server of %j is "%s"', (settings, name) => {
  expect(parseMcpServersJson(JSON.stringify(settings))).toEqual([{ name, definition: server }])
})
