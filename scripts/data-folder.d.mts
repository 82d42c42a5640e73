/**
 * Types the choice between data inside the checkout and outside it, which depends on what the disk
 * holds.
 */
export function dataFolder(checkout: string, environment: Record<string, string | undefined>): string
