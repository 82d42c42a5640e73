import type { Question } from '#shared/agent/requests.ts'

/** What the person has chosen of a questionnaire so far. */
export interface PendingAnswers {
  /** The question that is shown. */
  index: number
  choices: Record<string, string[]>
  text: Record<string, string>
  /** Questions that are being answered with free text. */
  custom: Record<string, boolean>
}

const MAX_PENDING = 100

/** Keyed by request, so that a remounted card resumes where it was. Ordered by last change. */
const pendingQuestionnaireAnswers = new Map<string, PendingAnswers>()

export function readPendingAnswers(itemId: string): PendingAnswers {
  return pendingQuestionnaireAnswers.get(itemId) ?? { index: 0, choices: {}, text: {}, custom: {} }
}

export function keepPendingAnswers(itemId: string, answers: PendingAnswers) {
  pendingQuestionnaireAnswers.delete(itemId)
  pendingQuestionnaireAnswers.set(itemId, answers)
  if (pendingQuestionnaireAnswers.size <= MAX_PENDING) return
  const [oldest] = pendingQuestionnaireAnswers.keys()
  pendingQuestionnaireAnswers.delete(oldest!)
}

export function forgetPendingAnswers(itemId: string) {
  pendingQuestionnaireAnswers.delete(itemId)
}

export function chooseOption(answers: PendingAnswers, question: Question, value: string): PendingAnswers {
  const { id, multiSelect } = question
  const chosen = answers.choices[id] ?? []
  if (!multiSelect) {
    return {
      ...answers,
      choices: { ...answers.choices, [id]: [value] },
      custom: { ...answers.custom, [id]: false },
    }
  }
  const next = chosen.includes(value) ? chosen.filter((each) => each !== value) : [...chosen, value]
  return { ...answers, choices: { ...answers.choices, [id]: next } }
}

/** Whether a question is being answered with free text. */
export function isManual(answers: PendingAnswers, { id, options, allowOther }: Question): boolean {
  return allowOther && (answers.custom[id] === true || options.length === 0)
}

export function answerValues(answers: PendingAnswers, question: Question): string[] {
  const choices = answers.choices[question.id] ?? []
  if (!isManual(answers, question)) return choices
  const text = answers.text[question.id]?.trim()
  return [...(question.multiSelect ? choices : []), ...(text ? [text] : [])]
}

export function isAnswered(answers: PendingAnswers, question: Question): boolean {
  const hasText = Boolean(answers.text[question.id]?.trim())
  return answerValues(answers, question).length > 0 && (!answers.custom[question.id] || hasText)
}
