/*
 * Registers the English and Chinese texts of the canvas menus when it is imported, which is why
 * the menu modules import it without naming anything. Each pair is English first.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

// Nested keys are joined with dots, as in `assetCanvas.group.plugins`. The two `Target` texts are
// short because they appear beneath "Add to".
addTexts({
  assetCanvas: {
    addFromLibrary: ['Add from assets', '从素材库添加'],
    addNode: ['Add node', '添加节点'],
    addTo: ['Add to', '添加到'],
    addToDocument: ['Add to document', '添加到文档'],
    addToDocumentTarget: ['Document', '文档'],
    addToProject: ['Add to project…', '添加到项目…'],
    addToProjectTarget: ['Project…', '项目…'],
    batchRun: ['Run with other images…', '换用其他图片批量运行…'],
    canvasActions: ['Canvas actions', '画布操作'],
    copyNode: ['Copy', '复制'],
    copyNodeId: ['Copy node ID', '复制节点 ID'],
    download: ['Download', '下载'],
    existingFiles: ['Documents and tables', '文档和表格'],
    fromLibrary: ['From assets', '从素材库选择'],
    group: {
      assets: ['Assets', '素材'],
      nodes: ['Nodes', '节点'],
      plugins: ['Plugins', '插件'],
    },
    nodeActions: ['Node actions', '节点操作'],
    paste: ['Paste', '粘贴'],
    redo: ['Redo', '重做'],
    regenerateFrom: ['Regenerate from here', '从此处重新生成'],
    undo: ['Undo', '撤销'],
    ungroup: ['Ungroup', '取消分组'],
    uploading: ['Uploading…', '正在上传…'],
  },
})
