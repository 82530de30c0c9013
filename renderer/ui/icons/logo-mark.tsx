/*
 * Draws the logo as an inline SVG from shared geometry, with or without its tile, either as
 * stroked lines or as one filled path. It is hidden from assistive technology, so a name has to
 * come from what surrounds it.
 */
import { logoGeometry, logoOutlinePaths, logoPaths } from './logo.ts'

export interface LogoMarkProps {
  readonly size?: number
  /** On its black tile, or alone. */
  readonly variant?: 'tile' | 'glyph'
  /**
   * Left out, it follows `variant`: the logo's ink on the tile, the surrounding text colour
   * without it.
   */
  readonly color?: string
  /**
   * In units of the logo's box, not in pixels, so it grows with `size`; the filled outlines are
   * computed from it too.
   */
  readonly stroke?: number
  readonly className?: string
  /** Drawn as filled shapes instead of lines. */
  readonly outline?: boolean
}

const { box, tileRadius, tileFill, ink } = logoGeometry

export const LogoMark = ({
  size = 22,
  variant = 'tile',
  color = variant === 'tile' ? ink.toLowerCase() : 'currentColor',
  stroke = logoGeometry.stroke,
  className = 'lw-mark',
  outline,
}: LogoMarkProps) => (
  <svg
    class={className}
    viewBox={`0 0 ${box} ${box}`}
    width={size}
    height={size}
    fill="none"
    aria-hidden="true"
    data-no-autosize="true"
  >
    {variant === 'tile' && <rect width={box} height={box} rx={tileRadius} fill={tileFill} />}
    {outline ? (
      <path d={Object.values(logoOutlinePaths(stroke)).join('')} fill={color} />
    ) : (
      Object.values(logoPaths()).map((path) => (
        <path key={path} d={path} stroke={color} stroke-width={stroke} stroke-linecap="round" />
      ))
    )}
  </svg>
)
