/** Milliseconds that something took, and what stands beside it. */
export interface Compared {
  readonly value: number
  readonly reference: number
}
