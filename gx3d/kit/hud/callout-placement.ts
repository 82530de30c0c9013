/** A box that wants to stand beside a point. All lengths are CSS pixels. */
export interface CalloutRequest {
  readonly id: string
  readonly anchorX: number
  readonly anchorY: number
  readonly width: number
  readonly height: number
  readonly preferredSide?: CalloutSide
  /** Among boxes at the same place, the higher one keeps it. */
  readonly priority?: number
  readonly visible?: boolean
}

/** Where the box lies, seen from its point. */
export type CalloutSide = 'left' | 'right'

/** A box and the line to it: from the anchor up or down to the stem's end, aslant to the elbow, and on to the box. */
export interface CalloutPlacement {
  readonly id: string
  readonly anchorX: number
  readonly anchorY: number
  readonly stemEndX: number
  readonly stemEndY: number
  readonly elbowX: number
  readonly elbowY: number
  readonly attachX: number
  readonly attachY: number
  readonly boxX: number
  readonly boxY: number
  readonly width: number
  readonly height: number
  readonly side: CalloutSide
}

export interface CalloutLayout {
  readonly viewportWidth: number
  readonly viewportHeight: number
  /** Room around the boxes, at the picture's edge and between them. */
  readonly margin?: number
  readonly gap?: number
  readonly stemLength?: number
  readonly elbowLength?: number
}

interface PlacedBox
  extends Pick<CalloutPlacement, 'id' | 'anchorX' | 'anchorY' | 'boxX' | 'boxY' | 'width' | 'height'> {}

interface Entry extends PlacedBox {
  boxX: number
  boxY: number
  readonly naturalY: number
  readonly side: CalloutSide
  readonly priority: number
}

/** The least room that a leader has beside its elbow. */
const LEADER_PX = 6

/** Boxes that touch by less don't count as overlapping. */
const SLACK_PX = 0.0001

/** How often a box may step aside by its own width. */
const MAX_STEPS = 4

/** Places the visible boxes beside their points so that none covers another, as far as there is room. */
export function placeCallout(requests: readonly CalloutRequest[], layout: CalloutLayout): CalloutPlacement[] {
  const margin = Math.max(0, layout.margin ?? 8)
  const gap = Math.max(1, layout.gap ?? 6)
  const stemLength = Math.max(4, layout.stemLength ?? 16)
  const elbowLength = Math.max(4, layout.elbowLength ?? 14)
  const viewportWidth = Math.max(2 * margin + 1, layout.viewportWidth)
  const viewportHeight = Math.max(2 * margin + 1, layout.viewportHeight)

  const place = (request: CalloutRequest): Entry => {
    const { id, anchorX, anchorY, preferredSide, priority = 0 } = request
    const width = Math.max(1, request.width)
    const height = Math.max(1, request.height)
    const fitsRight = anchorX + elbowLength + 8 + width <= viewportWidth - margin
    const side = preferredSide ?? (fitsRight ? 'right' : 'left')
    const boxX = within(besideAnchor(side, anchorX, width, elbowLength), margin, viewportWidth - margin - width)
    const lowest = viewportHeight - margin - height
    const away = stemLength + elbowLength
    // A box that has no room beside its point stands above or below it.
    const above = anchorY - away - height
    const beyond = above >= margin ? above : anchorY + away
    const isBeside = anchorX <= boxX || anchorX >= boxX + width
    const naturalY = within(isBeside ? anchorY - away - height / 2 : beyond, margin, lowest)
    return { id, anchorX, anchorY, width, height, side, priority, boxX, boxY: naturalY, naturalY }
  }
  const entries = requests.filter(({ visible }) => visible !== false).map(place)
  const inOrder = entries.toSorted(
    (a, b) =>
      a.boxY - b.boxY || a.anchorX - b.anchorX || b.priority - a.priority || (a.id < b.id ? -1 : a.id > b.id ? 1 : 0),
  )
  inOrder.forEach((entry, index) => {
    const earlier = inOrder.slice(0, index)
    if (!earlier.some((other) => overlaps(entry, entry.boxX, entry.boxY, other, gap))) return
    const free = findRoom(entry, earlier, { margin, gap, elbowLength, viewportWidth, viewportHeight })
    if (free) [entry.boxX, entry.boxY] = free
  })
  return entries.map((entry) => buildCalloutPlacement(entry, elbowLength))
}

