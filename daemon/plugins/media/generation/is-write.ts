import type { HostFetchRequest } from '../sandbox/index.ts'

/** Whether a request may change something at the vendor. */
export function isWrite({ method }: HostFetchRequest): boolean {
  return typeof method === 'string' && !['GET', 'HEAD'].includes(method.toUpperCase())
}
