/** What a million tokens cost, in millionths of a US dollar. */
interface TokenPrice {
  input: number
  output: number
  cachedInput: number
}

const price = (input: number, output: number): TokenPrice => ({ input, output, cachedInput: input / 4 })

const neon = price(2_500_000, 10_000_000)
const usualPrice = price(2_000_000, 8_000_000)

const tokenPriceTable = new Map([
  ['google/gemini-4-neon', neon],
  ['gemini-4-neon', neon],
  ['google/gemini-4-carbon', price(3_000_000, 12_000_000)],
  ['google/gemini-4-hydrogen', price(1_000_000, 4_000_000)],
  ['google/gemini-4-argon', price(1_500_000, 6_000_000)],
  ['google/gemini-3.8-flash', price(500_000, 2_000_000)],
])

/** About what an answer cost, in millionths of a US dollar. `cached` tokens are among those of the input. */
export function estimateTokenCost(model: string | undefined, input: number, output: number, cached = 0): number {
  const prices = tokenPriceTable.get(model?.trim().toLowerCase() ?? '') ?? usualPrice
  const [read, written] = [whole(input), whole(output)]
  const reused = Math.min(whole(cached), read)
  const cost = (read - reused) * prices.input + reused * prices.cachedInput + written * prices.output
  return Math.floor(cost / 1_000_000)
}

const whole = (count: number) => (Number.isFinite(count) ? Math.max(0, Math.trunc(count)) : 0)
