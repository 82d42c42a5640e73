/*
 * Runs the proxy between a real curl process and local ports, then checks the request parser by
 * itself on raw bytes. The first test keeps one proxy through a refused, an off-line and an
 * on-line attempt, so each step relies on the switch as the step before left it.
 */
import { execFile } from 'node:child_process'
import { createServer } from 'node:http'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import { availablePort, closeServer, listen } from '../../daemon/core/http/loopback.ts'
import { socksDestination, SwitchableProxy } from './playtest-network.ts'

test('curl gets through while the switch is on line, and is told of a refused connection', async () => {
  // Large enough to need many socket reads, so the length check at the end would notice a relay
  // that closes before it has passed on the rest.
  const body = 'x'.repeat(900_000)
  const server = createServer((_, response) => response.setHeader('connection', 'close').end(body))
  const site = await listen(server, 0)
  const proxy = new SwitchableProxy()
  const port = await proxy.listen()
  onTestFinished(() => proxy.close())
  onTestFinished(() => closeServer(server))
  const curl = async (url: string) =>
    (
      await promisify(execFile)('curl', ['-sS', '--socks5', `127.0.0.1:${port}`, url], {
        env: { PATH: process.env.PATH },
      })
    ).stdout

  await expect(curl(`http://127.0.0.1:${await availablePort()}`)).rejects.toThrow(/SOCKS5.*\(5\)/)
  proxy.setOnline(false)
  await expect(curl(site)).rejects.toThrow('curl:')
  proxy.setOnline(true)
  expect((await curl(site)).length).toBe(body.length)
})

// In the first row, type 3 announces a name of 2 bytes, and the port is 20 * 256 + 53 = 5173. The
// third row asks for command 2 rather than 1, and the last lacks the second byte of its port.
test.each([
  { bytes: [5, 1, 0, 3, 2, 104, 105, 20, 53], destination: { host: 'hi', port: 5173 } },
  {
    bytes: [5, 1, 0, 4, ...Array<number>(15).fill(0), 1, 0, 80],
    destination: { host: '0:0:0:0:0:0:0:1', port: 80 },
  },
  { bytes: [5, 2, 0, 1, 127, 0, 0, 1, 0, 80], destination: undefined },
  { bytes: [5, 1, 0, 1, 127, 0, 0, 1, 0], destination: undefined },
])('$bytes leads to $destination', ({ bytes, destination }) => {
  expect(socksDestination(Buffer.from(bytes))).toEqual(destination)
})
