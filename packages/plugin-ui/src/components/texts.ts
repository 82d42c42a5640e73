const en = {
  running: 'Running…',
  nothingYet: 'Nothing here yet',
  noImage: 'No image',
  brokenImage: 'The image can’t be shown',
  chooseFile: 'Choose a file',
  chooseFiles: 'Choose files',
  orDrop: 'or drop it here',
  orDropSeveral: 'or drop them here',
  wrongFile: 'That kind of file can’t be used here',
  done: 'Done',
}

const zhCN: typeof en = {
  running: '正在运行…',
  nothingYet: '暂无内容',
  noImage: '暂无图片',
  brokenImage: '无法显示这张图片',
  chooseFile: '选择文件',
  chooseFiles: '选择文件',
  orDrop: '或拖放到这里',
  orDropSeveral: '或拖放到这里',
  wrongFile: '这里不能使用这种文件',
  done: '已完成',
}

export const TEXTS = { en, 'zh-CN': zhCN }
