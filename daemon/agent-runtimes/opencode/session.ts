import { asList, asRecord } from '#shared/core/record.ts'
import { canonicalPath } from '../paths.ts'
import { NativeSessionExpiredError, type DriverContext, type NativeTurnInput } from '../session/driver.ts'
import { BRIDGE_SERVER_NAME } from '../session/tool-bridge.ts'
import { skillInstruction, stagedSkillsRoot } from '../skills.ts'
import { SEALED_AGENT } from './configuration.ts'
import { OpenCodeHttpError, sessionRoute, type OpenCodeServer } from './server.ts'

const SESSION_PREFIX = 'opencode-v2:'
const MAX_ANCESTORS = 16
/** OpenCode offers its Skill tool to the sealed agent although that agent denies it. */
const NO_SKILLS = rule('skill', 'deny')

/** The conversation's session in OpenCode. It outlives the servers through which it is reached. */
export class OpenCodeSession {
  readonly #context: DriverContext
  #id: string | undefined
  #isCreatedHere = false
  #appliedRules: string | undefined

  constructor(context: DriverContext) {
    this.#context = context
    if (context.resume?.startsWith(SESSION_PREFIX)) this.#id = context.resume.slice(SESSION_PREFIX.length)
  }

  get id(): string | undefined {
    return this.#id
  }

  /** Finds or creates the session. Returns the id that a later driver resumes it by. */
  async open(server: OpenCodeServer): Promise<string> {
    // An id without the prefix is a session of OpenCode 1. Legacy: before beta.4.14.
    if (this.#context.resume && this.#id === undefined)
      throw new NativeSessionExpiredError('OpenCode v1 context must be rebuilt for v2')
    this.#id ??= await this.#create(server)
    const session = await server.api('GET', sessionRoute(this.#id)).catch((error: unknown) => {
      const isGone = error instanceof OpenCodeHttpError && error.status === 404
      throw isGone ? new NativeSessionExpiredError(error.message) : error
    })
    if (!this.#isInWorkspace(session))
      throw new NativeSessionExpiredError('OpenCode session no longer belongs to this workspace')
    return SESSION_PREFIX + this.#id
  }

  /** Sets what the next prompt runs with. */
  async prepare(server: OpenCodeServer, input: NativeTurnInput, signal: AbortSignal) {
    const { model, reasoningLevel, sealed } = this.#context
    const post = (action: string, body: object) => {
      signal.throwIfAborted()
      return this.post(server, action, body)
    }
    signal.throwIfAborted()
    await this.#applySessionRules(server, input.readOnly)
    await post('model', { model: { ...splitModel(model), variant: reasoningLevel } })
    await post('agent', { agent: sealed ? SEALED_AGENT : input.readOnly ? 'plan' : 'build' })
    signal.throwIfAborted()
  }

  /** Only hands the prompt over: what the agent does arrives on the event stream. */
  async prompt(server: OpenCodeServer, input: NativeTurnInput) {
    await this.post(server, 'prompt', promptBody(input))
  }

  post(server: OpenCodeServer, action: string, body?: object): Promise<unknown> {
    return server.api('POST', `${sessionRoute(this.#id)}/${action}`, body)
  }

  /** Whether a session is this one, or descends from it inside the workspace. */
  async includes(server: OpenCodeServer, sessionId: unknown): Promise<boolean> {
    const met = new Set<string>()
    for (let id = sessionId; typeof id === 'string' && !met.has(id) && met.size < MAX_ANCESTORS;) {
      if (id === this.#id) return true
      met.add(id)
      const session = await server.api('GET', sessionRoute(id)).catch(() => undefined)
      if (!this.#isInWorkspace(session)) return false
      id = asRecord(session).parentID
    }
    return false
  }

  /** Deletes the session of a sealed run that keeps none. A resumed session is never deleted. */
  async discardIfEphemeral(server: OpenCodeServer) {
    if (this.#context.sealed?.ephemeral && this.#isCreatedHere)
      await server.api('DELETE', sessionRoute(this.#id))
  }

  async #create(server: OpenCodeServer): Promise<string> {
    const location = { directory: this.#context.workspacePath }
    const { id } = asRecord(await server.api('POST', '/session', { title: 'Brivalto', location }))
    if (typeof id !== 'string') throw new Error('OpenCode did not start a session')
    this.#isCreatedHere = true
    return id
  }

  #isInWorkspace(session: unknown): boolean {
    const { directory } = asRecord(asRecord(session).location)
    return (
      typeof directory === 'string' && canonicalPath(directory) === canonicalPath(this.#context.workspacePath)
    )
  }

  async #applySessionRules(server: OpenCodeServer, readOnly: boolean) {
    const context = this.#context
    const permissions = context.sealed
      ? [...(await otherServerRules(server)), NO_SKILLS]
      : conversationRules(context, readOnly)
    const text = JSON.stringify(permissions)
    if (text === this.#appliedRules) return
    await server.api('PATCH', sessionRoute(this.#id), { permissions })
    this.#appliedRules = text
  }
}

/** OpenCode applies the last rule that matches, and puts these after the person's own. */
function conversationRules({ privateDirectory, permissionMode }: DriverContext, readOnly: boolean) {
  const skills = stagedSkillsRoot('opencode-cli', privateDirectory)
  return [
    rule('external_directory', 'allow', skills),
    rule('external_directory', 'allow', `${skills}/*`),
    ...(permissionMode === 'allow' && !readOnly ? [rule('*', 'allow')] : []),
    rule('question', 'deny'), // it would wait for ever for a form that nobody sees
    ...(readOnly ? [rule('shell', 'deny')] : []), // the "plan" agent runs commands that write, without asking
  ]
}

/** Keeps a sealed turn from the tools of the person's MCP servers. */
async function otherServerRules(server: OpenCodeServer) {
  const names = asList(await server.api('GET', '/mcp')).flatMap((entry) => {
    const { name } = asRecord(entry)
    return typeof name === 'string' && name !== BRIDGE_SERVER_NAME ? [name, name.replace(/[^\w-]/g, '_')] : []
  })
  return Array.from(new Set(names), (name) => rule(`${name}_*`, 'deny'))
}

function rule(action: string, effect: 'allow' | 'deny', resource = '*') {
  return { action, resource, effect }
}

function splitModel(model: string) {
  const slash = model.indexOf('/')
  return { providerID: slash === -1 ? 'opencode' : model.slice(0, slash), id: model.slice(slash + 1) }
}

function promptBody({ text, images, skills = [], projectSkills = [] }: NativeTurnInput) {
  const names = [...skills, ...projectSkills.map(({ name }) => name)]
  return {
    text: names.length > 0 ? `${skillInstruction(names)}\n\n${text}` : text,
    files: images.map(({ mimeType, data }, index) => ({
      name: `image-${index + 1}`,
      uri: `data:${mimeType};base64,${data}`,
    })),
  }
}