/** The line to a box that has its place. */
export function buildCalloutPlacement(box: PlacedBox, elbowLength: number): CalloutPlacement {
  const { id, anchorX, anchorY, boxX, boxY, width, height } = box
  const side = boxX + width / 2 >= anchorX ? 'right' : 'left'
  const isBeside = anchorX <= boxX || anchorX >= boxX + width
  const attachX = isBeside ? (side === 'right' ? boxX : boxX + width) : anchorX
  const attachY = isBeside ? boxY + height / 2 : within(anchorY, boxY, boxY + height)
  const dx = attachX - anchorX
  const dy = attachY - anchorY
  const slant = Math.min(Math.abs(dx), Math.abs(dy), elbowLength)
  return {
    id,
    anchorX,
    anchorY,
    boxX,
    boxY,
    width,
    height,
    side,
    attachX,
    attachY,
    stemEndX: anchorX,
    stemEndY: attachY - (dy >= 0 ? slant : -slant),
    elbowX: anchorX + (dx >= 0 ? slant : -slant),
    elbowY: attachY,
  }
}

type Room = Required<Omit<CalloutLayout, 'stemLength'>>

/** The free place nearest to where the box would like to be: where it is, across its point, then ever further aside. */
function findRoom(entry: Entry, earlier: readonly Entry[], room: Room): [x: number, y: number] | null {
  const { width, height, anchorX, boxX, naturalY, side } = entry
  const { margin, gap, elbowLength } = room
  const maxX = Math.max(margin, room.viewportWidth - margin - width)
  const maxY = Math.max(margin, room.viewportHeight - margin - height)
  const mirrored = besideAnchor(side === 'right' ? 'left' : 'right', anchorX, width, elbowLength)
  const columns = [boxX, within(mirrored, margin, maxX)]
  for (let step = 1; step <= MAX_STEPS; step++) {
    const aside = step * (width + gap)
    if (boxX + aside <= maxX) columns.push(boxX + aside)
    if (boxX - aside >= margin) columns.push(boxX - aside)
  }
  for (const x of columns) {
    const rows = [naturalY, margin]
    for (const other of earlier) {
      if (!meets(x, width, other.boxX, other.width, gap)) continue
      const below = other.boxY + other.height + gap
      const above = other.boxY - height - gap
      if (below <= maxY) rows.push(below)
      if (above >= margin) rows.push(above)
    }
    const free = rows
      .map((y) => within(y, margin, maxY))
      .filter((y) => !earlier.some((other) => overlaps(entry, x, y, other, gap)))
      .sort((a, b) => Math.abs(a - naturalY) - Math.abs(b - naturalY))
    if (free[0] !== undefined) return [x, free[0]]
  }
  return null
}

const besideAnchor = (side: CalloutSide, anchorX: number, width: number, elbowLength: number): number =>
  side === 'right' ? anchorX + elbowLength + LEADER_PX : anchorX - elbowLength - LEADER_PX - width

const overlaps = (box: Entry, x: number, y: number, other: Entry, gap: number): boolean =>
  meets(x, box.width, other.boxX, other.width, gap) && meets(y, box.height, other.boxY, other.height, gap)

const meets = (a: number, aLength: number, b: number, bLength: number, gap: number): boolean =>
  a < b + bLength + gap - SLACK_PX && a + aLength + gap - SLACK_PX > b

/** The lower bound counts when a box is larger than its room. */
const within = (value: number, low: number, high: number): number => Math.max(low, Math.min(value, high))
