import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  canvas: {
    boardConflict: [
      'This board was also changed elsewhere. “Keep mine” drops those changes, finished generations included. “Use saved version” drops all your unsaved edits and the undo history.',
      '此画板在别处也被修改了。“保留我的版本”会丢弃那些修改（包括已完成的生成结果）；“使用已保存的版本”会丢弃你所有未保存的编辑和撤销记录。',
    ],
    boardEditedElsewhere: [
      'This board was also changed elsewhere. Choose which version to keep.',
      '此画板在别处也被修改了，请选择要保留的版本。',
    ],
    boardSurface: ['Board', '画板'],
    reloadBeforeSaving: ['Reload the board before saving.', '请先重新加载画板再保存。'],
  },
  assetCanvas: {
    addUpTo_one: ['You can add {{count}} more reference image.', '还可以添加 {{count}} 张参考图。'],
    addUpTo_other: [
      'You can add up to {{count}} more reference images.',
      '最多还可以添加 {{count}} 张参考图。',
    ],
    assetFileUnavailable: ['The file isn’t in this project.', '此项目中没有该文件。'],
    batchAction: ['Run {{count}} images · {{runs}} generations', '运行 {{count}} 张图片 · 生成 {{runs}} 次'],
    batchTitle: ['Run with other images', '用其他图片批量运行'],
    copyFailed: ['Couldn’t copy: {{error}}', '无法复制：{{error}}'],
    copyImageFailed: [
      'The node was copied, but its image can’t be pasted into other programs.',
      '节点已复制，但其图片无法粘贴到其他程序。',
    ],
    downloadFailed: ['Couldn’t download: {{error}}', '无法下载：{{error}}'],
    dropFiles: ['Drop files to add them to the board', '松开即可将文件添加到画板'],
    emptyHint: ['Double-click to add a node, or drop files here.', '双击添加节点，或将文件拖到这里。'],
    emptyTitle: ['This board is empty', '画板还是空的'],
    expandedText: ['Text editor', '文本编辑器'],
    groupDependencyCycle: [
      'Nodes of this group use each other in a loop. Remove one of those connections.',
      '该分组中的节点互相引用形成了循环，请移除其中一条连线。',
    ],
    groupDependencyFailed: ['A node that it uses failed.', '它引用的节点运行失败。'],
    groupGenerationFailed: ['The generation didn’t finish.', '生成未能完成。'],
    groupNodeUnavailable: ['This node is busy or was removed.', '该节点正忙或已被删除。'],
    groupTooLarge: ['These nodes are too far apart for one group.', '这些节点相距太远，无法放入同一个分组。'],
    groupUpToDate: ['Everything in this group is already made', '该分组的内容都已生成'],
    groupUpToDateHint: [
      'To make one of its nodes again, generate that node.',
      '如需重新生成某个节点，请在该节点上生成。',
    ],
    importing: ['Importing…', '正在导入…'],
    reloadDuringImport: [
      'Files are still being imported. Reload anyway, without the rest?',
      '仍在导入文件。是否放弃其余文件并重新加载？',
    ],
    importRunning: ['Another import is still running.', '另一个导入仍在进行中。'],
    instructionRequired: ['First say what to write.', '请先说明要写什么。'],
    textChanged: [
      'This text was changed while the model wrote, so it was left as it is.',
      '生成期间文本已被修改，因此保留了现有文本。',
    ],
    loadFailed: ['Couldn’t open this board', '无法打开此画板'],
    loading: ['Opening the canvas…', '正在打开画布…'],
    modeAccepts_one: ['This mode takes {{count}} more image.', '此模式还可以添加 {{count}} 张图片。'],
    modeAccepts_other: ['This mode takes {{count}} more images.', '此模式还可以添加 {{count}} 张图片。'],
    noMoreReferences: ['This model takes no more reference images.', '此模型无法再添加参考图。'],
    nothingToPaste: [
      'The clipboard holds no files or nodes that a board can take.',
      '剪贴板中没有可放入画板的文件或节点。',
    ],
    pasteMediaMissing: [
      'A media file of the copied nodes no longer exists.',
      '所复制节点的某个媒体文件已不存在。',
    ],
    pasteProject: [
      'Documents, tables and files can only be pasted within their own project.',
      '文档、表格和文件只能在所属项目内粘贴。',
    ],
    regenerateAction: ['Regenerate', '重新生成'],
    regenerateDescription_one: [
      'This runs {{count}} generation. Your provider may charge for it.',
      '将运行 {{count}} 次生成，服务商可能会收费。',
    ],
    regenerateDescription_other: [
      'This runs up to {{count}} generations: this node and those that use it. Your provider may charge for each.',
      '最多将运行 {{count}} 次生成（此节点及引用它的节点），服务商可能会对每次生成收费。',
    ],
    regenerateTitle: ['Regenerate from this node?', '从此节点重新生成？'],
    reload: ['Reload board', '重新加载画板'],
    saveFailed: ['The board isn’t saved.', '画板尚未保存。'],
    sendFailed: ['Couldn’t add it to a project: {{error}}', '无法添加到项目：{{error}}'],
    transferFailed: ['Couldn’t add that to the board.', '无法添加到画板。'],
  },
  canvasInteraction: {
    connection: ['Connection', '连线'],
    noCompatibleNodes: ['No compatible node types', '没有可连接的节点类型'],
    referenceMode: ['Select reference nodes', '选择参考节点'],
    referenceModeHint: [
      'Click a node to add or remove it · {{count}} linked',
      '点击节点以添加或移除 · 已连接 {{count}} 个',
    ],
    removeReference: ['Remove reference: {{name}}', '移除参考：{{name}}'],
    returnToNode: ['Return to node', '回到节点'],
    selectReference: ['Select reference: {{name}}', '选择参考：{{name}}'],
    unavailableReference: ['Unavailable reference: {{name}}', '不可用的参考：{{name}}'],
  },
})
