// How the built-in session words a failure that no provider reports. The error rules know these beginnings.

export const NO_ANSWER = 'The model ended its turn without an answer.'
/** Followed by the time. */
export const ANSWER_CUT = 'The answer broke off twice after'
/** A tool call that was too long, or nothing but thinking. */
export const CUT_AT_LIMIT = 'The answer was cut at the length limit, and nothing of it could be used.'
