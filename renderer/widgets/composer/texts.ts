import {
  MAX_ATTACHMENT_BATCH_BYTES,
  MAX_ATTACHMENT_BYTES,
  MAX_ATTACHMENT_FILES,
} from '#shared/core/file-transfer.ts'
import { countText, sizeText } from '#shared/core/limit-text.ts'
import { addTexts } from '../../i18n/dictionaries.ts'

const FILE = sizeText(MAX_ATTACHMENT_BYTES)
const MESSAGE = sizeText(MAX_ATTACHMENT_BATCH_BYTES)
const COUNT = countText(MAX_ATTACHMENT_FILES)

addTexts({
  newGame: {
    placeholder: {
      'web-game': ['Describe the game you have in mind…', '描述你想做的游戏…'],
      general: ['Describe the game and how it should be made…', '描述游戏以及制作方式…'],
      'asset-canvas': ['Describe the art, sound or models you need…', '描述你需要的美术、声音或模型…'],
      'godot-game': ['Describe the game you have in mind…', '描述你想做的游戏…'],
    },
  },
  composer: {
    prompt: ['Prompt', '提示词'],
    drop: ['Drop files to attach them', '松开即可添加文件'],
  },
  creator: { planPlaceholder: ['Describe what to plan…', '描述要计划的内容…'] },
  attachments: {
    files: ['Attached files', '附件'],
    images: ['Attached images', '已添加的图片'],
    remove: ['Remove {{name}}', '移除 {{name}}'],
    readFailed: ['Couldn’t read {{name}}. Try adding it again.', '无法读取 {{name}}。请重新添加。'],
    tooLarge: [`Each file can be up to ${FILE}.`, `每个文件不能超过 ${FILE}。`],
    tooMany: [`You can attach up to ${COUNT} files to a message.`, `每条消息最多可添加 ${COUNT} 个文件。`],
    batchTooLarge: [
      `The files of a message can be up to ${MESSAGE} together.`,
      `每条消息的文件总大小不能超过 ${MESSAGE}。`,
    ],
  },
})
