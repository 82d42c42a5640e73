/*
 * Decides whether a message from a page is a well-formed request, before anything acts on it. The
 * steps run in a fixed order: id, method, params, size, then the method's own entry in a table of
 * checks. Any of them refuses by throwing through `check`, and `readPluginUiRequest` alone turns
 * that into an answer. The checks only look: params are passed on as they came, so a default seen
 * in a check is not filled in for the code that carries out the request.
 */
import { boundedJson } from '#shared/core/bounded-json.ts'
import { isBrowserUrl } from '#shared/core/browser-url.ts'
import { countText, sizeText } from '#shared/core/limit-text.ts'
import { isOneOf } from '#shared/core/outside-values.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import { AUDIO_KINDS } from '#shared/media/audio/audio-kinds.ts'
import { LIBRARY_UPLOAD_MAX_BYTES } from '#shared/media/media-files.ts'
import { isSlug, SLUG_SOURCE } from '../plugin-id.ts'
import { panelStateIssue } from '../plugin-panel-state.ts'
import {
  PLUGIN_UI_COMPOSER_ATTACHMENTS_MAX,
  PLUGIN_UI_CONTEXT_LABEL_MAX,
  PLUGIN_UI_CONTEXT_TEXT_MAX,
  PLUGIN_UI_FETCH_METHODS,
  PLUGIN_UI_HISTORY_MAX,
  PLUGIN_UI_LIBRARY_PROMPT_MAX,
  PLUGIN_UI_MESSAGE_MAX_BYTES,
  PLUGIN_UI_MODEL_MESSAGE_MAX_BYTES,
  PLUGIN_UI_TOAST_TONES,
  STORAGE_KEY,
  type PluginUiMethod,
  type PluginUiRequest,
} from './methods.ts'
import { fetchHost } from './page-rights.ts'

/** A refusal without an id can't be answered, and is dropped. */
type Reading = { ok: true; request: PluginUiRequest } | { ok: false; id?: number; error: string }

/** Checks a message from a page. Absent parameters are read as an empty object. */
export function readPluginUiRequest(value: unknown): Reading {
  if (typeof value !== 'object' || value === null) return { ok: false, error: 'not a request' }
  // The default stands in only for undefined. Params of null stay null and are refused below.
  const { id, method, params = {} } = asRecord(value)
  // This comes before the `try` because a later refusal has to carry an id that is known to be
  // good.
  if (typeof id !== 'number' || !Number.isSafeInteger(id) || id < 0) return { ok: false, error: 'no id' }
  try {
    // The sentence is built even when the method is known, so `asText` must neither throw nor run
    // on for any value.
    check(isMethod(method), `unknown method ${asText(method)}`)
    check(isRecord(params), 'params must be an object')
    // Size comes before the method's own check, so the loops in those checks run over a message of
    // limited size. The whole message is measured, including members that are later dropped.
    checkSize(value, method)
    PARAMETER_CHECKS[method](params, method)
    // The cast is needed because the table's checks don't narrow the type of `params`. Members of
    // the message other than these three are left behind.
    return { ok: true, request: { id, method, params } as PluginUiRequest }
  } catch (error) {
    // Only a refusal becomes an answer. Any other error is a failure in the code itself and goes
    // on to the caller.
    if (error instanceof Refusal) return { ok: false, id, error: error.message }
    throw error
  }
}

class Refusal extends Error {}

function check(holds: boolean, refusal: string): asserts holds {
  if (!holds) throw new Refusal(refusal)
}

/**
 * The table of checks is also the list of methods. `hasOwn` keeps inherited names such as
 * `constructor` from counting as one.
 */
function isMethod(value: unknown): value is PluginUiMethod {
  return typeof value === 'string' && Object.hasOwn(PARAMETER_CHECKS, value)
}

