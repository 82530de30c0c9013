import { Predicate } from 'effect'
import type { ModelRecord } from '../contract/plugin.ts'
import type { Tokens } from '../contract/records.ts'

/** What an image or a document counts, whatever its size. */
const tokensPerFile = 1500
/** In UTF-8. Counted in characters, Japanese or Hindi would seem to be a third of what it is. */
export const bytesPerToken = 4

/** Of anything that a model is given: messages, tools. It's asked before every request, so nothing is copied for it. */
export const estimateTokens = (content: unknown): number => Math.ceil(bytesOf(content) / bytesPerToken)

function bytesOf(value: unknown): number {
  if (typeof value === 'string') return isFile(value) ? tokensPerFile * bytesPerToken : Buffer.byteLength(value)
  let bytes = 1
  if (Predicate.isObjectOrArray(value)) for (const key in value) bytes += key.length + bytesOf(value[key])
  return bytes
}

const isFile = (text: string) => /^data:[^\s,]*,/.test(text)

/** Reads the `usage` record of an answer, where output includes reasoning; here it doesn't. */
export function readTokens(usage: Readonly<Record<string, unknown>>): Tokens {
  const prompt = Predicate.isObject(usage.prompt_tokens_details) ? usage.prompt_tokens_details : {}
  const completion = Predicate.isObject(usage.completion_tokens_details) ? usage.completion_tokens_details : {}
  const input = count(usage.prompt_tokens)
  const output = count(usage.completion_tokens)
  const reasoning = Math.min(count(completion.reasoning_tokens), output)
  const read = Math.min(count(prompt.cached_tokens ?? usage.cached_tokens), input)
  const write = Math.min(count(prompt.cache_write_tokens), input - read)
  return { input, output: output - reasoning, reasoning, cache: { read, write } }
}

/** In US dollars. */
export function costOf({ input, output, reasoning, cache }: Tokens, { cost: [price] }: ModelRecord): number {
  if (!price) return 0
  const fresh = input - cache.read - cache.write
  const millionths =
    fresh * price.input +
    cache.read * price.cache.read +
    cache.write * price.cache.write +
    (output + reasoning) * price.output
  return millionths / 1_000_000
}

const count = (value: unknown) => (typeof value === 'number' && value > 0 ? Math.round(value) : 0)
