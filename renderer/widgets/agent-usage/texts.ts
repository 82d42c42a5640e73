import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  codingAgents: {
    profileRecheck: ['Check the accounts again', '重新检查账号'],
    signedOut: ['Signed out', '未登录'],
  },
  agentUsage: {
    title: ['Agent usage', 'Agent 用量'],
    used: ['{{percent}}% used', '已用 {{percent}}%'],
    window: ['Usage limit', '用量限额'],
    weekly: ['Weekly limit', '每周限额'],
    daily: ['Daily limit', '每日限额'],
    days_one: ['{{count}}-day limit', '{{count}} 天限额'],
    days_other: ['{{count}}-day limit', '{{count}} 天限额'],
    hours_one: ['{{count}}-hour limit', '{{count}} 小时限额'],
    hours_other: ['{{count}}-hour limit', '{{count}} 小时限额'],
    minutes_one: ['{{count}}-minute limit', '{{count}} 分钟限额'],
    minutes_other: ['{{count}}-minute limit', '{{count}} 分钟限额'],
    resetsIn: ['Resets in {{time}}', '{{time}}后重置'],
    daysLeft: ['{{days}}d {{hours}}h', '{{days}} 天 {{hours}} 小时'],
    hoursLeft: ['{{hours}}h {{minutes}}m', '{{hours}} 小时 {{minutes}} 分钟'],
    minutesLeft: ['{{minutes}}m', '{{minutes}} 分钟'],
    resets: ['Resets {{time}}', '{{time}} 重置'],
    wasReset: ['Already reset', '已重置'],
  },
})
