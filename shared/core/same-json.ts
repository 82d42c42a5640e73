/** Whether two JSON values hold the same data, whatever the order of their keys. */
export function sameJson(left: unknown, right: unknown): boolean {
  if (left === right) return true
  if (!isObject(left) || !isObject(right)) return false
  if (Array.isArray(left) || Array.isArray(right)) {
    return (
      Array.isArray(left) &&
      Array.isArray(right) &&
      left.length === right.length &&
      left.every((value, index) => sameJson(value, right[index]))
    )
  }
  // Counted in loops, without lists of keys: a board merge compares tens of thousands of objects in one frame.
  // A key without a value counts as absent, as it does for a JSON writer.
  let unmatched = 0
  for (const key in left) {
    if (left[key] === undefined) continue
    if (!Object.hasOwn(right, key) || !sameJson(left[key], right[key])) return false
    unmatched++
  }
  for (const key in right) if (right[key] !== undefined) unmatched--
  return unmatched === 0
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null
}