/** `String` would throw for an object with a `toString` member, and may not end for nested lists. */
function asText(value: unknown) {
  // null also has typeof 'object', so it is let through to `String` and reads "null".
  return typeof value === 'object' && value !== null ? '[object Object]' : String(value)
}

/**
 * These requests get the larger limit: 300,000 characters of text pass in `models.complete`, but
 * 280,000 bytes are too many for `storage.set`.
 */
const MODEL_METHODS = new Set<PluginUiMethod>(['models.complete', 'assistant.run', 'media.generate'])

/**
 * A Blob's contents aren't part of the JSON, so they aren't limited here; a method that has to
 * limit them does so in its own check.
 */
function checkSize(request: object, method: PluginUiMethod) {
  const limit = MODEL_METHODS.has(method) ? PLUGIN_UI_MODEL_MESSAGE_MAX_BYTES : PLUGIN_UI_MESSAGE_MAX_BYTES
  let text: string | undefined
  try {
    text = boundedJson(request, limit)
  } catch {
    // A value that JSON has no form for, such as the bigint 1n, ends here.
    throw new Refusal("the request can't be sent as JSON")
  }
  // An undefined text means that the limit was passed while writing. A text that did come back is
  // measured again in UTF-8 bytes, as é is one character but two bytes.
  check(text !== undefined && new TextEncoder().encode(text).length <= limit, 'the request is too large')
}

type Params = Record<string, unknown>

const COMMAND_ID = new RegExp(`^${SLUG_SOURCE}$`)
const CALL_ID = /^[\w-]{1,100}$/
/**
 * One type and one subtype, without parameters: image/png passes, and "text/html; charset=utf-8"
 * doesn't.
 */
const MEDIA_TYPE = /^[a-z0-9.+-]+\/[a-z0-9.+-]+$/i
const HEADER_NAME = /^[a-z0-9-]{1,100}$/i

/**
 * The Record type makes a new method fail to compile until it has a check here. Entries that share
 * a function get the method's name as second argument, for their sentences.
 */
