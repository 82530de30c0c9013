/*
 * Draws one placed group as a part of the SVG that acts as a button: its shape, the mark "You" if
 * it applies, its name, and last a wider circle over them to aim at. It keeps no state: pointer
 * and focus both report a hover, click and keys report a selection, and the caller sends the
 * outcome back as props.
 */
import { BAND_LABEL_GAP, LABEL_DEGREES, type PlacedGroup } from './pyramid-layout.ts'

export interface PyramidGroupProps {
  readonly placed: PlacedGroup
  readonly isMine: boolean
  readonly isSelected: boolean
  /** Whether it belongs to what the person looks at. */
  readonly near: 'true' | 'false'
  readonly testId: string
  /**
   * Gets null when the pointer or the focus leaves.
   */
  readonly onHover: (groupId: string | null) => void
  readonly onSelect: (groupId: string) => void
}

const TEXT_GAP = 4
/**
 * The tick reaches 5 units to each side of the bar. Names of bands end 9 units from it, which
 * leaves 4 between tick and name.
 */
const HALF_TICK = 5

/** One circle of the pyramid with its name, or a tick on the bar of the DHT bands. */
export const PyramidGroup = ({ placed, isMine, isSelected, near, testId, onHover, onSelect }: PyramidGroupProps) => {
  // The radius includes the usual stroke: 10 gives a circle of 9.25 with a stroke of 1.5 centred
  // on its edge. The circle to aim at has at least 12, which a band gets with its radius of 0.
  const { group, x, y, radius } = placed
  const { id, kind, color } = group
  return (
    // biome-ignore lint/a11y/useSemanticElements: a drawing can't hold a button
    <g
      class="vx-pyramid-group"
      role="button"
      tabindex={0}
      aria-label={isMine ? `${group.label}, you` : group.label}
      aria-pressed={isSelected ? 'true' : 'false'}
      data-near={near}
      data-marked={isMine ? 'true' : undefined}
      data-testid={testId}
      onPointerEnter={() => onHover(id)}
      onPointerLeave={() => onHover(null)}
      onFocus={() => onHover(id)}
      onBlur={() => onHover(null)}
      onClick={() => onSelect(id)}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' && event.key !== ' ') return
        // Keeps Space from scrolling the page.
        event.preventDefault()
        onSelect(id)
      }}
    >
      {kind === 'dht-band' ? (
        <line x1={x - HALF_TICK} x2={x + HALF_TICK} y1={y} y2={y} stroke={color} stroke-width="1.5" />
      ) : (
        <circle
          cx={x}
          cy={y}
          r={Math.max(1, radius - 0.75)}
          style={{ '--color': color }}
          stroke={color}
          stroke-width={isSelected ? 2.25 : 1.5}
        />
      )}
      {isMine && (
        <text class="vx-pyramid-mark" x={x} y={y - radius - TEXT_GAP} text-anchor="middle">
          You
        </text>
      )}
      <Label placed={placed} />
      <circle class="vx-pyramid-hit" cx={x} cy={y} r={Math.max(12, radius + 6)} />
    </g>
  )
}

const Label = ({ placed: { group, label, x, y, radius } }: { placed: PlacedGroup }) => {
  const below = y + radius + TEXT_GAP
  switch (group.kind) {
    // Turns about the point where the text starts, so the name runs down to the right from below
    // its circle.
    case 'category':
      return (
        <text x={x} y={below} transform={`rotate(${LABEL_DEGREES} ${x} ${below})`} dominant-baseline="central">
          {label}
        </text>
      )
    case 'dht-band':
      return (
        <text x={x - BAND_LABEL_GAP} y={y} text-anchor="end" dominant-baseline="central">
          {label}
        </text>
      )
    default:
      return (
        <text x={x} y={below} text-anchor="middle" dominant-baseline="hanging">
          {label}
        </text>
      )
  }
}
