import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  assets: {
    fileMissing: ['The file {{path}} is missing.', '文件 {{path}} 已丢失。'],
    fileUnavailable: ['The file {{path}} can’t be read.', '无法读取文件 {{path}}。'],
  },
})
