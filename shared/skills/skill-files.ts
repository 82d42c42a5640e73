/** Lowercase words joined by single hyphens. A Skill's name is its folder's name. */
export const SKILL_NAME_PATTERN = '^[a-z0-9]+(?:-[a-z0-9]+)*$'
export const SKILL_NAME_MAX_LENGTH = 64

const NAME = new RegExp(SKILL_NAME_PATTERN)

export function isSkillName(value: unknown): value is string {
  return typeof value === 'string' && value.length <= SKILL_NAME_MAX_LENGTH && NAME.test(value)
}

/** The block at the start of a `SKILL.md`; its YAML is the first group. */
export const FRONT_MATTER = /^---[ \t]*\r?\n((?:[^]*?\n)??)---[ \t]*(?:\r?\n|$)/

/** A Skill's picture in lists, at the top of its folder. It is meant for people, so agents never get it. */
export const SKILL_COVER_FILE = /^cover\.(?:png|jpe?g|webp|gif)$/i

/** Files that are only ever shown as plain text, so that none of them runs. */
export const SKILL_TEXT_EXTENSIONS: ReadonlySet<string> = new Set(
  '.md .markdown .txt .json .yaml .yml .toml .csv .py .js .mjs .cjs .ts .sh .gd .cs .lua .html .css .xml'.split(
    ' ',
  ),
)

/** The limit of one archive (a chosen ZIP, a download from GitHub or the market) and of each Skill that is taken from it. */
export const SKILL_ARCHIVE_MAX_BYTES = 100 * 1024 * 1024
export const SKILL_ARCHIVE_MAX_ENTRIES = 5000
