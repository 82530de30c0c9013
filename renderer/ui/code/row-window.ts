export interface RowWindowOptions {
  readonly scrollTop: number
  readonly viewportHeight: number
  readonly rowHeight?: number
  /** Rows that are drawn above and below what is in sight. */
  readonly overscan?: number
  /** Up to so many rows, all are drawn. */
  readonly threshold?: number
}

/** The rows of a long list that are drawn, and the room that the others take. */
export interface RowWindow<Row> {
  readonly isPartial: boolean
  readonly rows: readonly Row[]
  readonly start: number
  /** The first row that isn't drawn any more. */
  readonly end: number
  readonly spaceAbove: number
  readonly spaceBelow: number
}

export function computeVirtualRows<Row>(rows: readonly Row[], options: RowWindowOptions): RowWindow<Row> {
  const rowHeight = Math.max(12, Math.floor(options.rowHeight ?? 20))
  const overscan = Math.max(4, Math.floor(options.overscan ?? 24))
  const threshold = Math.max(64, Math.floor(options.threshold ?? 600))
  const total = rows.length
  if (total <= threshold) return { isPartial: false, rows, start: 0, end: total, spaceAbove: 0, spaceBelow: 0 }

  const first = Math.floor(Math.max(0, options.scrollTop) / rowHeight)
  const inSight = Math.ceil(Math.max(rowHeight * 8, options.viewportHeight) / rowHeight)
  const end = Math.min(total, first + inSight + overscan)
  const start = Math.min(Math.max(0, first - overscan), end)
  return {
    isPartial: true,
    rows: rows.slice(start, end),
    start,
    end,
    spaceAbove: start * rowHeight,
    spaceBelow: (total - end) * rowHeight,
  }
}
