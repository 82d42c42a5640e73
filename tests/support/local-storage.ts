/*
 * Replaces the global `localStorage` with one kept in a `Map` until the test finishes.
 */
import { onTestFinished, vi } from 'vitest'

/** Gives this test a `localStorage`, and returns what it holds. */
export function stubLocalStorage(): Map<string, string> {
  const stored = new Map<string, string>()
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  }
  // Makes `Object.keys(localStorage)` list the stored keys instead of the three methods. It skips
  // keys without an enumerable descriptor, and a proxy may report a key that its target lacks only
  // as configurable.
  const keys: ProxyHandler<typeof storage> = {
    ownKeys: () => [...stored.keys()],
    getOwnPropertyDescriptor: () => ({ configurable: true, enumerable: true, writable: true }),
  }
  vi.stubGlobal('localStorage', new Proxy(storage, keys))
  onTestFinished(() => void vi.unstubAllGlobals())
  return stored
}
