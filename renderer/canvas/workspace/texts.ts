import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  common: { insert: ['Insert', '插入'] },
  canvas: {
    addText: ['Add text to a document', '将文本添加到文档'],
    assetCanvasWorkspace: ['Asset canvas', '素材画布'],
    board: ['Board', '画板'],
    boardOptions: ['Options for {{name}}', '“{{name}}”的选项'],
    confirmDeleteBoard: [
      '“{{name}}” and its nodes will be deleted. Documents, tables and media files stay in the project.',
      '将删除“{{name}}”及其节点。文档、表格和媒体文件仍会保留在项目中。',
    ],
    deleteBoard: ['Delete board', '删除画板'],
    designWorkspace: ['Design canvas', '设计画布'],
    document: ['Document', '文档'],
    draftKind: {
      board: ['a board', '画板'],
      documents: ['a document', '文档'],
      tables: ['a table', '表格'],
    },
    draftRefused: [
      'There is no room for a backup of your unsaved changes. Keep this window open until they are saved.',
      '没有空间备份未保存的修改。保存成功前请不要关闭此窗口。',
    ],
    foundDraft: {
      deleted: [
        'Unsaved changes to {{what}} were kept, because it has been deleted.',
        '{{what}}已被删除，其未保存的修改已为你保留。',
      ],
      invalid: [
        'Unsaved changes to {{what}} were found, but can’t be restored.',
        '发现了{{what}}的未保存修改，但无法恢复。',
      ],
      restored: [
        'Unsaved changes to {{what}} were found, from before the project’s files were restored.',
        '发现了{{what}}在项目文件恢复之前的未保存修改。',
      ],
    },
    insertImage: ['Insert image', '插入图片'],
    mainBoard: ['Main', '主画板'],
    moveDown: ['Move down', '下移'],
    moveUp: ['Move up', '上移'],
    newBoard: ['New board', '新建画板'],
    noDocuments: ['First add a document node to the board.', '请先在画板上添加一个文档节点。'],
    renameBoard: ['Rename board', '重命名画板'],
    restoreWorkspace: [
      'Repair or restore the canvas files, then reload',
      '请修复或恢复画布文件，然后重新加载',
    ],
    retrySyncAction: ['Try now', '立即重试'],
    selectDocument: ['Choose a document', '选择文档'],
    selectedCount: [' · {{count}} selected', ' · 已选 {{count}} 个'],
    syncPaused: ['Changes made elsewhere aren’t coming in.', '暂时无法同步别处的修改。'],
    untitledBoard: ['Untitled', '未命名画板'],
  },
})
