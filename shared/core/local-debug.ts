/** The default of `BRIVALTO_LOCAL_DEBUG_TOKEN`, the token of the local debug sign-in. Refused outside that mode. */
export const LOCAL_DEBUG_ACCESS_TOKEN = 'quirtzan-vexol-brisk-plumy'
export const LOCAL_DEBUG_USER = {
  id: 'local-debug-creator',
  name: 'Local Debug Creator',
  email: 'creator@localhost',
} as const

/** Development on one computer without the account backend: publishing then stays in memory. */
export function isLocalDebugEnabled(
  development: boolean,
  backendAddress: string | undefined,
  backendKey: string | undefined,
): boolean {
  return development && (!backendAddress?.trim() || !backendKey?.trim())
}

export function isLoopbackHostname(host: string): boolean {
  return ['localhost', '127.0.0.1', '::1', '[::1]'].includes(host)
}