const PARAMETER_CHECKS: Record<PluginUiMethod, (params: Params, method: string) => void> = {
  'theme.get': noParameters,
  'project.info': noParameters,
  'storage.get': checkStorageKey,
  'storage.set'(params) {
    checkStorageKey(params)
    // `in` asks whether the member is there, so null passes and can mean removal.
    check('value' in params, 'storage.set needs a value; null removes the key')
  },
  'selection.get': noParameters,
  'composer.fill'({ text = '', attachments = [] }) {
    check(isString(text, 20_000), "composer.fill's text is at most 20,000 characters")
    check(
      Array.isArray(attachments) && attachments.length <= PLUGIN_UI_COMPOSER_ATTACHMENTS_MAX,
      `composer.fill's attachments are a list of at most ${PLUGIN_UI_COMPOSER_ATTACHMENTS_MAX} files`,
    )
    for (const attachment of attachments) checkAttachment(asRecord(attachment))
    check(text !== '' || attachments.length > 0, 'composer.fill needs text, attachments, or both')
  },
  'command.run'({ command }) {
    // Only the form of the id is checked, not whether the plugin has such a command.
    check(matches(command, COMMAND_ID), "command.run needs one of the plugin's command ids")
  },
  'ui.toast'({ message, tone = 'default' }) {
    check(isText(message, 500), 'ui.toast needs a message of at most 500 characters')
    check(isOneOf(PLUGIN_UI_TOAST_TONES, tone), "ui.toast's tone is one of default, success, danger")
  },
  'ui.confirm'({ title, message, confirmLabel }) {
    check(isText(title, 200), 'ui.confirm needs a title of at most 200 characters')
    check(message === undefined || isText(message, 1000), "ui.confirm's message is at most 1,000 characters")
    check(
      confirmLabel === undefined || isText(confirmLabel, 40),
      "ui.confirm's confirmLabel is at most 40 characters",
    )
  },
  'files.list'({ path, recursive = false }) {
    // The path may be left out, but an empty one is refused by `isPath`.
    check(path === undefined || isPath(path), "files.list's path is a path in the project")
    check(typeof recursive === 'boolean', "files.list's recursive is true or false")
  },
  'files.read': checkPath,
  'files.write'(params, method) {
    checkPath(params, method)
    check(isData(params.data), "files.write's data is a string or a Blob")
  },
  'files.createFolder': checkPath,
  'files.move'({ from, to }) {
    check(isPath(from) && isPath(to), 'files.move needs from and to, paths in the project')
  },
  'files.delete': checkPath,
  'history.list'({ limit = 1 }) {
    check(
      typeof limit === 'number' && Number.isInteger(limit) && limit >= 1 && limit <= PLUGIN_UI_HISTORY_MAX,
      `history.list's limit is a whole number from 1 to ${PLUGIN_UI_HISTORY_MAX}`,
    )
  },
  'usage.get': noParameters,
  'net.fetch'({ url, method = 'GET', headers = {}, body = '' }) {
    check(
      fetchHost(url) !== undefined,
      'net.fetch needs an https: address of at most 2,000 characters, without a port or user name',
    )
    check(
      isOneOf(PLUGIN_UI_FETCH_METHODS, method),
      "net.fetch's method is one of GET, HEAD, POST, PUT, PATCH, DELETE",
    )
    check(areHeaders(headers), "net.fetch's headers are at most 30 names with text values")
    check(typeof body === 'string', "net.fetch's body is text")
  },
  'browser.open'({ url }) {
    check(
      typeof url === 'string' && isBrowserUrl(url),
      'browser.open needs an http: or https: address of at most 4,000 characters, without a user name',
    )
  },
  'context.set'({ label, text }) {
    // Both members absent means that the context is cleared. With just one of them, the checks
    // below refuse the request.
    if (label === undefined && text === undefined) return
    check(
      isText(label, PLUGIN_UI_CONTEXT_LABEL_MAX),
      `context.set needs a label of at most ${PLUGIN_UI_CONTEXT_LABEL_MAX} characters, or nothing to clear it`,
    )
    check(
      isText(text, PLUGIN_UI_CONTEXT_TEXT_MAX),
      `context.set needs text of at most ${countText(PLUGIN_UI_CONTEXT_TEXT_MAX)} characters`,
    )
  },
  'models.list': noParameters,
  'models.complete'({ messages, call }, method) {
    check(Array.isArray(messages) && messages.length > 0, 'models.complete needs messages')
    for (const message of messages) checkImages(asRecord(message), "a message's images is a list")
    // `call` is optional here, whereas `assistant.run` and `media.generate` refuse a request
    // without one.
    if (call !== undefined) checkCall(call, method)
  },
  'models.cancel': checkCancel,
  'panel.open'({ panel, state }) {
    check(isSlug(panel), "panel.open needs the id of one of the plugin's panels")
    // `issue` is false without a state; otherwise it holds the sentence to refuse with, if there
    // is one.
    const issue = state !== undefined && panelStateIssue(state)
    if (issue) throw new Refusal(issue)
  },
  'assets.add': checkAddedAsset,
  'library.add': checkAddedAsset,
  'assistant.run'(params, method) {
    // An empty text passes here, unlike in most checks of text.
    check(typeof params.text === 'string', "assistant.run needs the person's text")
    checkImages(params, "assistant.run's images is a list")
    checkCall(params.call, method)
  },
  'assistant.history': noParameters,
  'assistant.clear': noParameters,
  'media.models'({ media, kind }) {
    check(media === 'image' || media === 'audio', 'media.models needs media: image or audio')
    check(
      kind === undefined || (media === 'audio' && isOneOf(AUDIO_KINDS, kind)),
      "media.models' kind is for audio: speech, sound-effect, music",
    )
  },
  'media.generate'({ images = [], call }, method) {
    check(Array.isArray(images), "media.generate's images is a list")
    // Base64 text isn't accepted here, though `checkImages` takes it for the model methods.
    for (const image of images) check(image instanceof Blob, "media.generate's images are Blobs")
    checkCall(call, method)
  },
  'media.cancel': checkCancel,
}

