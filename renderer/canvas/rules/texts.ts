import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  assetCanvas: {
    connected3d: ['Connected 3D model', '已连接的 3D 模型'],
    connectedImage: ['Connected image', '已连接的图片'],
    imageNumber: ['Image {{number}}', '图片 {{number}}'],
    missingImage: ['Missing image', '图片已丢失'],
    missingImageNode: ['Missing image node', '图片节点已丢失'],
    missingModel: ['Missing model', '模型已丢失'],
    missingModelNode: ['Missing 3D node', '3D 节点已丢失'],
    model: ['Model', '模型'],
    providerNeedsKey: ['Add an API key to use these models.', '添加 API 密钥后即可使用这些模型。'],
    ref: {
      audio: {
        connected: ['Connected audio', '已连接的音频'],
        label: ['Audio {{number}}', '音频 {{number}}'],
        missing: ['Missing audio', '音频已丢失'],
      },
      image: {
        connected: ['Connected image', '已连接的图片'],
        label: ['Image {{number}}', '图片 {{number}}'],
        missing: ['Missing image', '图片已丢失'],
      },
      video: {
        connected: ['Connected video', '已连接的视频'],
        label: ['Video {{number}}', '视频 {{number}}'],
        missing: ['Missing video', '视频已丢失'],
      },
    },
    referenceNumber: ['Reference {{number}}', '参考 {{number}}'],
    videoCoverFailed: ['Couldn’t read the video’s first frame.', '无法读取视频的第一帧。'],
    view: {
      Back: ['Back', '背面'],
      Front: ['Front', '正面'],
      Left: ['Left', '左侧'],
      Right: ['Right', '右侧'],
    },
    viewNumber: ['View {{number}}', '视图 {{number}}'],
  },
})
