import { addTexts } from '../../../i18n/dictionaries.ts'

// Each prompt makes a useful plugin when it is sent as it stands, and is easy to turn into another.
addTexts({
  pluginBuilder: {
    starter: {
      skill: {
        label: ['Teach the agent a skill', '教 Agent 一项技能'],
        prompt: [
          'Make a plugin with a Skill for tuning how a game feels to play. When I ask for it, the agent plays the game, checks how quickly moving, jumping and hitting respond, and suggests up to five changes with exact values, the most noticeable first. It changes nothing until I have chosen.',
          '制作一个带有技能的插件，用来打磨游戏的操作手感。当我提出要求时，Agent 会试玩游戏，检查移动、跳跃和攻击的响应速度，并给出最多五条带具体数值的修改建议，效果最明显的排在最前。在我选择之前不要改动任何内容。',
        ],
      },
      panel: {
        label: ['Add a panel', '添加一个面板'],
        prompt: [
          'Make a plugin with a panel for balancing a game. It shows the numbers in data/balance.json as a table, such as the health, speed and cost of each enemy. I can edit them in place, and what I changed stays marked until I save. If the file doesn’t exist yet, the panel offers to create it with three example enemies.',
          '制作一个带有面板的插件，用来调整游戏数值。面板以表格显示 data/balance.json 中的数据，例如每个敌人的生命、速度和造价。我可以直接在表格中修改，改动过的数值在保存前保持标记。如果文件还不存在，面板会提供创建选项，并写入三个示例敌人。',
        ],
      },
      tool: {
        label: ['Give the agent a tool', '给 Agent 一个工具'],
        prompt: [
          'Make a plugin that gives the agent a tool for checking levels. It takes a tile map as lines of text, with # for walls, S for the start and E for the exit. It answers whether the exit can be reached, how many steps the shortest way takes, and which open tiles can’t be reached at all.',
          '制作一个插件，给 Agent 提供检查关卡的工具。输入是由多行文字组成的地图，其中 # 是墙，S 是起点，E 是出口。工具会回答能否到达出口、最短路线需要多少步，以及哪些空地完全无法到达。',
        ],
      },
      mcp: {
        label: ['Connect an MCP server', '连接 MCP 服务器'],
        prompt: [
          'Make a plugin that connects the agent to an MCP server. First ask me which server it is, and for its address or the command that starts it. If it needs a key, make that a setting of the plugin instead of asking me for it here. Then test the connection and tell me in a few lines what the server’s tools can do.',
          '制作一个插件，让 Agent 连接到一个 MCP 服务器。请先问我要连接哪个服务器，以及它的地址或启动命令。如果需要密钥，请把它做成插件的设置项，不要在对话中向我索取。然后测试连接，并用几行文字告诉我这个服务器的工具能做什么。',
        ],
      },
      hook: {
        label: ['Make something automatic', '让一件事自动完成'],
        prompt: [
          'Make a plugin that keeps a diary of the project. Each time the agent finishes a turn that changed files, it adds an entry with the date, the time and the changed files to DIARY.md, the newest first. It leaves out turns that changed nothing, and its own changes to the diary.',
          '制作一个插件，自动记录项目日志。每当 Agent 完成一轮并修改了文件，就在 DIARY.md 中添加一条记录，写明日期、时间和改动的文件，最新的在最前。没有修改文件的轮次不记录，对日志本身的改动也不记录。',
        ],
      },
      projectType: {
        label: ['Add a kind of project', '添加一种项目类型'],
        prompt: [
          'Make a plugin that adds a kind of project for text adventures that are played in the browser. A new project begins with a short adventure that works at once: three rooms, something to pick up, a locked door and an ending. Keep the story in one file that is easy to read and change, apart from the code that runs it.',
          '制作一个插件，添加一种在浏览器中游玩的文字冒险项目类型。新项目自带一个可以立即游玩的短篇冒险：三个房间、一件可以拾取的物品、一扇上锁的门和一个结局。请把故事放在一个容易阅读和修改的文件里，与运行它的代码分开。',
        ],
      },
      theme: {
        label: ['Design a theme', '设计一个主题'],
        prompt: [
          'Make a plugin with a theme for this application, called “Night forest”: deep greens with a warm amber accent in the dark appearance, and pale moss with the same accent in the light one. All text must be easy to read, with a contrast of at least 4.5 to 1.',
          '制作一个带有应用主题的插件，名为“夜晚森林”：深色外观使用深绿色，配以温暖的琥珀色强调色；浅色外观使用浅苔绿，强调色相同。所有文字都必须清晰易读，对比度至少为 4.5:1。',
        ],
      },
    },
  },
})
