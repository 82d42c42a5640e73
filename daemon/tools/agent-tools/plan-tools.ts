/*
 * Defines the tools with which an agent reads a guide, states its plan and asks the user
 * questions. projectGuide and updatePlan are constants, because they answer from their input and a
 * fixed table. questionnaire is built around a function that may be missing, and its execute waits
 * for that function's reply and turns it into text.
 */
import Type from 'typebox'
import type { QuestionnaireReply, QuestionnaireRequest } from '#shared/agent/requests.ts'
import { PROJECT_GUIDES } from '../../projects/project-guides.ts'
import { defineTool, textResult } from '../tool-definition.ts'

/**
 * A minimum of 1 refuses an empty string but not one made of spaces, which is why updatePlan trims
 * and checks again.
 */
const text = (minLength: number, maxLength: number, description: string) =>
  Type.String({ minLength, maxLength, description })

export const projectGuide = defineTool({
  name: 'project_guide',
  label: 'Read project guide',
  description:
    'Read the current Brivalto authoring contract before adding a panel or other tool for this project, or changing a plugin for it (plugins). Read-only; does not create or change files.',
  parameters: Type.Object({ topic: Type.Literal('plugins') }),
  // The schema admits a single topic, so a further guide needs its name there as well as an entry
  // in PROJECT_GUIDES.
  execute: async (_callId, { topic }) => textResult(PROJECT_GUIDES[topic], { topic }),
})

/** Keeps nothing: each call states the whole plan, and the conversation shows the latest. */
export const updatePlan = defineTool({
  name: 'update_plan',
  label: 'Update Plan',
  description:
    'Create or update a concise implementation plan for multi-step work. Use at most one in_progress step. Pass an empty plan to clear it.',
  parameters: Type.Object({
    explanation: Type.Optional(
      Type.String({ maxLength: 2000, description: 'Optional explanation for this plan update' }),
    ),
    plan: Type.Array(
      Type.Object({
        step: text(1, 500, 'Task step'),
        status: Type.Enum(['pending', 'in_progress', 'completed']),
      }),
      { maxItems: 12, description: 'The complete list of plan steps' },
    ),
  }),
  async execute(_callId, input) {
    // Trimming comes before the blank check: a step of two spaces passes the schema, becomes empty
    // here and is refused. The trimmed steps are also the ones that go into the details.
    const steps = input.plan.map(({ step, status }) => ({ step: step.trim(), status }))
    if (steps.some(({ step }) => !step)) throw new Error('Plan steps cannot be blank')
    // No step in progress is allowed, as in a finished plan. With two, the whole update is
    // refused.
    if (steps.filter(({ status }) => status === 'in_progress').length > 1)
      throw new Error('A plan can have at most one in_progress step')

    // An explanation of spaces becomes an empty string, which the spread below leaves out just
    // like a missing one.
    const explanation = input.explanation?.trim()
    const done = steps.filter(({ status }) => status === 'completed').length
    // Four steps with one completed read "1/4 steps completed"; an empty plan gets its own
    // sentence instead of 0/0.
    return textResult(
      steps.length === 0 ? 'Plan cleared.' : `Plan updated: ${done}/${steps.length} steps completed.`,
      { plan: { ...(explanation && { explanation }), steps } },
    )
  },
})

/**
 * Skipped questions resolve too, with cancelled set in the reply, so the tool doesn't treat them
 * as a failure.
 */
export type AskQuestionnaire = (
  callId: string,
  request: QuestionnaireRequest,
  signal?: AbortSignal,
) => Promise<QuestionnaireReply>

const option = Type.Object({
  value: text(1, 200, 'Value returned for this option'),
  label: text(1, 120, 'Short option label'),
  description: Type.Optional(Type.String({ maxLength: 300, description: 'Optional explanation' })),
  recommended: Type.Optional(Type.Boolean({ description: 'Whether this is the recommended option' })),
})
/**
 * options may be an empty list, which leaves free text as the only way to answer. The id labels
 * the answer in the reply's text, so ids have to differ within a request.
 */
const question = Type.Object({
  id: text(1, 80, 'Unique question identifier'),
  prompt: text(1, 500, 'Question shown to the user'),
  options: Type.Array(option, { maxItems: 4 }),
  multiSelect: Type.Optional(Type.Boolean({ description: 'Allow several choices; defaults to false' })),
})

export function questionnaire(ask: AskQuestionnaire | undefined) {
  return defineTool({
    name: 'questionnaire',
    label: 'Ask Questions',
    description: 'Ask the user to clarify a choice or confirm a next step. The UI provides free-text input.',
    parameters: Type.Object({ questions: Type.Array(question, { minItems: 1, maxItems: 3 }) }),
    async execute(callId, { questions }, signal) {
      // Checked when called and not when built, so the agent learns the reason from the error.
      if (!ask) throw new Error('Questionnaire is not available')
      // Free text is switched on for each question here and isn't part of the schema, so the agent
      // can't turn it off.
      const request = { questions: questions.map((asked) => ({ ...asked, allowOther: true })) }
      const reply = await ask(callId, request, signal)
      return textResult(replyText(reply), reply)
    },
  })
}

function replyText({ cancelled, autoAnswered, answers }: QuestionnaireReply) {
  // Tested first, so answers in a cancelled reply aren't reported.
  if (cancelled) return 'The user skipped these questions.'
  const lines = answers.map(({ questionId, label }) => `${questionId}: ${label}`)
  // Goes above the answers, so the agent knows that no person chose them before it reads them.
  if (autoAnswered) lines.unshift('The configured timeout selected the recommended answers automatically.')
  return lines.join('\n')
}
