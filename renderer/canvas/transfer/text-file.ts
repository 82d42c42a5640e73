/** What each language's Windows, and so its spreadsheet program, writes when it doesn't write UTF-8. */
const SYSTEM_ENCODINGS: [languages: RegExp, encoding: string][] = [
  [/^zh-(?:tw|hk|mo|hant)/i, 'big5'],
  [/^zh/i, 'gb18030'],
  [/^ja/i, 'shift_jis'],
  [/^ko/i, 'euc-kr'],
  [/^(?:ru|uk|be|bg|mk|sr)/i, 'windows-1251'],
  [/^(?:pl|cs|sk|hu|sl|hr|ro|bs|sq)/i, 'windows-1250'],
  [/^el/i, 'windows-1253'],
  [/^tr/i, 'windows-1254'],
  [/^he/i, 'windows-1255'],
  [/^(?:ar|fa|ur)/i, 'windows-1256'],
  [/^(?:et|lv|lt)/i, 'windows-1257'],
  [/^vi/i, 'windows-1258'],
  [/^th/i, 'windows-874'],
]

/** The text of a file in UTF-8, in UTF-16 with its mark, or else as the person's system would read it. */
export async function readTextFile(file: Blob, language = navigator.language): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer())
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder('utf-16le').decode(bytes)
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return new TextDecoder('utf-16be').decode(bytes)
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    const encoding = SYSTEM_ENCODINGS.find(([languages]) => languages.test(language))?.[1] ?? 'windows-1252'
    return new TextDecoder(encoding).decode(bytes)
  }
}
