/**
 * Stands in for the key of an endpoint that needs none: without one the model runtime counts a provider as not
 * connected.
 */
export const NO_KEY = 'no-key'

/** The model runtime reads "!…" as a shell command and "$NAME" as a variable. A key that a person typed is neither. */
export function literalConfigValue(key: string): string {
  return key.replaceAll('$', '$$$$').replaceAll('!', '$!')
}
