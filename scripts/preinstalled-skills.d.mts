/**
 * Types a synchronous step that prints a failed packing instead of throwing.
 */
export function preparePreinstalledSkills(): void
