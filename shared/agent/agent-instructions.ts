/** The longest that a person's own instructions for every agent may be. */
export const USER_INSTRUCTIONS_MAX_CHARACTERS = 8000
