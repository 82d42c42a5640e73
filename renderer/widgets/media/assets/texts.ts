import { addTexts } from '../../../i18n/dictionaries.ts'

addTexts({
  assets: {
    actions: ['Actions for {{name}}', '{{name}} 的操作'],
    closePreview: ['Close preview', '关闭预览'],
    credit: ['Credit', '署名'],
    damaged: ['The file is damaged or in a format that can’t be shown.', '文件已损坏，或其格式无法显示。'],
    loading: ['Loading…', '正在加载…'],
    mediaType: {
      audio: ['Audio', '音频'],
      image: ['Image', '图片'],
      model: ['3D model', '3D 模型'],
      video: ['Video', '视频'],
    },
    origin: {
      builtin: ['Built in', '内置'],
      generated: ['Generated', '生成'],
      source: ['Asset source', '素材来源'],
      unknown: ['Unknown', '未知'],
      uploaded: ['Uploaded', '上传'],
      workspace: ['Project files', '项目文件'],
    },
    path: ['Path', '路径'],
    project: ['Project', '项目'],
    reference: ['Reference', '参考'],
    showInCode: ['Show in Code', '在代码中显示'],
    size: ['Size', '大小'],
    source: ['Source', '来源'],
    trimmedFrom: ['Trimmed from', '裁剪自'],
    type: ['Type', '类型'],
    use: ['Use', '用途'],
  },
  libraryFilters: {
    modified: ['Modified', '修改时间'],
    project: ['Project', '项目'],
  },
})
