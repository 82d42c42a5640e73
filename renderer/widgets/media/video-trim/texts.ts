import { addTexts } from '../../../i18n/dictionaries.ts'

addTexts({
  videoTrim: {
    end: ['End', '终点'],
    failed: ['The video could not be trimmed. {{error}}', '无法裁剪视频。{{error}}'],
    fileName: ['{{name}} (trimmed)', '{{name}}（裁剪）'],
    hint: ['Drag the ends to choose the part to keep.', '拖动两端，选择要保留的部分。'],
    kept: ['{{start}} to {{end}} · {{length}} s', '{{start}} 至 {{end}} · {{length}} 秒'],
    pause: ['Pause', '暂停'],
    play: ['Play', '播放'],
    position: ['Position', '位置'],
    reset: ['Reset', '重置'],
    save: ['Save as new video', '另存为新视频'],
    saveTitle: ['The original stays as it is', '原视频保持不变'],
    saving: ['Saving the video', '正在保存视频'],
    savingPercent: ['Saving… {{percent}}%', '正在保存… {{percent}}%'],
    start: ['Start', '起点'],
    unavailable: ['This video can’t be played here.', '无法在此播放该视频。'],
    unsupported: [
      'Its picture or its sound has a format that can’t be converted here. Save it as an MP4 with H.264 and AAC first.',
      '此处无法转换其画面或声音的格式。请先将其另存为使用 H.264 和 AAC 的 MP4。',
    ],
  },
})
