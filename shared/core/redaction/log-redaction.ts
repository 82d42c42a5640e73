import { parseJson } from '../parse-json.ts'
import { removeCredentials } from './credential-text.ts'

/** The longest text that a log keeps, in characters. */
export const MAX_LOG_LINE_LENGTH = 16_000
/** Longer texts aren't scanned at all. */
export const MAX_LOG_INPUT_LENGTH = 4 * MAX_LOG_LINE_LENGTH
export const OMITTED_LOG_TEXT = '[diagnostic text omitted: too long]'
const INCOMPLETE_JSON = '[diagnostic text omitted: incomplete JSON]'
const MAX_NESTING = 8

const SENSITIVE_FIELD =
  'api[-_ ]?key|access[-_ ]?token|refresh[-_ ]?token|authorization|password|secret|cookie'
const JSON_STRING = String.raw`"(?:[^"\\]|\\.)*"`
const sensitiveName = new RegExp(`^(?:${SENSITIVE_FIELD})$`, 'i')
const jsonField = new RegExp(String.raw`(${JSON_STRING})(\s*:\s*)${JSON_STRING}`, 'gs')
const jsonString = new RegExp(JSON_STRING, 'gs')
const printedField = new RegExp(
  String.raw`\b((?:${SENSITIVE_FIELD})['"]?\s*[:=]\s*)(?:'(?:[^'\\]|\\.)*(?:'|\\?$)|"(?:[^"\\]|\\.)*(?:"|\\?$)|` +
    '`(?:[^`\\\\]|\\\\.)*(?:`|\\\\?$))',
  'gis',
)
const plainCookie = /\b(cookie['"]?\s*[:=][^\S\r\n]*)(?!\s*['"`])[^\r\n]+/gi

export type LogRedactor = (text: string, options?: { maxLength?: number; tail?: boolean }) => string

/**
 * Creates the filter for all logged text: it removes credentials and cookies and shows the home folder as "~". It
 * truncates last, since a cut could separate a credential from the name that identifies it.
 */
export function createLogRedactor(home: string, platform: string): LogRedactor {
  const homeFolder = homePattern(home, platform)
  const redact = (text: string) => {
    const clean = removeCredentials(redactFields(text, 0))
    return homeFolder ? clean.replace(homeFolder, '~') : clean
  }
  return (text, { maxLength = MAX_LOG_LINE_LENGTH, tail = false } = {}) => {
    const redacted = redact(text)
    return tail ? redacted.slice(-maxLength) : redacted.slice(0, maxLength)
  }
}

function redactFields(text: string, level: number): string {
  if (text.length > MAX_LOG_INPUT_LENGTH) return OMITTED_LOG_TEXT
  if (/^\s*\{\s*"/.test(text) && parseJson(text) === undefined) return INCOMPLETE_JSON
  return text
    .replace(jsonField, (field: string, key: string, separator: string) =>
      sensitiveName.test(String(parseJson(key))) ? `${key}${separator}"[redacted]"` : field,
    )
    .replace(jsonString, (literal) => redactNested(literal, level))
    .replace(printedField, (field: string, name: string) => {
      const quote = field.charAt(name.length)
      return `${name}${quote}[redacted]${quote}`
    })
    .replace(plainCookie, '$1[redacted]')
}

/** Error texts and tool output appear in log records as quoted strings, which may contain JSON themselves. */
function redactNested(literal: string, level: number) {
  if (!literal.includes('\\')) return literal
  if (level >= MAX_NESTING) return '"[redacted nested value]"'
  const text = parseJson(literal)
  return typeof text === 'string' ? JSON.stringify(redactFields(text, level + 1)) : literal
}

function homePattern(home: string, platform: string) {
  const isWindows = platform === 'win32'
  if (!home || (isWindows ? /^[a-z]:[\\/]*$/i : /^\/+$/).test(home)) return undefined
  const forms = [...new Set([home, home.replaceAll('\\', '/'), home.replaceAll('\\', '\\\\')])]
  forms.sort((left, right) => right.length - left.length)
  // A longer account name may begin with this one.
  return new RegExp(
    `(?:${forms.map((form) => RegExp.escape(form)).join('|')})(?![\\p{L}\\p{N}_-])`,
    isWindows ? 'giu' : 'gu',
  )
}
