/*
 * Registers the HTTP routes that read from a package's folder: pictures, Skill content, the path
 * of a Skill file and the folder itself. The routes that take a plugin id look up its newest entry
 * on each request and resolve paths from that entry's root. Picture handlers answer undefined when
 * there is nothing to read, whereas the Skill and folder routes throw a 404.
 */
import { PluginSkillQuery } from '#shared/plugins/api.ts'
import { RequestError } from '../../../core/http/error-reply.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import { route } from '../../../core/http/route.ts'
import { registerPluginIconRoutes } from '../../packages/image-routes.ts'
import { readPluginIconAsset, readPluginScreenshot } from '../../packages/plugin-icons.ts'
import { readPluginSkillContent, resolvePluginSkillFile } from '../../packages/skill-content.ts'
import { pluginAgentIconFile } from '../contributions/app-wide.ts'
import type { PluginServices } from '../plugin-services.ts'
import { isStrictlyInside } from '../store/package-folders.ts'
import { storeSkills } from './installed-list.ts'

/**
 * `path` comes from optional manifest fields; without it there is no picture to read.
 */
interface PackageFile {
  root: string
  path?: string
}

export interface PackageRouteServices {
  plugins: PluginServices
  providerIconFile: (providerId: string) => Promise<PackageFile | undefined>
}

/** The files of installed packages: their pictures, Skills and folder. */
export function packageRoutes(server: HttpServer, { plugins, providerIconFile }: PackageRouteServices) {
  registerPluginIconRoutes(server, {
    async icon(id) {
      const entry = await plugins.newest(id)
      return readIcon(entry && { root: entry.root, path: entry.manifest.icon })
    },
    // The index counts the manifest's own list. The installed view keeps an empty object for a
    // screenshot without a caption, so positions agree in both. An index past the end yields
    // undefined.
    async screenshot(id, index) {
      const entry = await plugins.newest(id)
      const path = entry?.manifest.screenshots?.[index]?.path
      return entry && path ? readPluginScreenshot(entry.root, path) : undefined
    },
    // Unlike icons and screenshots, a cover needs the plugin to be enabled. A plugin without a
    // stored record counts as enabled, but in safe mode none does, so no covers are served then.
    async cover(id, typeId) {
      const entry = await plugins.newest(id)
      const path = entry?.manifest.contributes?.projectTypes?.find((type) => type.id === typeId)?.cover
      return entry && path && plugins.grants.isEnabled(id)
        ? readPluginScreenshot(entry.root, path)
        : undefined
    },
    providerIcon: async (providerId) => readIcon(await providerIconFile(providerId)),
    agentIcon: async (agentId) => readIcon(pluginAgentIconFile(await plugins.installed(), agentId)),
  })

  route(
    server,
    'GET /plugins/:pluginId/skill-content',
    { query: PluginSkillQuery },
    async ({ params, query }) => {
      const entry = (await plugins.newest(params.pluginId)) ?? notFound('Plugin not found')
      // The Skills go in under the ids that the installed list gave to the client, since
      // storeSkills makes both.
      const content = await readPluginSkillContent({ skills: storeSkills(entry) }, query.id, entry.root)
      return { id: query.id, content: content ?? notFound('Plugin Skill not found') }
    },
  )
  route(
    server,
    'GET /plugins/:pluginId/skill-file',
    { query: PluginSkillQuery },
    async ({ params, query }) => {
      const entry = (await plugins.newest(params.pluginId)) ?? notFound('Installed plugin not found')
      const path = await resolvePluginSkillFile({ skills: storeSkills(entry) }, query.id, entry.root)
      return { path: path ?? notFound('Plugin Skill not found') }
    },
  )
  route(server, 'GET /plugins/:pluginId/directory', async ({ params }) => {
    const entry = await plugins.newest(params.pluginId)
    // A plugin inside the bundled folder gets the same 404 as an unknown one, so its path isn't
    // given out. As notFound returns never, TypeScript knows that `entry` is defined below.
    if (!entry || isStrictlyInside(entry.root, plugins.bundled)) notFound('Local plugin not found')
    return { path: entry.root }
  })
}

/**
 * Takes undefined for a plugin or provider that wasn't found, so callers can pass their lookup
 * result on unchecked.
 */
async function readIcon(file: PackageFile | undefined) {
  return file?.path ? readPluginIconAsset(file.root, { type: 'asset', path: file.path }) : undefined
}

/**
 * The explicit never type lets this stand on the right of `??` and narrow types after a plain
 * call.
 */
function notFound(message: string): never {
  throw new RequestError(404, message)
}
