import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  assetCanvas: {
    node: {
      animate3d: ['Animation', '动画'],
      audio: ['Audio', '音频'],
      document: ['Document', '文档'],
      image: ['Image', '图像'],
      model3d: ['3D model', '3D 模型'],
      table: ['Table', '表格'],
      text: ['Text', '文本'],
      threeD: ['3D', '3D'],
      video: ['Video', '视频'],
    },
    viewAction: ['View', '查看'],
  },
})
