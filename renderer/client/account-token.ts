/** The header and the body's field in which requests carry the person's account token. */
const TOKEN_HEADER = 'x-publish-access-token'
const TOKEN_FIELD = /"accessToken":"([^"\\]+)"/

type RenewToken = (refused: string) => Promise<string | undefined>

let renewToken: RenewToken = async () => undefined

/** Sets who gets another token when the cloud has refused one, as it does when this computer's clock is behind. */
export function onRefusedToken(renew: RenewToken) {
  renewToken = renew
}

/** The same request with a new token, or `undefined` when it carried none or there is no other. */
export async function withRenewedToken(options: RequestInit): Promise<RequestInit | undefined> {
  const headers = new Headers(options.headers)
  const body = typeof options.body === 'string' ? options.body : ''
  const refused = headers.get(TOKEN_HEADER) ?? TOKEN_FIELD.exec(body)?.[1]
  const token = refused && (await renewToken(refused))
  if (!refused || !token) return undefined
  if (headers.has(TOKEN_HEADER)) headers.set(TOKEN_HEADER, token)
  return { ...options, headers, ...(body && { body: body.replace(refused, () => token) }) }
}
