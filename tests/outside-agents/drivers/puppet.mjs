// A tool that relays its standard streams to the test. The line "!exit <last words>" ends it.
import { connect } from 'node:net'
import { createInterface } from 'node:readline'

const [socketPath, ...args] = process.argv.slice(2)
const socket = connect(socketPath)
socket.write(`${JSON.stringify({ args, env: process.env })}\n`)
process.stdin.pipe(socket)
for await (const line of createInterface({ input: socket })) {
  if (line.startsWith('!exit ')) process.stderr.write(line.slice('!exit '.length), () => process.exit(3))
  else console.log(line)
}
