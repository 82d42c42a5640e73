/*
 * Builds one GitHub account object and returns the functions that share it: the guide for agents,
 * a `close`, and the HTTP routes for exporting, publishing and signing in. The two routes that act
 * on a plugin first look up its newest installed entry, so an unknown one is answered with 404
 * before any folder or repository is touched. Nothing is served until the caller passes a server
 * to `routes`.
 */
import { PluginExportBody } from '#shared/plugins/publishing-api.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { PluginConfigurationStore } from '../mcp/plugin-configuration.ts'
import { SDK } from '../pages/server/sdk-folder.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import { pluginIdOf } from '../runtime/routes/store-routes.ts'
import { exportPlugin } from './export.ts'
import { GitHubAccount } from './github/github-account.ts'
import type { GitHubOptions } from './github/github-api.ts'

interface Needs {
  plugins: Pick<PluginServices, 'newest'>
  /** Keeps the GitHub account. */
  configuration: PluginConfigurationStore
  /**
   * Laid over the account's defaults key by key: `undefined` keeps them all, but a key that is
   * present with the value `undefined` replaces its default.
   */
  gitHub: Partial<GitHubOptions> | undefined
  /** The page SDK's folder; by default this checkout's own. */
  pluginUiDirectory: string | undefined
}

/** For people and agents who write plugins: the agents' guide, and export and publishing of what the person made. */
export function createPluginAuthoringServices(needs: Needs) {
  const { plugins, configuration, gitHub, pluginUiDirectory = SDK } = needs
  const account = new GitHubAccount(configuration, gitHub)

  async function installed(params: { publisher: string; name: string }) {
    const entry = await plugins.newest(pluginIdOf(params))
    if (!entry) throw new RequestError(404, 'Plugin not found')
    return entry
  }

  return {
    /** Loaded at first use, since it builds the manifest's schema. */
    async creatorSkill(this: void) {
      const { pluginCreatorSkill } = await import('./skill/index.ts')
      return pluginCreatorSkill(pluginUiDirectory)
    },

    // Aborts only a pending sign-in; a stored token and login stay.
    close: () => account.close(),

    routes(server: HttpServer) {
      route(
        server,
        'POST /plugin-store/:publisher/:name/export',
        { body: PluginExportBody },
        async ({ params, body }) => ({
          folder: await exportPlugin(await installed(params), body.publisher.trim(), body.folder),
        }),
      )
      route(server, 'POST /plugin-store/:publisher/:name/publish-github', async ({ params }) =>
        account.publish(await installed(params)),
      )
      route(server, 'GET /github/account', () => account.view())
      // Answers as soon as there is a code to show. The client has to read `GET /github/account`
      // again to learn the login or the error.
      route(server, 'POST /github/account/sign-in', () => account.signIn())
      route(server, 'DELETE /github/account', () => account.signOut())
    },
  }
}
