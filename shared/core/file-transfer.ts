// What a person can attach to a message; shell, interface and service keep to the same limits.

export const MAX_ATTACHMENT_BYTES = 500 * 1024 * 1024
/** The limit of one message. */
export const MAX_ATTACHMENT_FILES = 1000
export const MAX_ATTACHMENT_BATCH_BYTES = 1024 * 1024 * 1024
