/** The product's mark, a ring that is open at the top with a bar dropping into it, in a box of 64 units. */
export const logoGeometry = Object.freeze({
  box: 64,
  /** The centre of ring and bar, from the left. */
  cx: 32,
  /** Of the ring's centre line. */
  ringRadius: 18,
  stroke: 5,
  /** Half the width of the ring's opening. */
  gapHalfWidth: 10,
  /** The height of the opening's two ends. */
  gapY: 18,
  barTop: 10,
  barBottom: 32,
  tileRadius: 14,
  tileFill: '#000000',
  ink: '#FFFFFF',
})

export interface LogoPaths {
  readonly ring: string
  readonly bar: string
}

const { box, cx, ringRadius, stroke, gapHalfWidth, gapY, barTop, barBottom } = logoGeometry

/** The mark as two lines to be stroked, for a box of any size. */
export function logoPaths(size: number = box): LogoPaths {
  const scaled = (length: number) => short((length * size) / box)
  const r = scaled(ringRadius)
  return {
    ring: `M${scaled(cx - gapHalfWidth)} ${scaled(gapY)}a${r} ${r} 0 1 0 ${scaled(2 * gapHalfWidth)} 0`,
    bar: `M${scaled(cx)} ${scaled(barTop)}v${scaled(barBottom - barTop)}`,
  }
}

/** The mark as two shapes to be filled: the outlines of the stroked lines with their round ends. */
export function logoOutlinePaths(width: number = stroke): LogoPaths {
  const cap = width / 2
  const [outer, inner] = [ringRadius + cap, ringRadius - cap]
  const cy = gapY + Math.sqrt(ringRadius ** 2 - gapHalfWidth ** 2)
  /** An end of the opening, moved along its ray from the ring's centre. */
  const end = (side: -1 | 1, radius: number) =>
    `${short(cx + (side * gapHalfWidth * radius) / ringRadius)} ${short(cy + ((gapY - cy) * radius) / ringRadius)}`
  const arc = (radius: number, large: 0 | 1, sweep: 0 | 1, to: string) =>
    `A${short(radius)} ${short(radius)} 0 ${large} ${sweep} ${to}`
  return {
    ring: [
      `M${end(-1, outer)}`,
      arc(outer, 1, 0, end(1, outer)),
      arc(cap, 0, 0, end(1, inner)),
      arc(inner, 1, 1, end(-1, inner)),
      arc(cap, 0, 0, end(-1, outer)),
      'Z',
    ].join(''),
    bar: [
      `M${short(cx - cap)} ${barTop}`,
      arc(cap, 0, 1, `${short(cx + cap)} ${barTop}`),
      `V${barBottom}`,
      arc(cap, 0, 1, `${short(cx - cap)} ${barBottom}`),
      'Z',
    ].join(''),
  }
}

/** The mark as an icon. */
export const logoIconPaths: ReadonlyArray<string> = Object.values(logoPaths(24))

/** At most three decimals, none needlessly. */
function short(value: number): number {
  return Math.round(value * 1000) / 1000
}
