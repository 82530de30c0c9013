import type { SwarmSpeed } from '../../app/model/swarm-speeds.ts'

const PADDING = 3
/** A quiet transfer stays a quiet line: the scale reaches at least so far, in bytes a second. */
const LEAST_TOP = 65_536

export interface SpeedLineProps {
  readonly speeds: readonly SwarmSpeed[]
  readonly width?: number
  readonly height?: number
  readonly testId?: string
}

/** How fast files came and went lately. */
export const SpeedLine = ({ speeds, width = 156, height = 32, testId = 'swarm-speed-line' }: SpeedLineProps) => {
  const still = { down: 0, up: 0 }
  const shown = speeds.length > 1 ? speeds : [still, speeds[0] ?? still]
  const top = Math.max(LEAST_TOP, ...shown.flatMap(({ down, up }) => [down, up]))
  const path = (kind: 'down' | 'up') =>
    sparklinePaths(
      shown.map((speed) => speed[kind] / top),
      width,
      height,
    )
  return (
    <svg
      class="vx-swarm-speeds"
      viewBox={`0 0 ${width} ${height}`}
      width={width}
      height={height}
      role="img"
      aria-label="Download and upload speed"
      data-testid={testId}
    >
      <path class="vx-swarm-speed-down" d={path('down')} />
      <path class="vx-swarm-speed-up" d={path('up')} />
    </svg>
  )
}

/** Through values from 0 to 1, from the left edge to the right one. */
export function sparklinePaths(values: readonly number[], width: number, height: number): string {
  const room = Math.max(4, height - 2 * PADDING)
  const points = values.map((value, index) => {
    const x = (index / Math.max(1, values.length - 1)) * width
    const y = height - PADDING - value * room
    return `${Number(x.toFixed(1))},${Number(y.toFixed(1))}`
  })
  return `M${points.join(' L')}`
}
