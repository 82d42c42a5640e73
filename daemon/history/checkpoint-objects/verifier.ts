import { uptime } from 'node:os'
import { changedMs, type FileSignature, lstatIfPresent, sameFile, signatureOf } from './file-signature.ts'
import { DamagedObjectError, objectPath, type ObjectType } from './object-file.ts'
import { readObject, verifyBlob } from './read.ts'

/** An object file's signature when it was last verified. */
export interface ObjectSignature extends FileSignature {
  /** The boot time: a power cut can damage a file without changing its timestamps. */
  boot: number
}

export type Verification = { present: false } | { present: true; signature?: ObjectSignature }

const CAPACITY = 4_096
/** The boot time is computed from two clocks that drift against each other. */
const SAME_BOOT_MS = 10_000
/** A file that changed this recently can change again without its times showing it. */
const SETTLING_MS = 2_000

let bootTime: number | undefined

/** Remembers which objects are intact, so that each is verified once and not at every snapshot. */
export class ObjectVerifier {
  #verified = new Map<string, { type: ObjectType; signature: FileSignature }>()

  async has(store: string, oid: string, type: ObjectType): Promise<boolean> {
    return (await this.verified(store, oid, type)).present
  }

  /** `recorded` is a signature from an earlier call, also of an earlier process. */
  async verified(
    store: string,
    oid: string,
    type: ObjectType,
    recorded?: ObjectSignature,
  ): Promise<Verification> {
    const path = objectPath(store, oid)
    const before = lstatIfPresent(path)
    if (!before?.isFile() || before.size === 0) {
      this.#verified.delete(path)
      return { present: false }
    }
    bootTime ??= Date.now() - uptime() * 1000
    const signature = { ...signatureOf(before), boot: bootTime }
    if (recorded && Math.abs(recorded.boot - bootTime) <= SAME_BOOT_MS && sameFile(recorded, before)) {
      return { present: true, signature: recorded }
    }
    const known = this.#verified.get(path)
    if (known?.type === type && sameFile(known.signature, before)) return { present: true, signature }

    this.#verified.delete(path)
    if (!(await isWhole(store, oid, type))) return { present: false }
    const after = lstatIfPresent(path)
    if (!after?.isFile() || !sameFile(before, after)) return { present: false }
    if (changedMs(after) > Date.now() - SETTLING_MS) return { present: true }

    if (this.#verified.size === CAPACITY) this.#verified.delete(this.#verified.keys().next().value!)
    this.#verified.set(path, { type, signature })
    return { present: true, signature }
  }
}

async function isWhole(store: string, oid: string, type: ObjectType): Promise<boolean> {
  try {
    await (type === 'blob' ? verifyBlob(store, oid) : readObject(store, oid, type))
    return true
  } catch (error) {
    if (error instanceof DamagedObjectError) return false
    throw error
  }
}
