import type { Protocol } from 'devtools-protocol'
import type { DevToolsSession } from '../devtools.ts'
import type { PageEvents } from '../window.ts'

type Message = PageEvents['console'][0]
type Preview = Protocol.Runtime.ObjectPreview

/**
 * Reports what the scripts of one process log and throw, and what the browser itself has to say of them: a module that
 * it refused, a broken WebGL call. A frame in another process reports only once somebody has enabled its runtime, and
 * the browser speaks only with the Log domain enabled.
 */
export function followConsole(session: DevToolsSession, heard: (message: Message) => void) {
  session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    const source = stackTrace?.callFrames[0]
    heard({
      level: type,
      message: args.map(argumentText).join(' '),
      sourceId: source?.url,
      lineNumber: source && source.lineNumber + 1,
    })
  })
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception, url, lineNumber } }) => {
    const message = `${text} ${exception ? argumentText(exception) : ''}`.trim()
    heard({ level: 'error', message, sourceId: url, lineNumber: lineNumber + 1 })
  })
  session.on('Log.entryAdded', ({ entry: { source, level, text, url, lineNumber } }) => {
    // Failed requests have a record of their own, and taking a picture is what makes the graphics driver complain.
    const isKnown = source === 'network' || text.includes('GL Driver Message (OpenGL, Performance')
    if (isKnown || (level !== 'warning' && level !== 'error')) return
    heard({ level, message: text, sourceId: url, lineNumber: lineNumber && lineNumber + 1 })
  })
}

function argumentText({ preview, description, value }: Protocol.Runtime.RemoteObject): string {
  return preview ? previewText(preview) : (description ?? String(value))
}

/** As a developer console shows an object that is folded: `{x: 1, name: "Ann", …}`. */
function previewText({ type, subtype, description = '', properties, entries, overflow }: Preview): string {
  const isList = subtype === 'array' || subtype === 'typedarray'
  const isPlain = type === 'object' && (!subtype || isList || subtype === 'map' || subtype === 'set')
  if (!isPlain) return type === 'string' ? `"${description}"` : description // a date, an error and an element too
  const fields = properties
    .filter(({ name }) => !isList || /^\d+$/.test(name))
    .map(({ name, type: kind, value = '' }) => {
      const text = kind === 'string' ? `"${value}"` : value
      return isList ? text : `${name}: ${text}`
    })
  const members = entries?.map(
    ({ key, value }) => (key ? `${previewText(key)} => ` : '') + previewText(value),
  )
  const content = [...(members ?? fields), ...(overflow ? ['…'] : [])].join(', ')
  if (isList) return `[${content}]`
  return description === 'Object' ? `{${content}}` : `${description} {${content}}`
}
