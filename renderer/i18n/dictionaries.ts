/*
 * Holds the interface's texts as one nested dictionary per language, shared by whoever imports
 * this module. `addTexts` walks a tree of text pairs twice, once for each dictionary.
 */
import type { Language } from './language.ts'

/** A text in every language of the interface. */
export type Text = readonly [english: string, chinese: string]
export interface TextTree {
  readonly [name: string]: Text | TextTree
}
export interface Dictionary {
  [name: string]: string | Dictionary
}

export const EN_DICTIONARY: Dictionary = {}
export const ZH_CN_DICTIONARY: Dictionary = {}

export const dictionaries: Record<Language, Dictionary> = { en: EN_DICTIONARY, 'zh-CN': ZH_CN_DICTIONARY }

/** Adds a feature's texts. Several features may add to one group. */
export function addTexts(texts: TextTree) {
  // The last argument is the language's place in a `Text` pair.
  merge(EN_DICTIONARY, texts, 0)
  merge(ZH_CN_DICTIONARY, texts, 1)
}

function merge(dictionary: Dictionary, texts: TextTree, language: 0 | 1) {
  for (const [name, node] of Object.entries(texts)) {
    if (isText(node)) dictionary[name] = node[language]
    else merge(group(dictionary, name), node, language)
  }
}

function group(dictionary: Dictionary, name: string): Dictionary {
  const found = dictionary[name]
  // An existing group is extended, so a second feature can add to it; a plain text of that name
  // gives way to a new group.
  return typeof found === 'object' ? found : (dictionary[name] = {})
}

function isText(node: Text | TextTree): node is Text {
  return Array.isArray(node)
}
