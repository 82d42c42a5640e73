/*
 * Turns whatever an update step threw into the record that the interface shows. `updateFailure`
 * first makes a redacted, shortened `detail` text, `classify` picks a code from that text, the
 * error's class and the phase, and the code selects the title and message. Several codes rest on
 * wording alone, so the order of the tests matters as much as the patterns.
 */
import { errorMessage } from '#shared/core/error-message.ts'
import type { UpdateFailure, UpdatePhase } from '#shared/desktop/update-state.ts'

const MAX_DETAIL_LENGTH = 2000

/** The application could not be readied for an update: work wasn't saved, or the services didn't stop. */
export class DesktopUpdatePreparationError extends Error {
  override name = 'DesktopUpdatePreparationError'
  readonly reason: 'save' | 'shutdown'

  constructor(reason: 'save' | 'shutdown', cause: unknown) {
    // The cause's text becomes the message, so `classify` can still match it, as with a `save`
    // failure that mentions AppTranslocation.
    super(errorMessage(cause), { cause })
    this.reason = reason
  }
}

/**
 * The `Record` type makes a new code fail to compile until it has a title and a message here.
 */
const TEXTS: Record<UpdateFailure['code'], [title: string, message: string]> = {
  location: [
    'Move Brivalto to Applications to update',
    "macOS is running Brivalto from a read-only copy, so the update can't replace it. Quit Brivalto, drag it into Applications in Finder, open it from there and update again.",
  ],
  save: [
    'Your work could not be saved',
    'The update did not start. Return to the workspace, resolve the save issue, then try again.',
  ],
  shutdown: [
    'A background service did not stop',
    'The update did not start because Brivalto could not close safely. Try again after the current task finishes.',
  ],
  verification: [
    'The downloaded update could not be verified',
    'The update file may be incomplete or modified. Download it again; the current version was not changed.',
  ],
  storage: [
    'There is not enough disk space',
    'Free some space on the system drive, then try the update again. Your projects and conversations are unchanged.',
  ],
  permission: [
    process.platform === 'win32'
      ? 'Windows blocked access to the update files'
      : 'The update files can’t be changed',
    'Close other Brivalto windows and try again. If it still fails, security software or administrator permissions may be blocking the installer.',
  ],
  network: [
    'The update download was interrupted',
    'Check the network or proxy settings, then try again. The current version is still available.',
  ],
  installer: [
    'The update installer could not start',
    'The downloaded update is still available. Close other Brivalto windows and try again.',
  ],
  unknown: [
    'Update could not be completed',
    'Brivalto is still available at the current version. Try again or copy the details if the problem continues.',
  ],
}

const NETWORK_WORDS = [
  /enotfound|eai_again|econn|getaddrinfo|host not found|network|internet|timeout|timed out|http status|status code/i,
  /err_(?:name_not_resolved|connection_|timed_out|address_unreachable|(?:proxy|tunnel)_connection_failed|cert_)/i,
]

/** A failure as the interface shows it. */
export function updateFailure(error: unknown, phase: UpdatePhase, version?: string): UpdateFailure {
  // The name goes in front because `classify` searches this text too: a `TimeoutError` counts as
  // `network` through its name if no earlier test matches. Tabs and line breaks survive the
  // removal of control characters.
  const detail = (error instanceof Error ? `${error.name}: ${error.message}` : String(error))
    .replace(/(https?:\/\/[^\s?]+)\?\S*/gi, '$1?[redacted]') // a signed download address holds a secret
    // oxlint-disable-next-line no-control-regex -- control characters are what is removed
    .replace(/[\0-\x08\x0B\f\x0E-\x1F\x7F]/g, '')
    .slice(0, MAX_DETAIL_LENGTH)
  const code = classify(error, detail, phase)
  const [title, message] = TEXTS[code]
  // A failure in `prepare` is retried as `install`, the other phases as themselves; an empty
  // version is left out.
  return {
    type: 'error',
    phase,
    code,
    title: code === 'network' && phase === 'check' ? 'Could not check for updates' : title,
    message,
    detail,
    retry: phase === 'prepare' ? 'install' : phase,
    ...(version && { version }),
    dataSafe: true,
  }
}

function classify(error: unknown, detail: string, phase: UpdatePhase): UpdateFailure['code'] {
  // The first match wins. Location comes before the class check, so a preparation error with
  // `AppTranslocation` in its text gives `location`, not `save`.
  if (/read-only volume|apptranslocation/i.test(detail)) return 'location'
  if (error instanceof DesktopUpdatePreparationError) return error.reason
  if (/sha512|checksum|signature|corrupt|integrity/i.test(detail)) return 'verification'
  if (/enospc|not enough space|no space left|disk full/i.test(detail)) return 'storage'
  if (/eacces|eperm|access denied|permission|not permitted/i.test(detail)) return 'permission'
  if (NETWORK_WORDS.some((words) => words.test(detail))) return 'network'
  // No wording matched, so the phase decides: `It would not run` gives `installer` during
  // `install` and `unknown` during `download`.
  return phase === 'install' ? 'installer' : 'unknown'
}
