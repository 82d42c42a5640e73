import { asRecord } from '#shared/core/record.ts'

/** Returns `undefined`, which is answered 204, when the query says that the client holds this revision already. */
export function unlessKnown<Result extends { revision: string }>(result: Result, query: unknown) {
  return asRecord(query).knownRevision === result.revision ? undefined : result
}
