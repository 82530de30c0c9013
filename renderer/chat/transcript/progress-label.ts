/** Short words for what an engine says of its progress. */

/** At most three plain words, whatever the engine says: "Loading Qwen4 weights…" is "Loading model". */
export function normalizeProgressLabel(phase: string | undefined): string {
  const text = cleanProgressText(phase)
  if (!text) return 'Working'
  if (
    holds(text, hardwareWords) ||
    (/^(?:loading|packing|compiling|mapping|warming)\b/i.test(text) && holds(text, models))
  )
    return 'Loading model'
  if (/^(?:prefilling|preparing|booting|initiali[sz]ing|spawning|launching)\b/i.test(text)) return 'Starting'
  const words = text.split(' ')
  if (words.length <= 3 && !isTechnical(text)) return text
  const [first = ''] = words
  return /^[a-z]+ing$/i.test(first) ? first.charAt(0).toUpperCase() + first.slice(1).toLowerCase() : 'Working'
}

const hardwareWords = 'gpu vram mmap shards? tensors? kernels? hyper-connections? weights'
const models = 'model quorlix ergo zuzurav qwen\\w*'
const inside = 'duzeze mtp acp mcp tbench terminal-bench programmatic metal cuda prefill\\w*'

const holds = (text: string, words: string) => new RegExp(`\\b(?:${words.replaceAll(' ', '|')})\\b`, 'i').test(text)

const isTechnical = (text: string) =>
  /[\d_/\\:&(){}<>=#@|~`]|[a-z][A-Z]/.test(text) ||
  holds(text, `${hardwareWords} ${inside} quorlix ergo zuzurav qwen\\w*`)

/** What the short label leaves out; undefined when that is nothing. */
export function progressDetail(label: string, detail: string | undefined): string | undefined {
  const whole = cleanProgressText(label)
  const parts = [whole === normalizeProgressLabel(label) ? '' : whole, cleanProgressText(detail)]
  return parts.filter(Boolean).join(' · ') || undefined
}

export const cleanProgressText = (text = ''): string =>
  text
    .replace(/…|\.{3,}/g, '')
    .replace(/\s+/g, ' ')
    .trim()
