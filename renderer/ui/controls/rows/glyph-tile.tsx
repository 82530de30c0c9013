import type { AttributesOf } from '../../headless/parts.ts'
import { Icon } from '../../icons/icon.tsx'
import type { IconName } from '../../icons/icon-paths.ts'

interface TileLook {
  readonly icon?: IconName
  /** A short text, for a tile without an icon. */
  readonly glyph?: string
  readonly size?: 'tile' | 'dock'
  readonly className?: string
}

export interface GlyphTileProps extends TileLook {
  readonly label: string
  readonly active?: boolean
  /** `current` for one of several views, else the tile is a switch. */
  readonly activeAs?: 'current' | 'pressed'
  /** The id of what explains it. */
  readonly describedBy?: string
  readonly disabled?: boolean
  readonly testId?: string
  /** Further attributes; they win over all others. */
  readonly attrs?: AttributesOf<'button'>
  readonly onPress?: () => void
}

/** A square button that is only an icon. */
export const GlyphTile = ({ label, active = false, activeAs, describedBy, ...props }: GlyphTileProps) => (
  <button
    type="button"
    class={tileClass(props)}
    aria-label={label}
    aria-pressed={activeAs === 'current' ? undefined : active}
    aria-current={activeAs === 'current' && active ? 'true' : undefined}
    aria-describedby={describedBy}
    data-active={active ? 'true' : undefined}
    data-size={props.size ?? 'tile'}
    data-testid={props.testId}
    disabled={props.disabled}
    onClick={props.onPress && (() => props.onPress?.())}
    {...props.attrs}
  >
    <TileContent {...props} />
  </button>
)

/** The same look for an icon that nobody presses. */
export const StaticGlyphTile = (props: TileLook) => (
  <span class={tileClass(props)} data-static="true" data-size={props.size ?? 'tile'} aria-hidden="true">
    <TileContent {...props} />
  </span>
)

const tileClass = ({ className }: TileLook) => (className ? `vx-glyph-tile ${className}` : 'vx-glyph-tile')

const TileContent = ({ icon, glyph }: TileLook) => <>{icon ? <Icon name={icon} /> : glyph}</>
