/** A Skill's picture in lists, at the top of its folder. It is meant for people, so agents never get it. */
export const SKILL_COVER_FILE = /^cover\.(?:png|jpe?g|webp|gif)$/i
