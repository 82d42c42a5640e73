import { constants } from 'node:fs'

/** Opens a file whose place anything may have taken since it was checked: a link is refused, a pipe doesn't block. */
export const READ_NO_LINK = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)
