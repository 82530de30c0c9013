import { actionVerbs, expansions, fileExtensions, vocabulary } from './words.ts'

/** A prompt as the rules compare it. */
export interface NormalizedFastPathPrompt extends PromptSignals {
  readonly raw: string
  readonly trimmed: string
  /** Of the trimmed text. */
  readonly rawCharCount: number
  readonly newlineCount: number
  /** Any of the signals, or several lines: such a prompt is never for the fast path. */
  readonly hasCodeOrPathSignal: boolean
  readonly rawTokens: readonly string[]
  /** In full and without slips of the keyboard. */
  readonly canonicalTokens: readonly string[]
  readonly normalizedText: string
  readonly wordCount: number
  readonly detectedActionVerbs: readonly string[]
}

interface PromptSignals {
  readonly hasCodeFence: boolean
  readonly hasInlineCodeSymbol: boolean
  readonly hasStackTraceSignal: boolean
  readonly hasStructuredBraces: boolean
  readonly hasUrl: boolean
  readonly hasSlashCommand: boolean
  readonly hasInlineAtMention: boolean
  readonly hasPathLikeToken: boolean
}

export function normalizeFastPathPrompt(
  raw: string,
  { allowTypoTolerance = true }: { readonly allowTypoTolerance?: boolean } = {},
): NormalizedFastPathPrompt {
  const trimmed = raw.trim()
  const newlineCount = trimmed.split('\n').length - 1
  const signals = signalsOf(trimmed)
  const rawTokens = tokensOf(trimmed)
  const words = rawTokens.map((token) => token.replace(/^'+|(?<!')'+$/g, '')).filter(Boolean)
  // A single word says too little to be taken for another one.
  const isForgiven = allowTypoTolerance && words.length > 1
  const canonicalTokens = words.flatMap((word) => canonicalizeFastPathToken(word, isForgiven))
  return {
    raw,
    trimmed,
    rawCharCount: trimmed.length,
    newlineCount,
    ...signals,
    hasCodeOrPathSignal: newlineCount >= 2 || Object.values(signals).some(Boolean),
    rawTokens,
    canonicalTokens,
    normalizedText: canonicalTokens.join(' '),
    wordCount: canonicalTokens.length,
    detectedActionVerbs: [...new Set([...canonicalTokens, ...words].filter((word) => actionVerbs.has(word)))],
  }
}

const signalsOf = (text: string): PromptSignals => ({
  hasCodeFence: /```|~~~/.test(text),
  hasInlineCodeSymbol: /`[^`]+`/.test(text),
  hasStackTraceSignal: /\b(?:Error:|Exception:|(?:Traceback|TypeError|ReferenceError|ENOENT)\b|at line \d+)/.test(text),
  hasStructuredBraces: /[{}]|<tool_call>|<\//.test(text),
  hasUrl: /\bhttps?:\/\/\S/i.test(text),
  hasSlashCommand: text.startsWith('/'),
  hasInlineAtMention: /(?:^|\s)@[\w.-]/.test(text),
  hasPathLikeToken: text.split(/\s+/).some(looksLikePath),
})

function looksLikePath(piece: string): boolean {
  // The look behind keeps long runs of such characters from being tried again from each of them.
  const name = piece.replace(/^['"([<]+/, '').replace(/(?<!['")\]>,?!:;])['")\]>,?!:;]+$/, '')
  const dot = name.lastIndexOf('.')
  return /[/\\]/.test(name) || (dot > 0 && fileExtensions.has(name.slice(dot).toLowerCase()))
}

/** Letters of all languages stay: without them a task in Russian behind a "hi" would be a mere greeting. */
function tokensOf(text: string): readonly string[] {
  return text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[‘’]/g, "'")
    .split(/[^\p{L}\p{M}\p{N}']+/u)
    .filter(Boolean)
}

/** One word as typed may stand for several. */
function canonicalizeFastPathToken(typed: string, allowTypoTolerance: boolean): readonly string[] {
  const word = typed.length >= 3 ? typed.replace(/(.)\1{2,}/gu, '$1') : typed
  const inFull = expansions.get(word)
  if (inFull) return inFull
  if (!allowTypoTolerance || word.length < 4 || vocabulary.includes(word) || actionVerbs.has(word)) return [word]
  const [meant = word, ...others] = vocabulary.filter((known) => known.length >= 5 && isWithinOneEdit(word, known))
  return others.length > 0 ? [word] : [meant]
}

/** Whether one letter more, less or other, or two swapped neighbours, make one word of the other. */
export function isWithinOneEdit(a: string, b: string): boolean {
  if (a === b) return true
  const [short, long] = a.length <= b.length ? [a, b] : [b, a]
  if (long.length - short.length > 1) return false
  let start = 0
  while (start < short.length && short[start] === long[start]) start++
  if (short.length < long.length) return short.slice(start) === long.slice(start + 1)
  const isSwapped = short[start] === long[start + 1] && short[start + 1] === long[start]
  return (
    short.slice(start + 1) === long.slice(start + 1) || (isSwapped && short.slice(start + 2) === long.slice(start + 2))
  )
}
