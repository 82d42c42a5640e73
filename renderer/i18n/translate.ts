import { Fragment, createElement, type ReactNode } from 'react'
import './common-texts.ts'
import { dictionaries, type Dictionary } from './dictionaries.ts'
import { currentLanguage, type Language } from './language.ts'

interface TextValues {
  /** Chooses the plural form, `_one` or `_other`, of texts that have them. */
  count?: number
  /** Another language than the one in force. */
  lng?: Language
  [name: string]: string | number | undefined
}

export { translate as t }

/** The text of a dotted key in the language in force, else in English, else the key itself. */
export function translate(key: string, values: TextValues = {}): string {
  return fillText(findText(key, values.lng ?? currentLanguage, values.count), values)
}

/** Replaces a text's placeholders by their values. */
export function fillText(text: string, values: TextValues = {}): string {
  return text.replace(PLACEHOLDER, (_, name: string, format?: string) => {
    const value = String(values[name] ?? '')
    return format === 'lowercase' ? value.toLowerCase() : value
  })
}

/** A text whose placeholders are elements: links, buttons, key labels. */
export function translateWithElements(key: string, elements: Record<string, ReactNode>): ReactNode[] {
  // Splitting at a pattern with one group gives texts at even places and placeholder names at odd ones.
  const pieces = findText(key, currentLanguage).split(/\{\{(\w+)\}\}/)
  return pieces.map((piece, at) => createElement(Fragment, { key: at }, at % 2 ? elements[piece] : piece))
}

/** All texts right under a key, for the shell's menus. */
export function translateGroup(key: string): Record<string, string> {
  const texts = (language: Language) => {
    const group = findNode(dictionaries[language], key)
    return typeof group === 'object' ? Object.entries(group).filter(isLeaf) : []
  }
  return Object.fromEntries([...texts('en'), ...texts(currentLanguage)])
}

const PLACEHOLDER = /\{\{(\w+)(?:, *(\w+))?\}\}/g

function findText(key: string, language: Language, count?: number): string {
  for (const candidate of [language, 'en'] as const) {
    const dictionary = dictionaries[candidate]
    const form = count === undefined ? undefined : pluralForm(candidate, count)
    const text = (form && findNode(dictionary, `${key}_${form}`)) ?? findNode(dictionary, key)
    if (typeof text === 'string') return text
  }
  return key
}

function findNode(dictionary: Dictionary, key: string) {
  let node: string | Dictionary | undefined = dictionary
  for (const name of key.split('.')) {
    if (typeof node !== 'object' || !Object.hasOwn(node, name)) return undefined
    node = node[name]
  }
  return node
}

const pluralRules = { en: new Intl.PluralRules('en'), 'zh-CN': new Intl.PluralRules('zh-CN') }

function pluralForm(language: Language, count: number) {
  return pluralRules[language].select(count) === 'one' ? 'one' : 'other'
}

function isLeaf(entry: [string, string | Dictionary]): entry is [string, string] {
  return typeof entry[1] === 'string'
}
