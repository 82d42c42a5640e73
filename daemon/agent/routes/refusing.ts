import { RequestError } from '../../core/http/error-reply.ts'

/** Whatever keeps the agent from doing it now is told to the person. */
export async function refusing<T>(operation: () => Promise<T>): Promise<T> {
  try {
    return await operation()
  } catch (error) {
    if (error instanceof Error && 'statusCode' in error) throw error
    throw new RequestError(409, error instanceof Error ? error.message : String(error))
  }
}
