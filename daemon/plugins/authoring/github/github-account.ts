import { setTimeout as pause } from 'node:timers/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import { withCode } from '#shared/core/known-errors.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import type { GitHubAccountView, GitHubPublishResult } from '#shared/plugins/publishing-api.ts'
import type { ConfigurationOwner, PluginConfigurationStore } from '../../mcp/plugin-configuration.ts'
import { requestDeviceCode, waitForToken, type DeviceCode } from './device-sign-in.ts'
import { GitHubApi, GitHubError, GitHubSignInError, type GitHubOptions } from './github-api.ts'
import { publishPlugin } from './publish.ts'

/** Kept beside the plugins' settings, with the token encrypted. The id has no "/", so no plugin has it. */
const ACCOUNT: ConfigurationOwner = {
  id: 'github',
  configuration: {
    token: { type: 'secret', label: 'GitHub token' },
    login: { type: 'text', label: 'GitHub account' },
  },
}

const DEFAULTS: GitHubOptions = {
  clientId: undefined,
  webAddress: 'https://github.com',
  apiAddress: 'https://api.github.com',
  fetch,
  wait: (milliseconds, signal) => pause(milliseconds, undefined, { signal }),
}

/** The person's GitHub account, which publishes the plugins that they made. */
export class GitHubAccount {
  readonly #configuration: PluginConfigurationStore
  readonly #github: GitHubOptions
  /** The latest sign-in. It is aborted by the next one and by signing out, and its result is then dropped. */
  #attempt = new AbortController()
  #signIn: DeviceCode | undefined
  #error: string | undefined

  constructor(configuration: PluginConfigurationStore, options: Partial<GitHubOptions> = {}) {
    this.#configuration = configuration
    this.#github = { ...DEFAULTS, ...options }
  }

  view(): GitHubAccountView {
    const { values, configuredSecrets } = this.#configuration.view(ACCOUNT)
    const isSignedIn = configuredSecrets.includes('token') && typeof values.login === 'string'
    return {
      ...(isSignedIn && { login: String(values.login) }),
      ...(this.#signIn && {
        signIn: {
          userCode: this.#signIn.userCode,
          verificationUri: this.#signIn.verificationUri,
          expiresAt: new Date(this.#signIn.expiresAt).toISOString(),
        },
      }),
      ...(this.#error !== undefined && { error: this.#error }),
    }
  }

  /** Resolves once GitHub has given a code. The rest goes on in the background, and `view` tells how it ends. */
  async signIn(): Promise<GitHubAccountView> {
    const { signal } = this.#restart()
    const code = await requestDeviceCode(this.#github)
    if (!signal.aborted) {
      this.#signIn = code
      void this.#finish(code, signal)
    }
    return this.view()
  }

  async signOut(): Promise<void> {
    this.#restart()
    await this.#store(null, null)
  }

  /** Ends a sign-in that still waits for the person. */
  close() {
    this.#attempt.abort()
  }

  async publish(entry: PluginIndexEntry): Promise<GitHubPublishResult> {
    const { token } = this.#configuration.resolved(ACCOUNT)
    if (typeof token !== 'string')
      throw withCode('authentication_required', new GitHubError('Sign in to GitHub first.', 409))
    try {
      return await publishPlugin(entry, new GitHubApi(token, this.#github), this.#github.wait)
    } catch (error) {
      if (error instanceof GitHubSignInError) await this.#store(null, null)
      throw error
    }
  }

  #restart() {
    this.#attempt.abort()
    this.#attempt = new AbortController()
    this.#signIn = undefined
    this.#error = undefined
    return this.#attempt
  }

  async #finish(code: DeviceCode, signal: AbortSignal) {
    try {
      const token = await waitForToken(this.#github, code, signal)
      const { login } = await new GitHubApi(token, this.#github).ask('GET', '/user')
      if (!signal.aborted) await this.#store(token, String(login))
    } catch (error) {
      if (!signal.aborted) this.#error = errorMessage(error)
    } finally {
      if (this.#signIn === code) this.#signIn = undefined
    }
  }

  async #store(token: string | null, login: string | null) {
    await this.#configuration.update(ACCOUNT, { token, login })
  }
}
