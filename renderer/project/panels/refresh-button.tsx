import { RefreshIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'

interface RefreshButtonProps {
  label: string
  loading: boolean
  onClick: () => void
}

export function RefreshButton({ label, loading, onClick }: RefreshButtonProps) {
  return (
    <IconButton size="sm" label={label} disabled={loading} onClick={onClick}>
      <RefreshIcon size="sm" className={loading ? 'spin' : undefined} />
    </IconButton>
  )
}
