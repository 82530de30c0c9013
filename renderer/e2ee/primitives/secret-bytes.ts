/** The most that the platform gives at a time. */
const SLICE_BYTES = 65_536

/** Fresh from the platform's secure generator, which nothing replaces. */
export function randomBytes(length: number): Uint8Array<ArrayBuffer> {
  if (!Number.isInteger(length) || length < 0) throw new RangeError(`Invalid random byte length: ${length}`)
  const bytes = new Uint8Array(length)
  for (let start = 0; start < length; start += SLICE_BYTES) {
    crypto.getRandomValues(bytes.subarray(start, start + SLICE_BYTES))
  }
  return bytes
}

/** Takes as long wherever two texts of the same length differ. For everything that an attacker could try to guess. */
export function constantTimeEqual(a: Uint8Array, b: Uint8Array): boolean {
  if (a.length !== b.length) return false
  let difference = 0
  for (let index = 0; index < a.length; index++) difference |= a[index]! ^ b[index]!
  return difference === 0
}

/** Overwrites secrets that are needed no more. */
export function zeroize(...secrets: readonly (Uint8Array | null | undefined)[]): void {
  for (const secret of secrets) secret?.fill(0)
}
