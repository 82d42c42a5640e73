/** JSON values in the browser's storage, or in memory where there is none or the page may not use it. */
export class BrowserStore {
  #prefix: string
  #storage: Storage | undefined
  #memory = new Map<string, string>()

  constructor(prefix: string, kind: 'localStorage' | 'sessionStorage' = 'localStorage') {
    this.#prefix = prefix
    try {
      this.#storage = window[kind]
    } catch {
      this.#storage = undefined
    }
  }

  get<Value>(key: string): Value | undefined {
    const text = this.#memory.get(key) ?? this.#storage?.getItem(this.#prefix + key)
    try {
      return text ? (JSON.parse(text) as Value) : undefined
    } catch {
      return undefined
    }
  }

  /** Returns `false` when the storage is full; the value then lasts only as long as the page. */
  set(key: string, value: unknown): boolean {
    const text = JSON.stringify(value)
    this.#memory.set(key, text)
    if (!this.#storage) return true
    try {
      this.#storage.setItem(this.#prefix + key, text)
    } catch {
      return false
    }
    this.#memory.delete(key)
    return true
  }

  remove(key: string): void {
    this.#memory.delete(key)
    this.#storage?.removeItem(this.#prefix + key)
  }
}
