// How the built-in session words a failure that no provider reports. The error rules know these beginnings.

export const NO_ANSWER = 'The model ended its turn without an answer.'
/** Followed by the time. */
export const ANSWER_CUT = 'The answer broke off twice after'
