/** One line of the report: what was measured, beside something bare that the same machine did in the same run. */
export interface Figure {
  what: string
  /** Milliseconds when left out, also of the reference. */
  unit?: 'ms' | 'MB' | 'tokens'
  value: number
  reference: { what: string; value: number }
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN
}
