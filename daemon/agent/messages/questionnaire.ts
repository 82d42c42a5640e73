/*
 * Checks a set of questions before it is shown, matches the person's choices to it, and reads both
 * questions and replies back from stored, untyped tool data. Stored arguments pass through
 * storedQuestion, then validateQuestionnaire, then shownQuestions, so a restored item keeps the
 * limits that validation sets. Unfit questions or choices throw with a reason, whereas unfit
 * stored data yields undefined as a whole, not a partial list. No state is kept between calls.
 */
import type {
  Question,
  QuestionnaireAnswer,
  QuestionnaireReply,
  QuestionnaireRequest,
} from '#shared/agent/requests.ts'
import type { UserInputRequestItem } from '#shared/agent/turns.ts'
import { isRecord } from '#shared/core/record.ts'

/** What the person chose for one question; `values` takes precedence over `value`. */
export interface AnswerEntry {
  questionId: string
  value: string
  values?: string[]
}

const MAX_QUESTIONS = 4

/** Outside agents ask more and longer questions than the built-in tool may. */
export function validateQuestionnaire(questions: QuestionnaireRequest['questions']) {
  if (questions.length < 1 || questions.length > MAX_QUESTIONS)
    throw new Error('Ask between one and four questions')
  // Answers are later matched to questions by id through a map, so two questions with one id could
  // not be told apart. Ids are compared exactly, without trimming.
  if (hasDuplicates(questions.map(({ id }) => id))) throw new Error('Question identifiers must be unique')
  for (const { id, prompt, options, allowOther } of questions) {
    if (isBlank(id) || isBlank(prompt)) throw new Error('Questions must have an id and prompt')
    // An absent `allowOther` counts as permission for a text answer; only an explicit false
    // together with no options leaves nothing to answer with.
    if (options.length === 0 && allowOther === false)
      throw new Error('A question requires options or a text answer')
    if (options.some(({ value, label }) => isBlank(value) || isBlank(label)))
      throw new Error('Options cannot be blank')
    // Option values are the keys of the label lookup in `answer`; with a repeated value the later
    // label would replace the earlier one.
    if (hasDuplicates(options.map(({ value }) => value)))
      throw new Error('Question option values must be unique')
    if (options.filter(({ recommended }) => recommended).length > 1)
      throw new Error('A question can have at most one recommended option')
  }
}

/** The questions as the conversation shows them. */
export function shownQuestions(questions: QuestionnaireRequest['questions']): Question[] {
  // Options are copied one by one, so changing a shown option's fields doesn't alter the request.
  // The id stays untrimmed because answers must match it exactly.
  return questions.map(({ id, prompt, options, allowOther, multiSelect }) => ({
    id,
    prompt: prompt.trim(),
    options: options.map((option) => ({ ...option })),
    allowOther: allowOther !== false,
    ...(multiSelect && { multiSelect }),
  }))
}

export function questionnaireAnswers(
  questions: readonly Question[],
  entries: readonly AnswerEntry[],
): QuestionnaireAnswer[] {
  const byQuestion = new Map(entries.map((entry) => [entry.questionId, entry]))
  // Both counts are needed. For questions a and b, the entries a, a have the right length but only
  // one distinct id, while a, a, b have two distinct ids but one entry too many.
  if (byQuestion.size !== questions.length || entries.length !== questions.length)
    throw new Error('Every question requires one answer')
  return questions.map((question) => {
    const entry = byQuestion.get(question.id)
    // An entry for an unknown id passes the counts above, but leaves some question without an
    // entry; the empty list then makes `answer` throw. An empty `values` array also wins over
    // `value` and is rejected the same way.
    return answer(question, entry?.values ?? (entry ? [entry.value] : []))
  })
}

