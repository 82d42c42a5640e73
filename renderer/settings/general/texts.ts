/*
 * Registers the words of the general settings page and of the desktop notifications row. It runs
 * on import, and the components of this folder import it just for that.
 */
import { addTexts } from '../../i18n/dictionaries.ts'

// English comes first in each pair, Chinese second. Some keys are put together or chosen in code,
// so renaming one means following it there: `runNotifications`, `runSound`, `keepAwake` and
// `autoUpdate` are also names of preferences, and the two hints on running in the background are
// chosen by platform. `{{mod}}` receives the name of the modifier key, so the hint reads "Ctrl +
// Enter sends" or "⌘ + Enter sends". The hardware acceleration hints belong to two steps of one
// row: the first explains why it is off, the second takes its place once it is turned back on and
// a restart is due.
addTexts({
  settings: {
    general: {
      openTo: ['Open to', '启动时打开'],
      openToHome: ['Home', '首页'],
      openToLast: ['Last project', '上次的项目'],
      languageHint: ['Brivalto restarts its window to switch.', '切换语言时，Brivalto 会重新加载窗口。'],
      projectLocation: ['Project location', '项目位置'],
      projectLocationReset: ['Use default', '使用默认位置'],
      projectLocationChange: ['Change', '更改'],
      conversation: ['Conversation', '对话'],
      sendKey: ['Send messages with', '发送消息的按键'],
      sendEnterHint: ['Enter sends, Shift + Enter starts a new line.', 'Enter 发送，Shift + Enter 换行。'],
      sendModEnterHint: [
        '{{mod}} + Enter sends, Enter starts a new line.',
        '{{mod}} + Enter 发送，Enter 换行。',
      ],
      notifications: ['Notifications', '通知'],
      runNotifications: ['Notify when a run ends', 'Agent 完成时通知'],
      runNotificationsHint: ["Notifies you when you're not in that project.", '当你不在该项目中时通知你。'],
      runSound: ['Sound', '提示音'],
      system: ['System', '系统'],
      backgroundRunning: ['Keep running after closing the window', '关闭窗口后继续运行'],
      backgroundRunningWindowsHint: [
        'Reopen or quit from the system tray. Connections pause while the computer sleeps.',
        '可从系统托盘重新打开或退出。电脑休眠时连接会暂停。',
      ],
      backgroundRunningMacHint: [
        'Reopen from the Dock; use Quit Brivalto to stop. Connections pause while the computer sleeps.',
        '可从程序坞重新打开，选择“退出 Brivalto”即可停止。电脑休眠时连接会暂停。',
      ],
      hardwareAcceleration: ['Hardware acceleration', '硬件加速'],
      hardwareAccelerationOffHint: [
        'Turned off automatically because the GPU process kept crashing; Brivalto is running with software rendering.',
        'GPU 进程反复崩溃，已自动关闭；Brivalto 正在使用软件渲染。',
      ],
      hardwareAccelerationTurnOn: ['Turn back on', '重新开启'],
      hardwareAccelerationRestartHint: [
        'Hardware acceleration returns after Brivalto restarts.',
        '重启 Brivalto 后将恢复硬件加速。',
      ],
      hardwareRestartNow: ['Restart now', '立即重启'],
      keepAwake: ['Keep the computer awake', '防止电脑休眠'],
      keepAwakeHint: [
        'While an agent is working, the computer does not go to sleep.',
        'Agent 工作期间，电脑不会进入休眠。',
      ],
      autoUpdate: ['Automatic updates', '自动更新'],
      autoUpdateHint: [
        'Download new versions in the background and install them the next time Brivalto quits.',
        '在后台下载新版本，并在下次退出 Brivalto 时安装。',
      ],
    },
    notifications: {
      enabled: ['Notify me about agent work', '通知我 Agent 的工作进展'],
      enabledDescription: [
        'When an agent needs your approval or an answer, or finishes while Brivalto is in the background.',
        '当 Agent 需要你批准或回答，或在 Brivalto 位于后台时完成工作。',
      ],
      blocked: ['Blocked by macOS.', '已被 macOS 阻止。'],
      openSystemSettings: ['Open System Settings', '打开系统设置'],
    },
  },
})
