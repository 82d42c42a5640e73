import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parseEnv } from 'node:util'
import { ifMissing } from './files/if-missing.ts'

const MAX_TOKEN_CHARS = 4096

export type ServiceMode = 'development' | 'production'

/** Loads a folder's .env files. Variables that are already set win. */
export async function loadEnvironmentFiles(folder: string, mode: ServiceMode): Promise<void> {
  for (const name of [`.env.${mode}.local`, `.env.${mode}`, '.env.local', '.env']) {
    const text = await readFile(join(folder, name), 'utf8').catch(ifMissing(''))
    for (const [key, value] of Object.entries(parseEnv(text))) process.env[key] ??= value
  }
}

/** The access token, removed from the environment so that no child process inherits it. */
export async function takeAccessToken(
  environment: NodeJS.ProcessEnv,
  input: NodeJS.ReadableStream,
): Promise<string | undefined> {
  const { BRIVALTO_DAEMON_TOKEN: token, BRIVALTO_DAEMON_TOKEN_STDIN: announced } = environment
  delete environment.BRIVALTO_DAEMON_TOKEN
  delete environment.BRIVALTO_DAEMON_TOKEN_STDIN
  if (announced !== '1') return token

  let text = ''
  for await (const chunk of input.setEncoding('utf8')) {
    text += String(chunk)
    if (text.length > MAX_TOKEN_CHARS) throw new Error('The daemon access token is too long')
  }
  if (!text) throw new Error('The daemon access token was not received')
  return text
}
