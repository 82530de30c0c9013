import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'

/** Proof that whoever redeems a sign-in's code also began the sign-in (RFC 7636, method S256). */
export interface PkcePair {
  verifier: string
  challenge: string
}

export function createPkcePair(): PkcePair {
  const verifier = randomToken(32)
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') }
}

/** A value that nobody can guess, fit for addresses. */
export function randomToken(bytes: number): string {
  return randomBytes(bytes).toString('base64url')
}

/** Compares secrets in a time that doesn't tell how much of them is right. Empty ones are never equal. */
export function timingSafeStringEqual(given: string, expected: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(expected)]
  return a.length > 0 && a.length === b.length && timingSafeEqual(a, b)
}
