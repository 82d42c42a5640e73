import type { ExtensionFactory } from '@earendil-works/pi-coding-agent'

const INTRODUCTION =
  "You are Brivalto's agent. You help the user make games and what belongs to them: you inspect files, run commands, and change the files of the user's project."

const BASH_RULE = 'Use bash for file operations like ls, rg, find'
const RULES = ['Be concise in your responses', 'Show file paths clearly when working with files']

/**
 * Replaces the framework's introduction, which names the framework and links its manual. The tool list and rules stay.
 */
export const introductionExtension: ExtensionFactory = (agent) => {
  agent.on('before_agent_start', ({ systemPromptOptions: prompt }) => {
    const { selectedTools, hiddenTools, toolSnippets, toolGuidelines, promptGuidelines } = prompt
    // Sorted, since tools that were away for a planning turn come back behind the others.
    const tools = selectedTools.filter((name) => !hiddenTools.includes(name)).toSorted()
    const described = tools
      .filter((name) => toolSnippets[name])
      .map((name) => `- ${name}: ${toolSnippets[name]}`)
    const rules = [
      ...tools.flatMap((name) => toolGuidelines[name] ?? []),
      ...promptGuidelines,
      ...(tools.includes('bash') ? [BASH_RULE] : []),
      ...RULES,
    ]
    prompt.customPrompt = INTRODUCTION
    prompt.sections.tools = [...described, '', 'Additional tools may be available.'].join('\n')
    prompt.sections.rules = [...new Set(rules)].map((rule) => `- ${rule}`).join('\n')
  })
}
