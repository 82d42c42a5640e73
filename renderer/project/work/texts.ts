import { addTexts } from '../../i18n/dictionaries.ts'
import './tool-texts.ts'

addTexts({
  proposedPlan: { label: ['Proposed plan', '建议的计划'] },
  timeline: {
    compactedFrom: ['{{before}} tokens before', '压缩前 {{before}} 个词元'],
    compactedFromTo: ['From {{before}} to {{after}} tokens', '从 {{before}} 压缩到 {{after}} 个词元'],
    compaction: {
      cancelled: ['Compacting was stopped', '已停止压缩上下文'],
      completed: ['Earlier messages were summarized', '已总结较早的消息'],
      failed: ['Earlier messages could not be summarized', '无法总结较早的消息'],
      running: ['Summarizing earlier messages', '正在总结较早的消息'],
    },
    copyDiagnostics: ['Copy diagnostics', '复制诊断信息'],
    copyFailed: ['Could not copy', '无法复制'],
    diagnosticsCopied: ['Copied', '已复制'],
    duration: {
      minutes: ['{{minutes}} min {{seconds}} s', '{{minutes}} 分 {{seconds}} 秒'],
      seconds: ['{{seconds}} s', '{{seconds}} 秒'],
    },
    generatedImage: ['Generated image', '生成的图片'],
    generatedVideo: ['Generated video', '生成的视频'],
    generating: ['Generating…', '正在生成…'],
    hideDetails: ['Less', '收起'],
    interrupted: ['The answer was interrupted.', '回答被中断。'],
    limitResume: {
      armed: ['Continues by itself on {{time}}', '将于 {{time}} 自动继续'],
      label: ['Continue automatically', '自动继续'],
      off: ['The limit resets on {{time}}', '用量限制将于 {{time}} 重置'],
    },
    openSettings: ['Settings', '设置'],
    reconnecting: [
      'Reconnecting, attempt {{attempt}} of {{max}}',
      '正在重新连接（第 {{attempt}}/{{max}} 次）',
    ],
    reconnectingAttempt: ['Reconnecting, attempt {{attempt}}', '正在重新连接（第 {{attempt}} 次）'],
    reconnectingUnknown: ['Reconnecting', '正在重新连接'],
    showDetails: ['Details', '详情'],
    status: { failed: ['Failed', '失败'] },
    stopped: ['Stopped.', '已停止。'],
    stoppedAfter: ['Stopped after {{duration}}', '运行 {{duration}} 后停止'],
    stoppedBefore: ['Stopped before anything was done.', '在开始之前已停止。'],
    stoppedThinking: ['Stopped while thinking.', '在思考时已停止。'],
    switchedTo: ['Switched to {{model}}', '已切换到 {{model}}'],
    thinking: ['Thinking', '正在思考'],
    viewedImage: ['Looked at an image', '查看了一张图片'],
    viewedImageName: ['Image {{number}}', '图片 {{number}}'],
    viewedImages: ['Looked at {{count}} images', '查看了 {{count}} 张图片'],
    waitingToSteer: ['The agent reads this at its next step', '智能体将在下一步读取此消息'],
    workedFor: ['Worked for {{duration}}', '工作了 {{duration}}'],
    workingFor: ['Working for {{duration}}', '已工作 {{duration}}'],
  },
})
