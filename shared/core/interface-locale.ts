/** The language that the person reads, as requests name it. */
export type InterfaceLocale = 'en' | 'zh-CN'

/** English for whatever isn't a language of the interface. */
export function interfaceLocale(value: unknown): InterfaceLocale {
  return value === 'zh-CN' ? 'zh-CN' : 'en'
}
