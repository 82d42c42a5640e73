import { definedOnly } from '#shared/core/record.ts'
import { projectProcessEnvironment } from '../../core/processes/project-environment.ts'

/** A call that makes a film or builds a project takes minutes, and one that is given up goes on and is paid again. */
const REQUEST_TIMEOUT = 10 * 60_000
const VARIABLE_REFERENCE = /\$\{\w+\}|\$env:\w+|\{env:\w+\}/g

/** One server. The host reads the members named here, and passes the others on to the adapter. */
export interface McpServer {
  command?: string
  env?: Record<string, string>
  /** Nothing in `env` is expanded. */
  literalEnv?: boolean
  url?: string
  headers?: Record<string, string>
  bearerToken?: string
  oauth?: false | { clientSecret?: string; [option: string]: unknown }
  /** Requests stay on these origins, with the URL and headers as written, and without OAuth or redirects. */
  allowedOrigins?: string[]
  [option: string]: unknown
}

export interface McpConfig {
  mcpServers: Record<string, McpServer>
  settings?: Record<string, unknown>
}

/** A server after `adapterConfig`. Only `confinedFetch` reads `confined`. */
export interface AdapterServer extends McpServer {
  confined?: { origins: string[]; headers?: Record<string, string> }
}

/** The configuration in the form in which the adapter runs exactly these servers, with their values as typed. */
export function adapterConfig(
  { mcpServers, settings }: McpConfig,
  environment: NodeJS.ProcessEnv,
): McpConfig {
  const servers = Object.entries(mcpServers).map(([name, server]) => [
    name,
    adapterServer(server, environment),
  ])
  return {
    mcpServers: Object.fromEntries(servers),
    // The adapter's extras are off: scripts that run inside the service, and a search through a hosted model.
    settings: {
      scriptMode: false,
      namespaceProxyTools: false,
      jev: false,
      requestTimeoutMs: REQUEST_TIMEOUT,
      ...settings,
      hostConfigDiscovery: 'off',
    },
  }
}

function adapterServer(server: McpServer, environment: NodeJS.ProcessEnv): AdapterServer {
  const { allowedOrigins, url, headers, bearerToken, oauth, ...rest } = server
  if (allowedOrigins && url)
    return { ...rest, url: literalUrl(url), auth: false, confined: { origins: allowedOrigins, headers } }
  return definedOnly({
    ...rest,
    ...(server.command !== undefined && processEnvironment(server, environment)),
    url,
    headers: headers && withoutCommands(headers),
    bearerToken: bearerToken && withoutCommand(bearerToken),
    oauth:
      oauth && oauth.clientSecret ? { ...oauth, clientSecret: withoutCommand(oauth.clientSecret) } : oauth,
  })
}

/** The adapter would hand a process all the variables of the service. */
function processEnvironment({ env = {}, literalEnv, inheritEnv }: McpServer, environment: NodeJS.ProcessEnv) {
  const inherited = inheritEnv === false ? {} : definedOnly(projectProcessEnvironment(environment))
  const all = { ...(inherited as Record<string, string>), ...env }
  return { env: literalEnv ? all : withoutCommands(all), inheritEnv: false }
}

/** The adapter would fill these references from the service's environment, and so send its variables out. */
function literalUrl(url: string) {
  return url.replace(VARIABLE_REFERENCE, (reference) => encodeURIComponent(reference))
}

function withoutCommands(values: Record<string, string>) {
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [name, withoutCommand(value)]))
}

/** The adapter runs a value that begins with "!" as a shell command, and reads "!!" as "!". */
function withoutCommand(value: string) {
  return value.startsWith('!') ? `!${value}` : value
}
