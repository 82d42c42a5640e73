/*
 * Serves the Skill library over HTTP: listing, installing, moving, switching and removing Skills,
 * reading their files, and using the market. Most handlers turn the scope and project of a request
 * into a SkillPlace, which refuses an unknown project, and then hand the work to the library or
 * the market functions. Skills that leave the global scope are also reported through
 * leavingEveryProject.
 */
import { LocaleQuery } from '#shared/core/api.ts'
import { fileExtension } from '#shared/media/media-files.ts'
import {
  InspectSkillArchive,
  InspectSkills,
  InstallMarketSkill,
  InstallSkillArchive,
  InstallSkills,
  MoveSkill,
  ProjectSkillParams,
  ProjectSkillSwitch,
  RemoveSkills,
  SkillFileQuery,
  SkillMarketAssetQuery,
  SkillParams,
  SkillQuery,
  SkillsQuery,
  UpdateMarketSkill,
  type SkillScope,
  type SkillTarget,
} from '#shared/skills/api.ts'
import { SKILL_ARCHIVE_MAX_BYTES, SKILL_TEXT_EXTENSIONS } from '#shared/skills/skill-files.ts'
import { RequestError } from '../core/http/error-reply.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { refusedAs } from '../core/http/refused-as.ts'
import { route } from '../core/http/route.ts'
import { sendFileStream } from '../core/http/send-file-stream.ts'
import { IMAGE_SAFETY_HEADERS } from '../plugins/packages/image-routes.ts'
import { pluginFileReply } from '../plugins/pages/files/plugin-files/file-error.ts'
import type { SkillLibrary } from './library/index.ts'
import { installFromMarket, marketUpdates, updateFromMarket } from './market/market-installs.ts'
import type { SkillMarket } from './market/skill-market.ts'
import { coreType, knownProject, skillPlace, skillProjects, type Projects } from './skill-projects.ts'

interface Services {
  library: SkillLibrary
  market: SkillMarket
  projects: Projects
  /** Keeps a Skill that comes with the application from being installed again at the next start. */
  leavingEveryProject: (name: string) => Promise<void>
}

export function registerSkillRoutes(server: HttpServer, services: Services) {
  libraryRoutes(server, services)
  fileRoutes(server, services)
  marketRoutes(server, services)
}

function libraryRoutes(server: HttpServer, { library, projects, leavingEveryProject }: Services) {
  const place = (target: SkillTarget) => skillPlace(projects, target)
  // Shared by both archive routes, so that inspecting accepts the same uploads as installing.
  const upload = { takesFile: true, bodyLimit: SKILL_ARCHIVE_MAX_BYTES } as const

  route(server, 'GET /skills', { query: SkillsQuery }, async ({ query }) => {
    // Asking for all projects wins over naming one: the reply is then the global list plus the
    // Skills that projects hold themselves.
    if (query.projects) return { ...(await library.list()), projects: await ownSkills() }
    return query.project === undefined
      ? library.list()
      : library.list(knownProject(projects, query.project).workspacePath)
  })
  route(server, 'POST /skills', { body: InstallSkills, status: 201 }, async ({ body }) => {
    // What is left after taking out these three is the target, which place resolves.
    const { source, names, replace, ...target } = body
    return library.install(source, await place(target), { names, replace })
  })
  route(server, 'POST /skills/inspect', { body: InspectSkills }, async ({ body }) =>
    library.inspect(body.source, await place(body)),
  )
  // A query string carries one name as text and several as a list; wrapping and flattening turns
  // "play" into ["play"] and leaves a list as it is. Without names the library gets undefined, not
  // an empty list. The replace flag arrives as text, so anything but "true" means no.
  route(
    server,
    'POST /skills/archive',
    { ...upload, query: InstallSkillArchive, status: 201 },
    async ({ body, query }) =>
      library.installArchive(zip(body), await place(query), {
        name: query.name,
        names: query.names === undefined ? undefined : [query.names].flat(),
        replace: query.replace === 'true',
      }),
  )
  route(
    server,
    'POST /skills/archive/inspect',
    { ...upload, query: InspectSkillArchive },
    async ({ body, query }) => library.inspectArchive(zip(body), await place(query), query.name),
  )

  const named = { params: SkillParams, query: SkillQuery }
  route(server, 'DELETE /skills/:scope/:name', named, async ({ params, query }) => {
    await remove([params.name], { ...target(params), ...query })
  })
  route(server, 'POST /skills/remove', { body: RemoveSkills }, ({ body: { names, ...from } }) =>
    remove(names, from),
  )
  // The scope in the path is where the Skill is now, and the body names the project at the other
  // end. That project is resolved first, so an unknown one is refused before anything moves.
  route(
    server,
    'POST /skills/:scope/:name/move',
    { params: SkillParams, body: MoveSkill },
    async ({ params: { scope, name }, body }) => {
      const project = await place({ scope: 'project', ...body })
      if (scope === 'project') return library.move(name, project, { scope: 'global' })
      const moved = await library.move(name, { scope: 'global' }, project)
      // Follows the move, so a move that fails leaves the global Skill unmarked. Without the mark,
      // the next start would find the name missing from the global scope and install it there
      // again beside the project's Skill.
      await leavingEveryProject(name)
      return moved
    },
  )
  route(
    server,
    'PUT /projects/:projectId/skills/:name',
    { params: ProjectSkillParams, body: ProjectSkillSwitch },
    async ({ params: { projectId, name }, body: { on } }) => {
      const project = knownProject(projects, projectId)
      // The initial type matters when the project has no file yet. A type outside the core ones
      // becomes "general".
      const change = { name, on, initialType: coreType(project) }
      await library.setOn(project.workspacePath, change).catch(refusedAs(409))
      return library.list(project.workspacePath)
    },
  )

  // Both removal routes end here, so that neither can skip the marking.
  async function remove(names: readonly string[], target: SkillTarget) {
    const from = await place(target)
    // Marks before deleting, in contrast to a move. If the deletion is cut short, a Skill that is
    // already gone still stays away at the next start. A removal from a project needs no mark,
    // since preinstalled Skills are installed in the global scope.
    if (from.scope === 'global') for (const name of names) await leavingEveryProject(name)
    await library.remove(names, from)
  }

  async function ownSkills() {
    const found = await Promise.all(
      skillProjects(projects).map(async ({ id, workspacePath }) => ({
        project: id,
        skills: await library.projectSkills(workspacePath).catch(() => []), // its folder may be gone
      })),
    )
    // A project whose Skills couldn't be read looks the same as one without any: both are left
    // out.
    return found.filter(({ skills }) => skills.length > 0)
  }
}

