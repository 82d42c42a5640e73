/** Declares a route's body or answer as raw bytes: a `Blob` for the caller, a `Buffer` or a stream in the service. */
export type Bytes = Blob

/** Declares a route's answer as server-sent events that carry `Data`. */
export interface EventStream<Data> {
  eventData: Data
}
