import { parseJson } from '#shared/core/parse-json.ts'
import { MAX_LINE_BYTES } from '../../core/processes/line-reader.ts'

export const TOO_LARGE = `OpenCode sent a message larger than ${MAX_LINE_BYTES / 2 ** 20} MiB.`

/** The JSON values of a server-sent event stream. A frame without one is skipped. */
export async function* readEvents(chunks: AsyncIterable<string> | Iterable<string>): AsyncGenerator {
  // Only new text is searched for the separator, so a large frame is read in linear time.
  let frame = ''
  let frameBytes = 0
  let heldLineFeed = ''
  for await (const chunk of chunks) {
    const pieces = (heldLineFeed + chunk).split('\n\n')
    const rest = pieces.pop()!
    for (const piece of pieces) {
      const event = parseJson(dataOf(frame + piece))
      frame = ''
      frameBytes = 0
      if (event !== undefined) yield event
    }
    heldLineFeed = rest.endsWith('\n') ? '\n' : '' // it may be the first half of a separator
    frame += heldLineFeed ? rest.slice(0, -1) : rest
    frameBytes += Buffer.byteLength(rest)
    if (frameBytes > MAX_LINE_BYTES) throw new Error(TOO_LARGE)
  }
}

function dataOf(frame: string): string {
  return frame
    .split('\n')
    .filter((line) => line.startsWith('data:'))
    .map((line) => line.slice('data:'.length).trimStart())
    .join('\n')
}
