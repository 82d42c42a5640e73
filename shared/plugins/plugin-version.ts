export const PLUGIN_VERSION_MAX_LENGTH = 256

const NUMBER = '(?:0|[1-9][0-9]*)'
const CORE = String.raw`${NUMBER}\.${NUMBER}\.${NUMBER}`
const PRERELEASE_PART = `(?:${NUMBER}|[0-9]*[A-Za-z-][0-9A-Za-z-]*)`
const SEMVER = new RegExp(
  String.raw`^${CORE}(?:-${PRERELEASE_PART}(?:\.${PRERELEASE_PART})*)?(?:\+[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?$`,
)
/** Looser than `SEMVER`: leading zeros don't keep two versions from being compared. */
const COMPARABLE = /^(\d+\.\d+\.\d+)(?:-([0-9A-Za-z.-]+))?(?:\+[0-9A-Za-z.-]+)?$/

/** An exact version, or one after "^", "~" or ">=". */
export const VERSION_RANGE_PATTERN = String.raw`^(\^|~|>=)?(${CORE})$`
const VERSION_RANGE = new RegExp(VERSION_RANGE_PATTERN)

/** Whether a value follows the SemVer 2.0.0 grammar. */
export function isPluginVersion(value: unknown): value is string {
  return typeof value === 'string' && value.length <= PLUGIN_VERSION_MAX_LENGTH && SEMVER.test(value)
}

/** By SemVer precedence; false when either side is not a version. */
export function isNewerPluginVersion(candidate: string, current: string): boolean {
  return comparePluginVersions(candidate, current) > 0
}

/** Positive when `a` is newer, negative when it is older; 0 when they are equal or either is not a version. */
export function comparePluginVersions(a: string, b: string): number {
  const [, coreA, prereleaseA] = COMPARABLE.exec(a) ?? []
  const [, coreB, prereleaseB] = COMPARABLE.exec(b) ?? []
  if (!coreA || !coreB) return 0
  const byCore = compareIdentifiers(coreA, coreB)
  if (byCore !== 0) return byCore
  if (prereleaseA && prereleaseB) return compareIdentifiers(prereleaseA, prereleaseB)
  return Number(!prereleaseA) - Number(!prereleaseB) // a release is newer than its prereleases
}

/** A prerelease satisfies no range. */
export function satisfiesVersionRange(version: string, range: string): boolean {
  const [, operator, lowest] = VERSION_RANGE.exec(range) ?? []
  if (!lowest || !isPluginVersion(version)) return false
  const core = version.split('+')[0]!
  if (core.includes('-') || isNewerPluginVersion(lowest, core)) return false
  const numbers = lowest.split('.')
  const fixed = numbers.slice(0, fixedNumbers(operator, numbers))
  return fixed.every((number, index) => number === core.split('.')[index])
}

/** The oldest version that a range admits; `undefined` when the text is not a range. */
export function lowestVersionOf(range: string): string | undefined {
  return VERSION_RANGE.exec(range)?.[2]
}

/** How many leading numbers of a range's lowest version must match exactly. */
function fixedNumbers(operator: string | undefined, [major, minor]: string[]) {
  if (operator === '>=') return 0
  if (operator === '~') return 2
  if (operator === '^' && major !== '0') return 1
  return operator === '^' && minor !== '0' ? 2 : 3
}

function compareIdentifiers(dottedA: string, dottedB: string) {
  const [listA, listB] = [dottedA.split('.'), dottedB.split('.')]
  for (const [index, a] of listA.slice(0, listB.length).entries()) {
    const order = compareIdentifier(a, listB[index]!)
    if (order !== 0) return order
  }
  return listA.length - listB.length
}

function compareIdentifier(a: string, b: string) {
  if (a === b) return 0
  const [isNumberA, isNumberB] = [/^\d+$/.test(a), /^\d+$/.test(b)]
  if (isNumberA && isNumberB) return Math.sign(Number(BigInt(a) - BigInt(b)))
  if (isNumberA !== isNumberB) return isNumberA ? -1 : 1
  return Number(a > b) - Number(a < b)
}
