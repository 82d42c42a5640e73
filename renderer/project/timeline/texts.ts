/*
 * Passes the timeline's interface texts to the dictionaries as a side effect of being imported.
 * Components that call `t` with these keys therefore import it without taking any name from it.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

// Nesting gives the dotted key: `earlierMessages` under `timeline` is read as
// `timeline.earlierMessages`. A leaf is a pair with English first and Chinese second, so swapping
// the two would show the wrong language. Placeholders such as `{{model}}` stand in both halves and
// have to be renamed together.
addTexts({
  composer: {
    selectedTextActions: ['Selected text', '所选文本'],
  },
  designDoc: { addToChat: ['Add to chat', '添加到对话'] },
  timeline: {
    unseenImages: [
      '{{model}} doesn’t get images. If it can see them, turn on “Image input” in its settings.',
      '{{model}} 收不到图片。如果它能识别图片，请在其设置中打开“图片输入”。',
    ],
    refusedImages: [
      '{{model}} can’t see images here. The agent went on without them.',
      '{{model}} 在此处无法识别图片。Agent 已在没有图片的情况下继续。',
    ],
    attachmentKind: {
      image: ['image', '图片'],
      text: ['text', '文本'],
      document: ['document', '文档'],
      audio: ['audio', '音频'],
      video: ['video', '视频'],
      model: ['3D model', '3D 模型'],
      archive: ['archive', '压缩包'],
      binary: ['file', '文件'],
    },
    attachedImage: ['Attached image {{number}}', '附带的图片 {{number}}'],
    branchAction: ['Branch', '创建分支'],
    branchChat: ['Branch into a new conversation', '从此处创建新对话'],
    branchConfirm: [
      'A new conversation begins with everything up to this answer. The project’s files stay as they are.',
      '新对话将包含到此回答为止的全部内容。项目文件保持不变。',
    ],
    copyMessage: ['Copy message', '复制消息'],
    copyResponse: ['Copy answer', '复制回答'],
    earlierMessages: ['Show earlier messages', '显示更早的消息'],
    editMessage: ['Edit message', '编辑消息'],
    editorContext: ['Sent along', '随附内容'],
    fromAgent: ['Answer of the agent', 'Agent 的回答'],
    fromPerson: ['Your message', '你的消息'],
    goOn: ['Continue where you left off.', '请从中断的地方继续。'],
    noAnswer: [
      'The model answered with nothing. Send the message again, or choose another model.',
      '模型没有给出任何回答。请重新发送消息，或选择其他模型。',
    ],
    pluginMention: ['Plugin {{name}}', '插件 {{name}}'],
    pluginSource: ['Sent by {{plugin}}', '由 {{plugin}} 发送'],
    pluginSourceDetails: ['About this message', '关于此消息'],
  },
})
