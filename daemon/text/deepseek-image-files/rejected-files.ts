import { isRecord } from '#shared/core/record.ts'
import { peekJson } from '../json-request.ts'
import type { UsedFile } from '../provider-files/file-records.ts'

const STATUSES = new Set([400, 404, 410, 422])
const FILE_ID = /file-api-[a-zA-Z0-9_-]+/g
const NOT_FOUND = 'not[ _-]?found'
const SPEAKS_OF_FILE = new RegExp(`\\bfile(?:[_ -]?(?:id|deleted|expired|${NOT_FOUND}))?\\b`, 'i')
const IS_MISSING = new RegExp(
  `expired|deleted|${NOT_FOUND}|do(?:es)? not exist|not created under (?:this|your) account`,
  'i',
)
const IS_INVALID = /invalid[_ -]file[_ -]id|file[_ -]id[_ -]invalid|file[_ ]id is invalid\b/i

/** The files that a response reports as missing. Doesn't consume the response. */
export async function rejectedFiles(response: Response, used: readonly UsedFile[]): Promise<UsedFile[]> {
  if (used.length === 0 || !STATUSES.has(response.status)) return []
  const body = await peekJson(response)
  if (!isRecord(body) || !isRecord(body.error)) return []
  const { code, type, message } = body.error
  const detail = [code, type, message].filter((text) => typeof text === 'string').join(' ')
  const text = detail.replaceAll(FILE_ID, 'file_id')
  if (!SPEAKS_OF_FILE.test(text) || !(IS_MISSING.test(text) || IS_INVALID.test(text))) return []
  const named = new Set(detail.match(FILE_ID))
  return named.size > 0 ? used.filter(({ id }) => named.has(id)) : [...used]
}
