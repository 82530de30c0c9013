/** A number below 2³² that looks drawn by lot, but is always the same for the same two integers. */
export function hashStepSeed(a: number, b: number): number {
  let mixed = 2_166_136_261 ^ Math.imul(a, 16_777_619) ^ Math.imul(b, 374_761_393)
  mixed = Math.imul(mixed ^ (mixed >>> 16), 2_246_822_507)
  mixed = Math.imul(mixed ^ (mixed >>> 13), 3_266_489_909)
  return (mixed ^ (mixed >>> 16)) >>> 0
}
