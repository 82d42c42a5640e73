export function ErrorLine({ message }: { message: string | undefined }) {
  return (
    message && (
      <p className="code-note is-error" role="alert">
        {message}
      </p>
    )
  )
}
