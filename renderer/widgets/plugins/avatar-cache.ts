export const AVATAR_CACHE_LIMIT = 200

/** Publishers' pictures as object URLs, fetched once per window. One that is on show is never evicted. */
export class AvatarCache {
  #pictures = new Map<string, Promise<string | undefined>>()
  #users = new Map<string, number>()
  #load: (id: string) => Promise<string>

  constructor(load: (id: string) => Promise<string>) {
    this.#load = load
  }

  /** `picture` is `undefined` after a failure; the next user tries again. */
  retain(id: string) {
    this.#users.set(id, (this.#users.get(id) ?? 0) + 1)
    const release = () => {
      const left = this.#users.get(id)! - 1
      if (left > 0) this.#users.set(id, left)
      else this.#users.delete(id)
    }
    return { picture: this.#pictures.get(id) ?? this.#add(id), release }
  }

  #add(id: string) {
    const picture = this.#load(id).catch(() => void this.#pictures.delete(id))
    this.#pictures.set(id, picture)
    if (this.#pictures.size > AVATAR_CACHE_LIMIT) this.#evictOldestUnused()
    return picture
  }

  #evictOldestUnused() {
    const unused = [...this.#pictures].find(([id]) => !this.#users.has(id))
    if (!unused) return
    const [id, picture] = unused
    this.#pictures.delete(id)
    void picture.then((url) => url && URL.revokeObjectURL(url))
  }
}
