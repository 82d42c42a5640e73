/**
 * Patterns for credentials that are recognizable by their shape. Texts come from servers and can be long, so no pattern
 * may backtrack heavily.
 */
const PATTERNS: [RegExp, string][] = [
  [/\b(authorization["']?\s*[:=]\s*)(?!["'`])[^\r\n,;]+/gi, '$1[redacted]'],
  [/\b(Bearer|Basic)\s+[\w.~+/=-]{8,}/gi, '$1 [redacted]'],
  [/(?<=\b[a-z][a-z\d+.-]*:\/\/)[^\s/?#@"'<>]+@/gi, ''],
  [/(?<=\b(?:https?|wss?):\/\/[^\s?#"'<>]*)\?[^\s#"'<>]*/gi, '?[redacted]'],
  [/\b(?:sk|pk|rk|xai|gsk|hf|r8|sess)[-_][\w-]{16,}/g, '[redacted]'],
  [/\bAIza[\w-]{30,}/g, '[redacted]'],
  [/\b(?:gh[opsur]|github_pat)_\w{20,}/g, '[redacted]'],
  [/\bAKIA[A-Z\d]{16}\b/g, '[redacted]'],
  [/\beyJ[\w-]{10,4000}\.[\w-]{10,}\.[\w-]*/g, '[redacted]'],
  [/-----BEGIN [A-Z ]*PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z ]*PRIVATE KEY-----|$)/g, '[redacted]'],
]

export function removeCredentials(text: string): string {
  return PATTERNS.reduce((clean, [pattern, replacement]) => clean.replace(pattern, replacement), text)
}
