import './providers.css'

/** A group's title with the number of its items, once that is known. */
export function CountedTitle({ title, count }: { title: string; count: number | undefined }) {
  return (
    <span>
      {title} <small className="provider-count">{count}</small>
    </span>
  )
}
