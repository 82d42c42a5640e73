import { useEffect } from 'react'
import { useToast } from '../../ui/overlays/toast.tsx'

/** Shows each new error as a toast. */
export function useErrorToast(error: string | undefined) {
  const toast = useToast()
  useEffect(() => {
    if (error) toast({ title: error, tone: 'danger' })
  }, [error, toast])
}
