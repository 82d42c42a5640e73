import { addTexts } from '../../../i18n/dictionaries.ts'

addTexts({
  modelPreview: {
    clip: ['Animation', '动画'],
    contextLost: [
      'The 3D preview lost its graphics context. Open it again.',
      '3D 预览丢失了图形上下文，请重新打开。',
    ],
    displayFailed: ['This 3D model can’t be shown.', '无法显示此 3D 模型。'],
    loading: ['Loading 3D model…', '正在加载 3D 模型…'],
    loadingProgress: ['Loading 3D model… {{percent}}%', '正在加载 3D 模型… {{percent}}%'],
    loadingViewer: ['Loading 3D viewer…', '正在加载 3D 查看器…'],
    pause: ['Pause animation', '暂停动画'],
    pauseAction: ['Pause', '暂停'],
    play: ['Play animation', '播放动画'],
    playAction: ['Play', '播放'],
    viewerFailed: ['The 3D viewer couldn’t be loaded.', '无法加载 3D 查看器。'],
  },
})
