import { MAX_ASSET_CANVAS_NODES } from '#shared/canvas/canvas-limits.ts'
import { countText } from '#shared/core/limit-text.ts'
import { addTexts } from '../i18n/dictionaries.ts'

const NODES = countText(MAX_ASSET_CANVAS_NODES)

addTexts({
  canvas: {
    timeout: ['The canvas took too long to answer. Try again.', '画布响应超时，请重试。'],
    actionFailed: ['That didn’t work.', '操作未成功。'],
    loadFailed: ['The canvas couldn’t be opened.', '无法打开画布。'],
    reloadWorkspace: ['Reload', '重新加载'],
    useDisk: ['Use saved version', '使用已保存的版本'],
    keepMine: ['Keep mine', '保留我的版本'],
    retrySave: ['Save again', '重新保存'],
    backToCanvas: ['Back to canvas', '返回画布'],
    documentNotFound: ['This document no longer exists.', '该文档已不存在。'],
    copyUnsaved: ['Copy content', '复制内容'],
    discardUnsaved: ['Discard', '丢弃'],
  },
  assetCanvas: {
    nodeLimit: [`A board holds at most ${NODES} nodes.`, `一个画板最多容纳 ${NODES} 个节点。`],
    canvasFull: [
      'This board is full. Remove nodes or use another board.',
      '画板已满，请删除节点或换一个画板。',
    ],
    groupName: ['Group', '分组'],
    missingAsset: ['Missing asset', '素材已丢失'],
    missingNode: ['Missing node', '节点已丢失'],
  },
})
