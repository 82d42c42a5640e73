import { createHash } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'
import type { CommunityGame } from '#shared/publish/community.ts'
import { closeServer, listen } from '../../daemon/core/http/loopback.ts'
import { testCertificates } from '../support/media/vendor-server/certificate.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { communityPaths } from './community-paths.ts'

export const CLOUD_TOKEN = 'made-up-account-token'
export const AUTHOR = { id: 'author-1', displayName: 'Ada' }
const TIME = '2026-05-04T10:00:00.000Z'

/** A status with a JSON, text or binary body, a closed connection, or none at all. */
export type Reply = { status: number; body?: unknown } | 'hang up' | 'keep waiting'

interface Received {
  /** "GET /v1/games/game-1?metrics=true" */
  line: string
  token?: string
  key?: string
  body: Record<string, string>
}

/** Speaks the publishing, naming and community paths of the cloud API. Give a service its `url` as `CLOUD_API_URL`. */
export async function startPublishCloud() {
  const games = new Map<string, CommunityGame>()
  const idsByKey = new Map<string | undefined, string>()
  let created = 0
  const tokens = new Set<string | undefined>([CLOUD_TOKEN])
  const community = communityPaths(games)
  const folder = await temporaryFolder()
  let deployments = 0
  const ok = (body: unknown) => ({ status: 200, body })
  const refuse = (status: number, code: string) => ({
    status,
    body: { error: { code, message: `Refused: ${code}` } },
  })

  function create({ key, body }: Received) {
    const known = games.get(idsByKey.get(key) ?? '')
    if (known) return known
    const id = `game-${++created}`
    const playUrl = `https://play.example/${id}/`
    idsByKey.set(key, id)
    games.set(id, {
      id,
      title: body.title!,
      description: '',
      deploymentId: '',
      playUrl,
      publishedAt: TIME,
      author: AUTHOR,
    })
    return games.get(id)
  }

  async function deploy(game: CommunityGame, form: FormData) {
    const file = form.get('artifact') as File
    const bytes = await file.bytes()
    const metadata = JSON.stringify({
      artifactSha256: createHash('sha256').update(bytes).digest('hex'),
      artifactBytes: bytes.length,
    })
    const isValid =
      [...form.keys()].join() === 'metadata,artifact' &&
      form.get('metadata') === metadata &&
      file.name === 'game.zip' &&
      file.type === 'application/zip'
    if (!isValid) return refuse(400, 'validation_failed')
    await writeFile(join(folder, 'game.zip'), bytes)
    game.deploymentId = `deployment-${++deployments}`
    return {
      status: 201,
      body: { game, deployment: { id: game.deploymentId, coverUrl: null, publishedAt: TIME } },
    }
  }

  const server = scripted(async (request, form) => {
    const path = request.line.split('?')[0]!
    const game = games.get(/game-\d+/.exec(path)?.[0] ?? '')
    const route = path.replace(/game-\d+/, ':id')
    if (route.includes(' /v1/community/'))
      return community.answer(request.line, request.body, tokens.has(request.token) ? AUTHOR : undefined)
    if (!tokens.has(request.token)) return refuse(401, 'authentication_required')
    if (route === 'POST /v1/games') return ok(create(request))
    if (route === 'GET /v1/me/games') return ok({ author: AUTHOR, totalLikes: 0, games: [...games.values()] })
    if (route === 'GET /api/profile') return ok({ data: AUTHOR })
    if (route.startsWith('GET /v1/game-names/'))
      return ok(route.endsWith('/taken') ? { available: false, reason: 'taken' } : { available: true })
    if (!game) return refuse(404, 'not_found')
    switch (route) {
      case 'GET /v1/games/:id':
      case 'PUT /v1/games/:id/listing':
        return ok(game)
      case 'PUT /v1/games/:id':
        return ok(Object.assign(game, request.body))
      case 'PUT /v1/games/:id/name':
        if (request.body.name === 'admin') return refuse(409, 'name_reserved')
        return ok(
          Object.assign(game, request.body, { pageUrl: `https://www.games.example/g/${request.body.name}` }),
        )
      case 'POST /v1/games/:id/deployments':
        return deploy(game, form!)
      case 'DELETE /v1/games/:id':
        games.delete(game.id)
        return { status: 204 }
      default:
        return refuse(404, 'not_found')
    }
  })
  const url = await serve(createServer(server.listener))
  /** `artifact` is the file of the last upload. */
  return { ...server, url, games, comments: community.comments, tokens, artifact: join(folder, 'game.zip') }
}

/** Registers rooms over HTTPS. `environment` makes a service trust and use it. */
export async function startGameService() {
  const { ca, cert, key } = testCertificates(['localhost'])
  const authorityFile = join(await temporaryFolder(), 'authority.pem')
  await writeFile(authorityFile, ca)
  let registered: object | undefined
  const server = scripted(async ({ line, token, body }): Promise<Reply> => {
    if (line.startsWith('GET')) return { status: registered ? 200 : 404, body: registered }
    if (token !== CLOUD_TOKEN) return { status: 401 }
    const fixed = { enabled: true, protocolVersion: 1, authPolicy: 'anonymous', serverUrl: url }
    registered = { ...fixed, ...body, gameId: line.split('/')[3], deploymentId: 'rooms-1' }
    return { status: 201, body: registered }
  })
  const url: string = (await serve(createSecureServer({ cert, key }, server.listener))).replace(
    'http://127.0.0.1',
    'https://localhost',
  )
  return {
    ...server,
    url,
    environment: { BRIVALTO_GAME_SERVICE_URL: url, NODE_EXTRA_CA_CERTS: authorityFile },
  }
}

function scripted(answer: (request: Received, form?: FormData) => Promise<Reply>) {
  const requests: Received[] = []
  const faults: { pattern: RegExp; reply: Reply }[] = []

  async function respond(incoming: IncomingMessage, response: ServerResponse) {
    const { method, url, headers } = incoming
    const type = headers['content-type'] ?? ''
    const content = new Response(await buffer(incoming), { headers: { 'content-type': type } })
    const request: Received = {
      line: `${method} ${url}`,
      token: headers.authorization?.replace('Bearer ', ''),
      key: headers['idempotency-key'] as string | undefined,
      body: type === 'application/json' ? ((await content.json()) as Received['body']) : {},
    }
    requests.push(request)
    const fault = faults.findIndex(({ pattern }) => pattern.test(request.line))
    const reply =
      fault >= 0
        ? faults.splice(fault, 1)[0]!.reply
        : await answer(request, type.startsWith('multipart') ? await content.formData() : undefined)
    if (reply === 'keep waiting') return
    if (reply === 'hang up') response.destroy()
    else
      response
        .writeHead(reply.status)
        .end(
          typeof reply.body === 'string' || reply.body instanceof Uint8Array
            ? reply.body
            : JSON.stringify(reply.body),
        )
  }

  return {
    listener: (incoming: IncomingMessage, response: ServerResponse) =>
      void respond(incoming, response).catch(() => response.destroy()),
    /** The requests since the last call. */
    take: () => requests.splice(0),
    /** Answers the next requests whose line matches with these replies. */
    script: (pattern: RegExp, ...replies: Reply[]) =>
      void faults.push(...replies.map((reply) => ({ pattern, reply }))),
  }
}

function serve(server: Server) {
  onTestFinished(() => closeServer(server))
  return listen(server, 0)
}
