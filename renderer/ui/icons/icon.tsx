import { type IconName, iconPaths } from './icon-paths.ts'

/** In pixels: within a line of text, beside it, and under a finger. */
export const iconSizes = Object.freeze({ inline: 14, standard: 16, touch: 20 })

/** In the 24 units that every icon is drawn in. */
export const iconStrokeWidth = 1.5

export interface IconProps {
  readonly name: IconName
  /** In pixels. Inside a button, the button decides. */
  readonly size?: number
  readonly className?: string
  /** For an icon that says something no text beside it does. */
  readonly label?: string
}

export const Icon = ({ name, size = iconSizes.standard, className, label }: IconProps) => (
  <svg
    class={className}
    viewBox="0 0 24 24"
    width={size}
    height={size}
    fill="none"
    stroke="currentColor"
    stroke-width={iconStrokeWidth}
    stroke-linecap="round"
    stroke-linejoin="round"
    role={label ? 'img' : undefined}
    aria-label={label}
    aria-hidden={label ? undefined : 'true'}
  >
    {iconPaths[name].map((path) => (
      <path key={path} d={path} />
    ))}
  </svg>
)

/** The lines of an icon, for those who draw it without a component. */
export const getIconPaths = (name: string): ReadonlyArray<string> | undefined =>
  Object.hasOwn(iconPaths, name) ? iconPaths[name as IconName] : undefined
