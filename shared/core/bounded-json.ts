/**
 * The value as JSON, or `undefined` when that is longer than `maxLength`. Throws for a cycle or a BigInt.
 * It gives up early: a structured clone keeps shared references, so a few bytes of message can be endless as JSON.
 */
export function boundedJson(value: unknown, maxLength: number): string | undefined {
  let length = 0
  function count(this: unknown, key: string, member: unknown) {
    length += (Array.isArray(this) ? 0 : key.length) + leastLength(member)
    if (length > maxLength) throw new TooLong()
    return member
  }
  try {
    const text = JSON.stringify(value ?? null, count)
    return text.length <= maxLength ? text : undefined
  } catch (error) {
    if (error instanceof TooLong) return undefined
    throw error
  }
}

class TooLong extends Error {}

/** A typed array is written as an object with a key for each element, and listing those keys is the slow part. */
function leastLength(value: unknown) {
  if (typeof value === 'string' || value instanceof String) return value.length + 1
  return ArrayBuffer.isView(value) && 'length' in value ? Number(value.length) + 1 : 1
}
