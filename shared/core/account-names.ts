// The rules of the account service, so that the application refuses exactly the names that the service would.

export const ACCOUNT_NAME_MAX_LENGTH = 24
export const ACCOUNT_RENAMES_PER_DAY = 5

/** Words that would let a name pass for the application or its staff. */
const RESERVED_PARTS = ['brivalto', 'official', '官方', '管理员', '客服']
const ZERO_WIDTH_JOINER = /\u200D/gu

export type AccountNameProblem = 'empty' | 'long' | 'characters' | 'reserved'

export function normalizeAccountName(name: string): string {
  return name
    .normalize('NFC')
    .replace(/\p{White_Space}+/gu, ' ')
    .trim()
}

/** Why a normalised name can't be chosen, or `undefined`. */
export function accountNameProblem(name: string): AccountNameProblem | undefined {
  if (name === '') return 'empty'
  if (Array.from(name).length > ACCOUNT_NAME_MAX_LENGTH) return 'long'
  // Direction overrides and invisible characters could make a name read as another; emoji need the joiner.
  const joined = name.replace(ZERO_WIDTH_JOINER, '')
  if (/[\p{Cc}\p{Cf}\p{Co}]/u.test(joined)) return 'characters'
  const letters = joined.toLowerCase().replace(/[\p{White_Space}\p{P}\p{S}\p{M}]/gu, '')
  if (RESERVED_PARTS.some((part) => letters.includes(part))) return 'reserved'
  return undefined
}
