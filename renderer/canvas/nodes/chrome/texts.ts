/*
 * Registers the texts for the controls around canvas nodes, in English and Chinese. Registration
 * is a side effect of the import, so modules that look up these keys import this one without
 * taking a name from it.
 */
import { addTexts } from '../../../i18n/dictionaries.ts'

// Group and entry form the key, as in `canvasNode.recheck`, and each pair holds English first.
// Names in double braces are filled from the values passed to `t`, so both languages must use the
// same ones: index 2 and count 5 give "Version 2 of 5".
addTexts({
  assetCanvas: {
    cancelGeneration: ['Stop generating', '停止生成'],
    openSettings: ['Open Settings', '打开设置'],
    stale: ['Outdated', '已过时'],
    staleHint: [
      'An input changed after this was generated. Click to regenerate.',
      '生成之后输入已更改。点击可重新生成。',
    ],
  },
  canvasInteraction: {
    addContext: ['Add context', '添加上下文'],
    canvasReference: ['Pick from canvas', '从画布选择'],
    continueFromNode: ['Use this node to create', '用此节点创建'],
    disconnect: ['Disconnect nodes', '断开节点'],
    expandPrompt: ['Expand prompt editor', '展开提示词编辑器'],
    promptEditor: ['Prompt editor', '提示词编辑器'],
  },
  canvasNode: {
    byAgent: ['Agent', 'Agent'],
    byAgentHint: ['The agent made this version', '此版本由 Agent 生成'],
    expandText: ['Expand text', '展开文本'],
    nextVersion: ['Next version', '下一个版本'],
    previousVersion: ['Previous version', '上一个版本'],
    recheck: ['Check {{name}} again', '重新检查 {{name}}'],
    recheckDetail: ['Check {{name}} again: {{error}}', '重新检查 {{name}}：{{error}}'],
    references: ['References', '参考'],
    renameNode: ['Rename {{name}}', '重命名 {{name}}'],
    resetSize: ['Reset size', '重置大小'],
    versionOf: ['Version {{index}} of {{count}}', '第 {{index}} 个版本，共 {{count}} 个'],
    versions: ['Versions', '版本'],
  },
  textComposer: {
    generate: ['Write text', '生成文本'],
    label: ['Instruction', '指令'],
    placeholder: ['Describe what to write', '描述要写的内容'],
  },
})
