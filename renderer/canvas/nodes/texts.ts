/*
 * Registers the node texts as an import side effect, so modules that call `t` with these keys
 * import it for that alone. Each leaf is a pair, English first and Chinese second.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

// A name in double braces is filled in by the caller and must match in both languages. `connect`
// with `media.image` gives `Connect an image`, so the article belongs to the medium's text.
addTexts({
  assetCanvas: {
    file: ['File', '文件'],
    folder: ['Folder', '文件夹'],
    libraryImage: ['Library image', '素材库图片'],
    node: {
      animate3d: ['Animation', '动画'],
      audio: ['Audio', '音频'],
      document: ['Document', '文档'],
      image: ['Image', '图片'],
      model3d: ['3D model', '3D 模型'],
      table: ['Table', '表格'],
      text: ['Text', '文本'],
      threeD: ['3D', '3D'],
      video: ['Video', '视频'],
    },
    plugin: {
      cancel: ['Stop', '停止'],
      connect: ['Connect {{media}}', '连接{{media}}'],
      media: {
        audio: ['audio', '音频'],
        image: ['an image', '图片'],
        model: ['a 3D model', ' 3D 模型'],
        text: ['a text', '文本'],
        video: ['a video', '视频'],
      },
      noOutput: ['No output yet', '还没有输出'],
      off: ['This node’s plugin isn’t active in this project.', '此节点的插件未在此项目中启用。'],
      optional: ['(optional)', '（可选）'],
      removeInput: ['Disconnect {{name}}', '断开 {{name}}'],
      run: ['Run', '运行'],
      runAgain: ['Run again', '再次运行'],
      running: ['Running…', '正在运行…'],
      settings: ['Settings', '设置'],
    },
    showInFolder: ['Show in folder', '在文件夹中显示'],
    textOutput: ['Text', '文本'],
    textPlaceholder: ['Write here, or have a model write it', '在此输入，或让模型来写'],
    viewAction: ['View', '查看'],
  },
})
