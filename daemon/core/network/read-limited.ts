export class AnswerTooLargeError extends Error {}

/** A response's body of at most `maxBytes`. The rest of a larger or endless one is cancelled. */
export async function readLimited(
  response: Response,
  maxBytes: number,
  moved: () => void = () => {},
): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let length = 0
  for await (const chunk of response.body ?? []) {
    moved()
    length += chunk.length
    if (length > maxBytes) throw new AnswerTooLargeError('The answer is larger than allowed')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks, length)
}
