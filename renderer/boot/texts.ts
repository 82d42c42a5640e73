import { addTexts } from '../i18n/dictionaries.ts'

addTexts({
  runtimeNotice: {
    reconnecting: ['Reconnecting…', '正在重新连接…'],
    kept: ['Your work is kept.', '已做的内容不会丢失。'],
    stopped: ['Brivalto’s service has stopped', 'Brivalto 的后台服务已停止'],
    restartHint: ['Restart it to go on.', '重启后即可继续。'],
    restart: ['Restart', '重启'],
    restartSafe: ['Restart without plugins', '不加载插件重启'],
  },
  errorBoundary: { label: { application: ['Brivalto', 'Brivalto'] } },
})