function answer({ id, options, allowOther, multiSelect }: Question, values: string[]): QuestionnaireAnswer {
  const labels = new Map(options.map(({ value, label }) => [value, label]))
  // One value outside the options makes the whole answer custom: with the option red, the choices
  // red and teal give true.
  const custom = values.some((value) => !labels.has(value))
  if (values.length === 0 || values.some(isBlank)) throw new Error('Question answers cannot be blank')
  if (hasDuplicates(values)) throw new Error('Duplicate selections are not allowed')
  if (values.length > 1 && !multiSelect) throw new Error('This question allows only one answer')
  if (custom && !allowOther) throw new Error('Custom answers are not allowed for this question')
  // Values a and b with labels A and B become "a, b" and "A, B". A value may itself contain a
  // comma, so a multiple choice also carries the separate `values`.
  return {
    questionId: id,
    value: values.join(', '),
    label: values.map((value) => labels.get(value) ?? value).join(', '),
    custom,
    ...(multiSelect && { values }),
  }
}

/** The item of a stored `questionnaire` call, or `undefined` when its arguments are invalid. */
export function questionnaireThreadItem(
  turnId: string,
  toolCallId: string,
  args: unknown,
  timestamp?: number,
): UserInputRequestItem | undefined {
  // Arguments of the wrong shape become an empty list, which validation below rejects for holding
  // no question.
  const stored = isRecord(args) && Array.isArray(args.questions) ? args.questions : []
  const questions = stored.map(storedQuestion).filter((question) => question !== undefined)
  // A single malformed question rejects the call, since dropping it silently would show a
  // different questionnaire.
  if (questions.length !== stored.length) return undefined
  try {
    validateQuestionnaire(questions)
  } catch {
    return undefined
  }
  return {
    id: questionnaireItemId(turnId, toolCallId),
    turnId,
    type: 'userInputRequest',
    requestId: toolCallId,
    status: 'inProgress',
    questions: shownQuestions(questions),
    ...(timestamp !== undefined && { timestamp }),
  }
}

export function questionnaireItemId(turnId: string, requestId: string) {
  return `${turnId}:input:${requestId}`
}

/** The reply that a stored result of the `questionnaire` tool holds. */
export function questionnaireResult(message: unknown): QuestionnaireReply | undefined {
  const details = isRecord(message) ? message.details : undefined
  if (!isRecord(details) || typeof details.cancelled !== 'boolean' || !Array.isArray(details.answers))
    return undefined
  const answers = details.answers.map(storedAnswer).filter((entry) => entry !== undefined)
  // As with questions, one malformed answer makes the whole reply unreadable.
  if (answers.length !== details.answers.length) return undefined
  return {
    cancelled: details.cancelled,
    answers,
    ...(details.autoAnswered === true && { autoAnswered: true }),
  }
}

function storedQuestion(question: unknown): Question | undefined {
  if (
    !isRecord(question) ||
    !isText(question.id) ||
    !isText(question.prompt) ||
    !Array.isArray(question.options)
  )
    return undefined
  const options = question.options.map(storedOption).filter((option) => option !== undefined)
  if (options.length !== question.options.length) return undefined
  return {
    id: question.id,
    prompt: question.prompt,
    options,
    allowOther: question.allowOther !== false,
    ...(question.multiSelect === true && { multiSelect: true }),
  }
}

function storedOption(option: unknown): Question['options'][number] | undefined {
  if (!isRecord(option) || !isText(option.value) || !isText(option.label)) return undefined
  return {
    value: option.value,
    label: option.label,
    ...(isText(option.description) && { description: option.description }),
    ...(option.recommended === true && { recommended: true }),
  }
}

function storedAnswer(entry: unknown): QuestionnaireAnswer | undefined {
  if (!isRecord(entry) || typeof entry.custom !== 'boolean') return undefined
  const { questionId, value, label, custom, values } = entry
  if (!isText(questionId) || !isText(value) || !isText(label)) return undefined
  // A malformed `values` list is only left out; the answer survives with its joined `value`.
  return {
    questionId,
    value,
    label,
    custom,
    ...(Array.isArray(values) && values.every(isText) && { values }),
  }
}

function isText(value: unknown): value is string {
  return typeof value === 'string'
}

function isBlank(text: string) {
  return !text.trim()
}

function hasDuplicates(values: string[]) {
  return new Set(values).size !== values.length
}
