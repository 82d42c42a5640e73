import { addTexts } from '../../i18n/dictionaries.ts'

addTexts({
  onboarding: { reopen: ['View getting started', '查看入门引导'] },
  settings: {
    about: {
      projectLinks: ['Project links', '项目链接'],
      repository: ['GitHub', 'GitHub'],
      website: ['Website', '网站'],
      reportIssue: ['Report an issue', '报告问题'],
      gettingStarted: ['Getting started', '入门引导'],

      check: ['Check for updates', '检查更新'],
      checking: ['Checking for updates…', '正在检查更新…'],
      upToDate: ["You're up to date", '已是最新版本'],
      available: ['Update available: {{version}}', '有可用更新：{{version}}'],
      download: ['Download update', '下载更新'],
      downloading: ['Downloading update ({{percent}}%)', '正在下载更新（{{percent}}%）'],
      ready: ['Ready to restart: {{version}}', '重启即可更新：{{version}}'],
      restart: ['Restart to update', '重启并更新'],
      dataSafe: ['Your projects and conversations were not deleted.', '你的项目和对话没有被删除。'],
      networkSettings: ['Network settings', '网络设置'],

      changelog: ['Changelog', '更新日志'],
      allReleases: ['All releases', '所有版本'],
      notesUnavailable: ['Release notes are unavailable for this version.', '此版本没有更新说明。'],
      viewRelease: ['View this release on GitHub', '在 GitHub 上查看此版本'],

      acknowledgements: ['Acknowledgements', '致谢'],
      openCredit: ['Open {{name}}', '打开 {{name}}'],
      credits: {
        lucide: ['Lucide icons by the Lucide contributors', 'Lucide 图标，由 Lucide 贡献者制作'],
        lobeIcons: ['Provider logos from Lobe Icons by LobeHub', '服务商标志，来自 LobeHub 的 Lobe Icons'],
        simpleIcons: ['Xiaomi logo from Simple Icons', '小米标志，来自 Simple Icons'],
        octicons: ['GitHub logo from Octicons by GitHub', 'GitHub 标志，来自 GitHub 的 Octicons'],
        figtree: ['Figtree font by Erik Kennedy', 'Figtree 字体，由 Erik Kennedy 设计'],
        geistMono: ['Geist Mono font by Vercel', 'Geist Mono 字体，由 Vercel 设计'],
        literata: ['Literata font by TypeTogether', 'Literata 字体，由 TypeTogether 设计'],
      },
    },
    diagnostics: {
      title: ['Diagnostics', '诊断'],
      description: [
        'Export recent logs and system information for a bug report. Keys, tokens, your home folder path, conversations and project files are left out.',
        '导出最近的日志和系统信息，用于报告问题。不包含密钥、令牌、主文件夹路径、对话和项目文件。',
      ],
      exportTitle: ['Diagnostics file', '诊断文件'],
      export: ['Export diagnostics', '导出诊断信息'],
      exporting: ['Exporting…', '正在导出…'],
      exportFailed: ['Could not export diagnostics: {{message}}', '无法导出诊断信息：{{message}}'],
      logsTitle: ['Logs', '日志'],
      openLogs: ['Open logs folder', '打开日志文件夹'],
      openLogsFailed: ['Could not open the logs folder: {{message}}', '无法打开日志文件夹：{{message}}'],
    },
    usageData: {
      title: ['Usage data', '使用数据'],
      toggle: ['Send usage data', '发送使用数据'],
      desktopToggle: ['Send usage data and crash reports', '发送使用数据和崩溃报告'],
      description: [
        "Helps us see which features work and fix errors faster. When you're signed in, it is linked to your Brivalto account.",
        '帮助我们了解哪些功能有用，并更快地修复错误。登录后，这些数据会关联到你的 Brivalto 账号。',
      ],
      sendsNothing: [
        'This build sends no usage data, whatever you choose.',
        '无论如何选择，此版本都不会发送使用数据。',
      ],
      saveFailed: ['Could not save the usage data preference.', '无法保存使用数据偏好。'],
    },
  },
})
