/** A longer wait is a day's or a month's limit, which the person must hear of. */
export const LONGEST_WAIT_MS = 10 * 60_000

const UNITS: Record<string, number> = { ms: 1, s: 1000, m: 60_000, h: 3_600_000 }
/** "Please try again in 1m3.5s", "Please retry after 20 seconds", "(reset after 40s)", and Google's `"retryDelay": "59s"`. */
const WAIT_IN_TEXT =
  /(?:(?:(?:try again|retry) (?:in|after)|reset after) |"retryDelay":\s*")((?:\d+(?:\.\d+)?\s*(?:ms|[hms])[a-z]*\s*)+)/i

/** How long a provider that refused a request asks us to wait, as far as it says so. */
export function requestedWait(headers: Headers, text: string): number | undefined {
  return waitInHeaders(headers) ?? waitInText(text)
}

function waitInHeaders(headers: Headers): number | undefined {
  const exact = Number(headers.get('retry-after-ms') ?? NaN)
  const after = headers.get('retry-after')
  if (exact >= 0 || after === null) return exact >= 0 ? exact : undefined
  const wait = /^\d+(\.\d+)?$/.test(after) ? Number(after) * 1000 : Date.parse(after) - Date.now()
  return Number.isNaN(wait) ? undefined : Math.max(0, wait)
}

function waitInText(text: string): number | undefined {
  const parts = WAIT_IN_TEXT.exec(text)?.[1]?.matchAll(/([\d.]+)\s*(ms|[hms])/gi)
  return (
    parts && [...parts].reduce((sum, [, count, unit]) => sum + Number(count) * UNITS[unit!.toLowerCase()]!, 0)
  )
}
