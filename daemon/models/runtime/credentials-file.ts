import { readFileSync } from 'node:fs'
import type { ModelRuntime } from '@earendil-works/pi-coding-agent'
import { isRecord } from '#shared/core/record.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import { SettingsFileError } from '../../core/settings/settings-file.ts'

type GetAuth = ModelRuntime['getAuth']
type AuthTarget = Parameters<GetAuth>[0] | string

/**
 * Makes the runtime report a damaged credentials file in a clear sentence. By itself it throws the parser's message, or
 * acts as if no provider were connected and lets a sign-in finish only to lose its result.
 */
export function guardCredentialsFile(runtime: ModelRuntime, path: string) {
  const guarded =
    <Args extends unknown[], Result>(call: (...args: Args) => Promise<Result>) =>
    async (...args: Args): Promise<Result> => {
      if (isDamaged(path))
        throw new SettingsFileError(`Keys and sign-ins cannot be read. Fix or remove ${path} and try again.`)
      return call(...args)
    }
  const getAuth: GetAuth = runtime.getAuth.bind(runtime)
  runtime.getAuth = guarded((target: AuthTarget, overrides?: Parameters<GetAuth>[1]) =>
    typeof target === 'string' ? getAuth(target, overrides) : getAuth(target, overrides),
  )
  runtime.getAvailable = guarded(runtime.getAvailable.bind(runtime))
  runtime.listCredentials = guarded(runtime.listCredentials.bind(runtime))
  runtime.login = guarded(runtime.login.bind(runtime))
  runtime.logout = guarded(runtime.logout.bind(runtime))
}

/** Synchronous: the runtime writes the file in place, and a concurrent read could see half of it. */
function isDamaged(path: string): boolean {
  try {
    const text = readFileSync(path, 'utf8').replace(/^\uFEFF/, '') // some editors write a byte order mark
    return text !== '' && !isRecord(JSON.parse(text))
  } catch (error) {
    return !isMissing(error)
  }
}
