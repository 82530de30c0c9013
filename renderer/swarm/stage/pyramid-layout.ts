import type { SwarmPyramid, SwarmPyramidFlow, SwarmPyramidGroup } from '#shared/swarm/pyramid.ts'

/** Size of the drawing, in whose units everything here is given. Texts keep their size, however much it holds. */
export const WIDTH = 920
export const HEIGHT = 540
export const FONT_SIZE = 11

const MARGIN = 44
const LINE = 1.2 * FONT_SIZE
const LETTER = 0.56 * FONT_SIZE
/** Names of categories slant, so that many stand side by side. */
export const LABEL_DEGREES = 45
const SLANT = Math.SQRT1_2
const LONGEST_LABEL = 32

/** Between the bar of the DHT bands and their names. */
export const BAND_LABEL_GAP = 9

export interface PlacedGroup {
  readonly group: SwarmPyramidGroup
  /** Shortened when it is long. */
  readonly label: string
  readonly x: number
  readonly y: number
  /** 0 for a DHT band, which is a tick on a bar. */
  readonly radius: number
}

export interface PlacedFlow {
  readonly id: string
  readonly flow: SwarmPyramidFlow
  readonly path: string
  readonly width: number
}

export interface PyramidLayout {
  readonly groups: readonly PlacedGroup[]
  readonly flows: readonly PlacedFlow[]
}

/** Makes the pyramid as large as the drawing allows, its middle in the middle. */
export function pyramidLabelLayout({ groups, flows }: SwarmPyramid, markedIds: ReadonlySet<string>): PyramidLayout {
  const xs = groups.map(({ x }) => x)
  const centreX = (Math.min(...xs) + Math.max(...xs)) / 2
  const { scale, centreY } = fitInto(groups, centreX, markedIds)
  const placed = groups.map(
    (group): PlacedGroup => ({
      group,
      label: shortLabel(group),
      x: WIDTH / 2 + (group.x - centreX) * scale,
      y: HEIGHT / 2 + (group.y - centreY) * scale,
      radius: group.kind === 'dht-band' ? 0 : Math.max(2, radiusOf(group) * scale),
    }),
  )
  const byId = new Map(placed.map((place) => [place.group.id, place]))
  return {
    groups: placed,
    flows: flows.flatMap((flow): readonly PlacedFlow[] => {
      const [from, to] = [byId.get(flow.from), byId.get(flow.to)]
      // The bar joins the bands already.
      if (!from || !to || (from.group.kind === 'dht-band' && to.group.kind === 'dht-band')) return []
      return [
        {
          id: `${flow.from}-${flow.to}`,
          flow,
          path: flowPath(from, to),
          width: 1 + Math.log2(Math.max(1, flow.count)) / 3,
        },
      ]
    }),
  }
}

const radiusOf = ({ kind }: SwarmPyramidGroup) =>
  kind === 'dht-band' ? 0 : Math.sqrt(kind === 'tracker' ? 8 : 6) * 4 + 1

const shortLabel = ({ label }: SwarmPyramidGroup) =>
  label.length > LONGEST_LABEL ? `${label.slice(0, LONGEST_LABEL - 1).trimEnd()}…` : label

/** The size of texts in units of the pyramid depends on the scale that is looked for, so it is approached in steps. */
function fitInto(groups: readonly SwarmPyramidGroup[], centreX: number, markedIds: ReadonlySet<string>) {
  let scale = 1
  for (let step = 0; step < 8; step++) {
    const { left, right, top, bottom } = extentOf(groups, scale, markedIds)
    const across = 2 * Math.max(centreX - left, right - centreX) || 1
    const down = bottom - top || 1
    scale = Math.min((WIDTH - 2 * MARGIN) / across, (HEIGHT - 2 * MARGIN) / down)
  }
  const { top, bottom } = extentOf(groups, scale, markedIds)
  return { scale, centreY: (top + bottom) / 2 }
}

function extentOf(groups: readonly SwarmPyramidGroup[], scale: number, markedIds: ReadonlySet<string>) {
  const boxes = groups.map((group) => {
    const { x, y, kind, id } = group
    const radius = radiusOf(group)
    const text = (Math.max(1, shortLabel(group).length) * LETTER) / scale
    const line = LINE / scale
    const slanted = text * SLANT + line / 2
    const beside = kind === 'dht-band' ? [text + BAND_LABEL_GAP / scale, 0] : [text / 2, text / 2]
    const [before, after] = kind === 'category' ? [0, slanted] : beside
    return {
      left: x - Math.max(radius, before!),
      right: x + Math.max(radius, after!),
      top: y - radius - (markedIds.has(id) ? 3 / scale + line : 0),
      bottom: y + radius + (kind === 'category' ? 3 / scale + slanted : kind === 'dht-band' ? 0 : 2 / scale + line),
    }
  })
  return {
    left: Math.min(...boxes.map(({ left }) => left)),
    right: Math.max(...boxes.map(({ right }) => right)),
    top: Math.min(...boxes.map(({ top }) => top)),
    bottom: Math.max(...boxes.map(({ bottom }) => bottom)),
  }
}

const BEND = 0.1
/** Offsets up to this count as straight up or across. */
const STRAIGHT = 20

/** Slanting flows bow outwards, away from the middle of the drawing, so that they don't lie on each other. */
function flowPath(from: PlacedGroup, to: PlacedGroup): string {
  const [start, end] = [`M${from.x.toFixed(1)} ${from.y.toFixed(1)}`, `${to.x.toFixed(1)} ${to.y.toFixed(1)}`]
  const isStraight = Math.abs(to.group.x - from.group.x) <= STRAIGHT || Math.abs(to.group.y - from.group.y) <= STRAIGHT
  if (isStraight) return `${start} L${end}`
  const [dx, dy] = [to.x - from.x, to.y - from.y]
  const middleX = (from.x + to.x) / 2
  const outwards = middleX < WIDTH / 2 === dy > 0 ? BEND : -BEND
  return `${start} Q${(middleX - dy * outwards).toFixed(1)} ${((from.y + to.y) / 2 + dx * outwards).toFixed(1)} ${end}`
}
