import { readStored, writeStored } from '../local-storage.ts'

export type Language = 'en' | 'zh-CN'
type LanguageChoice = Language | 'system'

export const LANGUAGE_STORAGE_KEY = 'brivalto:language'

/** The language in force. Read it when you need it: onboarding may switch it. */
export let currentLanguage: Language = resolveLanguage(readLanguagePreference(), systemLanguages())
const startLanguage = currentLanguage
showDocumentLanguage()

export function readLanguagePreference(): LanguageChoice {
  const stored = readStored(LANGUAGE_STORAGE_KEY)
  return stored === 'en' || stored === 'zh-CN' ? stored : 'system'
}

export function systemLanguages(): readonly string[] {
  const { languages, language } = globalThis.navigator ?? {}
  return languages?.length ? languages : language ? [language] : []
}

/** Any Chinese as the system's first language gives Chinese; its further languages don't count. */
export function resolveLanguage(choice: LanguageChoice, preferred: readonly string[]): Language {
  if (choice !== 'system') return choice
  return /^zh(-|$)/i.test(preferred[0] ?? '') ? 'zh-CN' : 'en'
}

/** Texts drawn from now on are in the new language; those on screen stay until they are drawn again. */
export function setLanguageLive(choice: LanguageChoice): Language {
  storeChoice(choice)
  currentLanguage = resolveLanguage(choice, systemLanguages())
  showDocumentLanguage()
  return currentLanguage
}

export function setLanguageAndReload(choice: LanguageChoice) {
  if (storeChoice(choice)) window.location.reload()
}

export function reloadIfLanguageChanged() {
  if (currentLanguage !== startLanguage) window.location.reload()
}

function storeChoice(choice: LanguageChoice) {
  return writeStored(LANGUAGE_STORAGE_KEY, choice === 'system' ? undefined : choice)
}

function showDocumentLanguage() {
  // Tests of plain modules run without a page.
  if (typeof document !== 'undefined') document.documentElement.lang = currentLanguage
}