/**
 * Params that were sent anyway aren't refused: `theme.get` with `{ a: 1 }` passes.
 */
function noParameters() {}

function checkStorageKey({ key }: Params) {
  check(matches(key, STORAGE_KEY), 'storage keys are 1-100 letters, digits, dots, dashes or underscores')
}

function checkAttachment({ name, data, type }: Params) {
  check(isFileName(name), 'each attachment needs a file name, without slashes, of at most 200 characters')
  check(isData(data), "each attachment's data is a string or a Blob")
  check(
    type === undefined || matches(type, MEDIA_TYPE),
    "an attachment's type is a media type, such as image/png",
  )
}

function checkPath({ path }: Params, method: string) {
  check(isPath(path), `${method} needs a path in the project`)
}

function checkImages({ images = [] }: Params, notAList: string) {
  check(Array.isArray(images), notAList)
  // An entry that is no object, such as null, has no data and gets the same sentence.
  for (const image of images) check(isData(asRecord(image).data), "an image's data is a Blob or base64 text")
}

function checkCall(call: unknown, method: string) {
  check(matches(call, CALL_ID), `${method}'s call is 1-100 letters, digits, dashes or underscores`)
}

function checkCancel({ call }: Params, method: string) {
  check(matches(call, CALL_ID), `${method} needs the call it stops`)
}

function checkAddedAsset({ data, name, prompt = '' }: Params, method: string) {
  check(data instanceof Blob && data.size > 0, `${method} needs the file, as a Blob`)
  // The file's own size has to be compared here, since the size check of the message doesn't see
  // into a Blob.
  check(
    data.size <= LIBRARY_UPLOAD_MAX_BYTES,
    `${method} takes files of at most ${sizeText(LIBRARY_UPLOAD_MAX_BYTES)}`,
  )
  check(
    isFileName(name),
    `${method} needs a file name, without slashes, of at most 200 characters, such as rudidava.png`,
  )
  check(
    isString(prompt, PLUGIN_UI_LIBRARY_PROMPT_MAX),
    `${method}'s prompt is text of at most ${countText(PLUGIN_UI_LIBRARY_PROMPT_MAX)} characters`,
  )
}

function areHeaders(value: unknown) {
  if (!isRecord(value)) return false
  const headers = Object.entries(value)
  // A line break would let a value start a header of its own: 'b\r\nc: d' reads as a second header
  // named c.
  return (
    headers.length <= 30 &&
    headers.every(([name, text]) => HEADER_NAME.test(name) && isString(text, 4000) && !/[\r\n]/.test(text))
  )
}

function isFileName(value: unknown) {
  return isText(value, 200) && !['/', '\\', '\0'].some((character) => value.includes(character))
}

/**
 * An empty path and one with a NUL character are refused, as is one over 1,000 characters.
 */
function isPath(value: unknown) {
  return isString(value, 1000) && value !== '' && !value.includes('\0')
}

function isData(value: unknown) {
  return typeof value === 'string' || value instanceof Blob
}

/**
 * Text that is only spaces fails. Trimming serves just this test, so outer spaces count towards
 * `maxLength`.
 */
function isText(value: unknown, maxLength: number): value is string {
  return isString(value, maxLength) && value.trim() !== ''
}

/**
 * `length` counts UTF-16 units, so most emoji use up two or more. An empty string passes.
 */
function isString(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length <= maxLength
}

function matches(value: unknown, pattern: RegExp) {
  // `test` turns its argument into a string, so without the typeof check a missing call would
  // match `CALL_ID` as "undefined". Patterns used here must not have the g or y flag, which would
  // carry a position from one call to the next.
  return typeof value === 'string' && pattern.test(value)
}
