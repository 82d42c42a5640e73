import { boundedJson } from '#shared/core/bounded-json.ts'
import type { RuntimeEventData } from '#shared/core/event-data.ts'
import { errorText } from '../../../client/api-error.ts'
import { answerPageTool } from '../../../client/requests/plugin-pages.ts'
import type { ProjectWindow } from '../../window/project-window.ts'
import { pluginPages } from '../pages/plugin-page.ts'
import { pollFor } from '../poll-for.ts'
import { contributionsLoaded, findPluginPanel, pluginPanelKey } from '../window-panels.ts'

const PAGE_LOAD_TIMEOUT = 20_000
const MAX_RESULT_LENGTH = 1_000_000
/** A refusal tells a result's length up to here. */
const MAX_MEASURED_LENGTH = 4_000_000

type ToolCall = RuntimeEventData['plugin.page.tool']

/** Lets a panel's page answer one of the agent's tool calls. The panel stays shown afterwards. */
export async function onPageToolCall(projectWindow: ProjectWindow, call: ToolCall, signal: AbortSignal) {
  const { request, plugin, tool } = call
  const answer = answerPageTool.bind(undefined, projectWindow.projectId, request)
  await contributionsLoaded(projectWindow)
  const declined = whyNotHere(projectWindow, call)
  const taken = await answer(declined ? { declined } : { started: true })
  if (declined || !taken) return

  const onProgress = latestOnly((progress) => answer({ progress }).catch(() => {})) // only the result must arrive
  const outcome = await callPage(projectWindow, call, onProgress, signal).then(
    (result) => asJsonResult(call, result),
    (error) => ({ error: errorText(error) }),
  )
  if (signal.aborted) return
  await answer(outcome).catch((error) =>
    answer({
      error: `${plugin}'s ${tool} answered, but its answer couldn't be delivered: ${errorText(error)}`,
    }),
  )
}

/** Sends one text at a time, and of those that come meanwhile only the last: a page can report in a tight loop. */
function latestOnly(send: (text: string) => Promise<unknown>) {
  let next: string | undefined
  let isSending = false
  async function drain() {
    isSending = true
    while (next !== undefined) {
      const text = next
      next = undefined
      await send(text)
    }
    isSending = false
  }
  return (text: string) => {
    next = text
    if (!isSending) void drain()
  }
}

function whyNotHere(projectWindow: ProjectWindow, { plugin, panel, version }: ToolCall) {
  const found = findPluginPanel(projectWindow, plugin, panel)
  if (!found) {
    return `${plugin}'s panel ${panel} isn't available in this project: the plugin may be off here, or the panel hidden by its \`when\`.`
  }
  if (found.version === version) return undefined
  return `${plugin} is now ${found.version} in this project; the call was for ${version}. Try again.`
}

async function callPage(
  projectWindow: ProjectWindow,
  { plugin, panel, tool, input }: ToolCall,
  onProgress: (text: string) => void,
  signal: AbortSignal,
) {
  const key = pluginPanelKey({ plugin, id: panel })
  projectWindow.host.showPanel(key)
  const openChannel = () => pluginPages(projectWindow).get(key)?.channel
  const channel = await pollFor(openChannel, Date.now() + PAGE_LOAD_TIMEOUT, signal)
  if (!channel) throw new Error(`${plugin}'s panel ${panel} didn't load in time.`)
  return channel.callTool(tool, input, onProgress, signal)
}

/** A message port carries more than JSON can: cycles and big integers. */
function asJsonResult({ plugin, tool }: ToolCall, result: unknown): { result: unknown } | { error: string } {
  let json: string | undefined
  try {
    json = boundedJson(result, MAX_MEASURED_LENGTH)
  } catch {
    return { error: `${plugin}'s ${tool} returned something that isn't JSON` }
  }
  if (json !== undefined && json.length <= MAX_RESULT_LENGTH) return { result: JSON.parse(json) }
  const length = json?.length.toLocaleString('en') ?? `more than ${MAX_MEASURED_LENGTH.toLocaleString('en')}`
  const limit = MAX_RESULT_LENGTH.toLocaleString('en')
  return {
    error: `${plugin}'s ${tool} returned ${length} characters of JSON; a page tool's result is at most ${limit}.`,
  }
}
