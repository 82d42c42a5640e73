import { StringDecoder } from 'node:string_decoder'

const IS_CHINESE_WINDOWS =
  process.platform === 'win32' && Intl.DateTimeFormat().resolvedOptions().locale === 'zh-CN'

/** Programs write UTF-8, but the command interpreter of Chinese Windows says in GBK which program is missing. */
export function outputDecoder(isChineseWindows = IS_CHINESE_WINDOWS): (bytes: Buffer) => string {
  const utf8 = new StringDecoder('utf8')
  return (bytes) => {
    const text = utf8.write(bytes)
    return isChineseWindows && text.includes('\uFFFD') ? new TextDecoder('gbk').decode(bytes) : text
  }
}
