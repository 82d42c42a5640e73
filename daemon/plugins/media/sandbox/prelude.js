// Runs inside the adapter's virtual machine, before the adapter. Its value is what the thread calls: `call`, `settle`
// and `describe`. An adapter may replace any global, so what `host` stands on is taken first.
;(() => {
  const send = globalThis.__brivaltoFetch
  const writeLog = globalThis.__brivaltoLog
  delete globalThis.__brivaltoFetch
  delete globalThis.__brivaltoLog
  const { stringify, parse } = JSON
  const { freeze } = Object
  const { apply } = Reflect
  const text = String
  const SafeError = Error
  const SafePromise = Promise

  /** By request id: how to settle the promise that its `host.fetch` waits for. */
  const pending = { __proto__: null }
  let requests = 0

  const fetch = async (url, init) => {
    const id = text(++requests)
    const request = stringify({ ...init, url: text(url) })
    return new SafePromise((resolve, reject) => {
      pending[id] = { resolve, reject }
      const refusal = send(id, request)
      if (refusal === undefined) return
      delete pending[id]
      reject(new SafeError(refusal))
    })
  }

  function response({ status, headers, file, metadata, requestId }, body) {
    const readText = () => {
      if (file !== undefined) throw new SafeError('This response is a host-owned file')
      return body
    }
    return freeze({
      status,
      ok: status >= 200 && status < 300,
      headers: freeze(headers),
      ...(requestId !== undefined && { requestId }),
      ...(metadata !== undefined && { metadata: freeze(metadata) }),
      text: readText,
      json: () => parse(readText()),
      file() {
        if (file === undefined) throw new SafeError('This response has no host-owned file')
        return { file }
      },
    })
  }

  const host = freeze({
    fetch,
    async submit(id, url, init) {
      if (typeof id !== 'string') throw new SafeError('host.submit needs a stable submission id')
      return fetch(url, { ...init, submission: id })
    },
    async reuse(id) {
      if (typeof id !== 'string') throw new SafeError('host.reuse needs a stable prerequisite id')
      return (await fetch('', { reuse: id })).json()
    },
    log(message) {
      writeLog(text(message))
    },
  })

  return [
    async function call(exports, kind, step, args) {
      const section = exports.default?.[kind]
      const run = section?.[step]
      if (typeof run !== 'function') throw new SafeError(`it has no ${kind}.${step}`)
      const value = await apply(run, section, [...parse(args), host])
      return value === undefined ? 'null' : stringify(value)
    },
    /** With `head`, the JSON of an answer without its body, the request has succeeded; else `text` says why not. */
    function settle(id, text, head) {
      const request = pending[id]
      if (!request) return
      delete pending[id]
      if (head === undefined) request.reject(new SafeError(text))
      else request.resolve(response(parse(head), text))
    },
    function describe(error) {
      try {
        const message = typeof error === 'string' ? error : error.message
        return typeof message === 'string' ? message.slice(0, 1000) : 'an error'
      } catch {
        return 'an error'
      }
    },
  ]
})()
