import type { ModelRuntime } from '@earendil-works/pi-coding-agent'
import { errorMessage } from '#shared/core/error-message.ts'
import { isSignInEnded } from '#shared/models/sign-in.ts'

type GetAuth = ModelRuntime['getAuth']

const ended = new WeakMap<object, Set<string>>()

/** Whether the last request found that the provider no longer takes its stored sign-in. */
export function hasEndedSignIn(runtime: object, providerId: string): boolean {
  return ended.get(runtime)?.has(providerId) ?? false
}

/** The framework goes on calling such a provider connected. */
export function noteEndedSignIns(runtime: ModelRuntime) {
  const providers = new Set<string>()
  ended.set(runtime, providers)
  const getAuth: GetAuth = runtime.getAuth.bind(runtime)
  runtime.getAuth = async (target: Parameters<GetAuth>[0] | string, overrides?: Parameters<GetAuth>[1]) => {
    const provider = typeof target === 'string' ? target : target.provider
    try {
      const auth = await (typeof target === 'string'
        ? getAuth(target, overrides)
        : getAuth(target, overrides))
      providers.delete(provider)
      return auth
    } catch (error) {
      if (isSignInEnded(errorMessage(error))) providers.add(provider)
      throw error
    }
  }
  const login = runtime.login.bind(runtime)
  runtime.login = async (...options) => {
    const credential = await login(...options)
    providers.delete(options[0])
    return credential
  }
}
