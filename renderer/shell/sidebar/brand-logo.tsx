import { useId } from 'react'

/** The product's mark, for an SVG with a view box of 280 units. */
export function BrandLogo() {
  const light = useId() // unique per instance: a gradient in a hidden SVG doesn't render
  return (
    <>
      <defs>
        <linearGradient id={light} x2="0" y2="1">
          <stop stopColor="#fff" />
          <stop offset="1" stopColor="#8fdde2" />
        </linearGradient>
      </defs>
      <rect width="280" height="280" rx="64" fill="#24272b" />
      <g fill={`url(#${light})`} stroke={`url(#${light})`} strokeWidth="22" strokeLinejoin="round">
        <path d="M92 62v58l70-29z" />
        <path d="M92 152v66l102-33z" />
      </g>
    </>
  )
}

export function BrandLogoIcon({ size }: { size: number }) {
  return (
    <svg className="brand-logo" width={size} height={size} viewBox="0 0 280 280" aria-hidden>
      <BrandLogo />
    </svg>
  )
}
