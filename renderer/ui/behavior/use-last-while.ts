import { useState } from 'react'

/** `value`, or while `frozen` the last value from before. Pass only values of stable identity. */
export function useLastWhile<Value>(value: Value, frozen: boolean): Value {
  const [last, setLast] = useState(() => value)
  if (!frozen && !Object.is(last, value)) setLast(() => value)
  return frozen ? last : value
}
