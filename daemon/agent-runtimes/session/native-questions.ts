/*
 * Checks the questions an agent sends and converts them to the shape of a questionnaire. The list
 * is checked first, then each question and its options, and last whether the answers could be told
 * apart. Any violation throws and rejects the whole list, so no partial questionnaire results.
 */
import { RECOMMENDED_MARK, type Question, type QuestionOption } from '#shared/agent/requests.ts'
import { asRecord } from '#shared/core/record.ts'

/** "codex-async" are questions that Codex posts inside a message, without waiting for the answer. */
type Dialect = 'claude' | 'codex' | 'codex-async'

const MAX_QUESTIONS = 4
const MAX_OPTIONS = 20
const MAX_ID = 80
/**
 * A longer label is refused, not shortened.
 */
const MAX_LABEL = 2000

/** An agent's questions as a questionnaire. Throws a message that the driver passes back to the agent. */
export function nativeQuestions(value: unknown, runtime: Dialect): { questions: Question[] } {
  if (!Array.isArray(value) || value.length < 1 || value.length > MAX_QUESTIONS)
    throw new Error('The agent must ask between one and four questions')
  const questions = value.map((asked, index) => question(asRecord(asked), index, runtime))
  // Claude Code takes its answers by prompt, Codex by id.
  const keys = new Set(questions.map(({ id, prompt }) => (runtime === 'claude' ? prompt : id)))
  // Two questions "Colour?" with ids "a" and "b" pass for Codex but not for Claude, where both
  // answers would share one key.
  if (keys.size < questions.length) throw new Error('Duplicate questions cannot be answered unambiguously')
  return { questions }
}

function question(asked: Record<string, unknown>, index: number, runtime: Dialect): Question {
  const prompt = runtime === 'codex-async' ? asked.title : asked.question
  if (!isText(prompt)) throw new Error('The agent sent an invalid question')
  if (asked.isSecret === true)
    throw new Error(
      "Secret input is not supported in Brivalto chat. Use the service's sign-in or settings page instead.",
    )
  // The index gives "0", "1" and so on, which cannot repeat within one list.
  const id = runtime === 'codex' ? asked.id : String(index)
  if (!isText(id, MAX_ID)) throw new Error('Invalid question identifier')

  // Missing or null options mean an open question, not an error.
  const offered = asked.options ?? []
  if (!Array.isArray(offered) || offered.length > MAX_OPTIONS) throw new Error('Invalid question options')
  const options = offered.map((each) => option(each, runtime))
  // The value is the label itself, so two equal labels could not be told apart in an answer.
  if (new Set(options.map(({ value }) => value)).size < options.length)
    throw new Error('Duplicate question options')

  // For "codex", a free answer needs an empty option list or isOther; the other dialects always
  // allow one. Selecting several is passed on for "claude" alone.
  return {
    id,
    prompt,
    options,
    allowOther: runtime !== 'codex' || options.length === 0 || asked.isOther === true,
    ...(runtime === 'claude' && asked.multiSelect === true && { multiSelect: true }),
  }
}

function option(offered: unknown, runtime: Dialect): QuestionOption {
  // Options of "codex-async" are bare strings. Wrapping them lets the same label check apply, and
  // they never have a description.
  const { label, description } = runtime === 'codex-async' ? asRecord({ label: offered }) : asRecord(offered)
  if (!isText(label, MAX_LABEL)) throw new Error('Invalid question option')
  return {
    value: label,
    label,
    ...(typeof description === 'string' && description !== '' && { description }),
    ...(runtime !== 'codex-async' && RECOMMENDED_MARK.test(label) && { recommended: true }),
  }
}

/**
 * Refuses blank text but does not trim what it accepts, so surrounding spaces stay in the value.
 * Without a maximum, as for prompts, any length passes.
 */
function isText(value: unknown, maxLength = Infinity): value is string {
  return typeof value === 'string' && value.trim() !== '' && value.length <= maxLength
}
