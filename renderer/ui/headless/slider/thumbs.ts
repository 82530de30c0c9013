import { closestValue, roundTo, type Scale } from './scale.ts'

/** What a thumb that is dragged does when it reaches the next one. */
export type ThumbCollision = 'push' | 'swap' | 'none'

export interface Thumbs {
  readonly scale: Scale
  /** Neighbours are at least so far apart. */
  readonly gap: number
  /** From the lowest up. */
  readonly values: readonly number[]
}

export interface Drag {
  /** The thumb in hand. */
  readonly index: number
  /** When it was taken. */
  readonly before: readonly number[]
}

/** Moves one thumb as far as its neighbours let it. Null when that changes nothing. */
export function withThumbAt(thumbs: Thumbs, index: number, wanted: number): readonly number[] | null {
  return accepted(thumbs, betweenNeighbours(thumbs, index, wanted))
}

/** Where a drag leads, and which thumb is in hand then. The values are null when nothing changes. */
export function dragThumb(
  thumbs: Thumbs,
  { index, before }: Drag,
  wanted: number,
  rule: ThumbCollision,
): { readonly index: number; readonly values: readonly number[] | null } {
  if (rule === 'push') return { index, values: accepted(thumbs, push(thumbs, index, wanted)) }
  const { values, gap } = thumbs
  const stopped = betweenNeighbours(thumbs, index, wanted)
  const upward = wanted > values[index]!
  const next = index + (upward ? 1 : -1)
  const neighbour = values[next]
  const isReached =
    neighbour !== undefined && (upward ? wanted >= neighbour - gap - NEARLY : wanted <= neighbour + gap + NEARLY)
  if (rule === 'none' || wanted === values[index] || !isReached) return { index, values: accepted(thumbs, stopped) }

  // The neighbour goes on with the pointer, and this thumb stays where the two have met.
  const from = before.length === values.length ? before : values
  const met = { ...thumbs, values: from.with(index, stopped[index]!) }
  const pushed = push(met, next, upward ? Math.max(wanted, neighbour) : Math.min(wanted, neighbour))
  const swapped = betweenNeighbours({ ...thumbs, values: pushed }, index, stopped[index]!)
  return { index: next, values: accepted(thumbs, swapped) }
}

/** Of thumbs that lie on each other at the upper end, only the lowest can be moved. */
export function movableThumb({ scale, values }: Thumbs, index: number): number {
  const top = closestValue(Number.POSITIVE_INFINITY, scale)
  return values[index] === top ? values.indexOf(top) : index
}

const NEARLY = 1e-7

function betweenNeighbours({ scale, gap, values }: Thumbs, index: number, wanted: number): readonly number[] {
  const least = index > 0 ? values[index - 1]! + gap : scale.min
  const most = index < values.length - 1 ? values[index + 1]! - gap : closestValue(Number.POSITIVE_INFINITY, scale)
  return least > most ? values : values.with(index, roundTo(12, Math.min(Math.max(wanted, least), most)))
}

/** The others make room for it, as far as the scale goes. */
function push({ scale, gap, values }: Thumbs, index: number, wanted: number): readonly number[] {
  const top = closestValue(Number.POSITIVE_INFINITY, scale)
  const least = (at: number) => scale.min + at * gap
  const most = (at: number) => top - (values.length - 1 - at) * gap
  const placed = [...values]
  placed[index] = Math.max(least(index), Math.min(wanted, most(index)))
  for (let at = index + 1; at < placed.length; at++) {
    placed[at] = Math.min(Math.max(placed[at]!, placed[at - 1]! + gap), most(at))
  }
  for (let at = index - 1; at >= 0; at--) {
    placed[at] = Math.max(Math.min(placed[at]!, placed[at + 1]! - gap), least(at))
  }
  return placed.map((value) => roundTo(12, value))
}

function accepted({ gap, values }: Thumbs, next: readonly number[]): readonly number[] | null {
  const isSpaced = next.every((value, at) => at === 0 || roundTo(12, value - next[at - 1]!) >= gap)
  return isSpaced && next.some((value, at) => value !== values[at]) ? next : null
}
