/*
 * Registers the messages about covers and asset files as pairs of English and Chinese when the
 * module is imported; {{path}} marks where the path goes.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  publish: {
    coverProcessFailed: [
      'This picture can’t be used as a cover. Try another one.',
      '无法将此图片用作封面。请换一张。',
    ],
    coverUnreadable: [
      'This picture can’t be opened. Choose a PNG, JPEG or WebP file.',
      '无法打开此图片。请选择 PNG、JPEG 或 WebP 文件。',
    ],
  },
  assets: {
    fileMissing: ['The file {{path}} is missing.', '文件 {{path}} 已丢失。'],
    fileUnavailable: ['The file {{path}} can’t be read.', '无法读取文件 {{path}}。'],
  },
})
