import { iconPixelSize, type IconProps } from '../../ui/icons/icon.tsx'

/** The engine's mark, in its own blue. */
export function GodotBrandIcon({ size = 13 }: IconProps) {
  const pixels = iconPixelSize(size)
  return (
    <svg className="godot-brand-icon" width={pixels} height={pixels} viewBox="0 0 24 24" aria-hidden>
      <path
        fill="#478cbf"
        d="M9 2.5 8.6 5 6.5 6 4.4 4.6 2.2 7l1.4 2.2L3.2 11v5.6C3.2 19.6 7 21.8 12 21.8s8.8-2.2 8.8-5.2V11l-.4-1.8L21.8 7l-2.2-2.4L17.5 6l-2.1-1L15 2.5h-2l-.4 2h-1.2l-.4-2z"
      />
      <g fill="#fff">
        <circle cx="7.8" cy="13.2" r="2.2" />
        <circle cx="16.2" cy="13.2" r="2.2" />
        <rect x="11.2" y="12.4" width="1.6" height="3.4" rx="0.8" />
      </g>
      <g fill="#414042">
        <circle cx="8.1" cy="13.3" r="1.3" />
        <circle cx="15.9" cy="13.3" r="1.3" />
      </g>
    </svg>
  )
}