function fileRoutes(server: HttpServer, { library, projects }: Services) {
  const place = (params: { scope: string }, query: SkillQuery) =>
    skillPlace(projects, { ...target(params), ...query })
  const named = { params: SkillParams, query: SkillQuery }

  route(server, 'GET /skills/:scope/:name/folder', named, async ({ params, query }) => ({
    path: await library.folder(params.name, await place(params, query)),
  }))
  route(server, 'GET /skills/:scope/:name/files', named, async ({ params, query }) =>
    library.files(params.name, await place(params, query)),
  )
  route(
    server,
    'GET /skills/:scope/:name/file',
    { params: SkillParams, query: SkillFileQuery },
    async ({ params, query: { path, ...query } }, reply) => {
      // An empty path is refused as well as a missing one.
      if (!path) throw new RequestError(400, 'File path is required')
      const file = await library.open(params.name, await place(params, query), path).catch(pluginFileReply)
      // Only a file with the generic binary type can become plain text, and its extension must be
      // on the list. A type that was recognised, such as an image's, is kept. Lowercasing treats
      // NOTES.MD like notes.md.
      const isText =
        file.contentType === 'application/octet-stream' &&
        SKILL_TEXT_EXTENSIONS.has(fileExtension(path).toLowerCase())
      // Headers have to be set before the stream starts. The person can edit a Skill's files in
      // place, so a stored reply could be outdated at the next request.
      reply.headers({
        'content-type': isText ? 'text/plain; charset=utf-8' : file.contentType,
        'content-length': file.size,
        'cache-control': 'no-store',
        ...IMAGE_SAFETY_HEADERS,
      })
      sendFileStream(reply, file.stream())
    },
  )
}

function marketRoutes(server: HttpServer, services: Services) {
  const { market, projects } = services
  route(server, 'GET /skills/market', { query: LocaleQuery }, ({ query }) => market.listing(query.locale))
  route(server, 'GET /skills/market/asset', { query: SkillMarketAssetQuery }, async ({ query }, reply) => {
    // No path, an unknown picture and a failed fetch all end in the same 404.
    const asset = query.path ? await market.asset(query.path).catch(() => undefined) : undefined
    if (!asset) throw new RequestError(404, 'There is no such picture.')
    // Unlike a Skill's own files, a picture may be kept by the browser for 365 days (31,536,000
    // seconds) without asking again. A changed picture therefore needs a new path to be seen.
    return reply
      .type(asset.contentType)
      .headers({ 'cache-control': 'private, max-age=31536000, immutable', ...IMAGE_SAFETY_HEADERS })
      .send(asset.bytes)
  })
  route(server, 'POST /skills/market/install', { body: InstallMarketSkill, status: 201 }, async ({ body }) =>
    installFromMarket(services, body, await skillPlace(projects, body)),
  )
  route(server, 'POST /skills/market/update', { body: UpdateMarketSkill }, async ({ body }) =>
    updateFromMarket(services, body, await skillPlace(projects, body)),
  )
  route(server, 'GET /skills/market/updates', () => marketUpdates(services, projects))
}

/** The schema has checked it; a route's parameters are typed as plain text. */
function target({ scope }: { scope: string }) {
  return { scope: scope as SkillScope }
}

/**
 * A body that wasn't parsed into bytes is refused here, before the library sees it. Whether the
 * bytes really are a ZIP isn't checked at this point.
 */
function zip(body: unknown) {
  if (Buffer.isBuffer(body)) return body
  throw new RequestError(415, 'Send the Skills as a ZIP.')
}
