/*
 * Importing this module registers the dock's texts as a side effect; it exports nothing.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

// Each pair holds English first, then Chinese, and both must carry the same placeholders, such as
// `{{area}}`. The keys under `area` match the dock's area names.
addTexts({
  panels: {
    add: ['Add a panel', '添加面板'],
    all: ['All panels', '所有面板'],
    area: {
      left: ['Left', '左侧'],
      center: ['Center', '中间'],
      right: ['Right', '右侧'],
      bottom: ['Bottom', '底部'],
    },
    areaPanels: ['Panels: {{area}}', '面板：{{area}}'],
    close: ['Close {{title}}', '关闭{{title}}'],
    closeOthers: ['Close others', '关闭其他'],
    fromPlugin: ['{{title}} · {{plugin}}', '{{title}} · {{plugin}}'],
    fromPlugins: ['From plugins', '来自插件'],
    maximize: ['Maximize', '最大化'],
    restore: ['Restore', '还原'],
    moreTools: ['More tools', '更多工具'],
    moveTo: ['Move to: {{area}}', '移到：{{area}}'],
    reset: ['Reset layout', '重置布局'],
    resize: ['Size of the area: {{area}}', '区域大小：{{area}}'],
  },
})
