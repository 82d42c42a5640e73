import { realpathSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'

/** Resolves the links of a path whose tail may not exist yet. Compare the results with core's `isInside`. */
export function canonicalPath(path: string): string {
  const absolute = resolve(path)
  const missing: string[] = []
  for (let head = absolute; ; head = dirname(head)) {
    try {
      return join(realpathSync.native(head), ...missing)
    } catch {
      if (dirname(head) === head) return absolute
      missing.unshift(basename(head))
    }
  }
}
