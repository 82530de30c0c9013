/*
 * Tidies a transcript: filler words go first, then spare whitespace, and last the dictionary's
 * words get their own spelling.
 */
import type { VoiceServiceSettings } from '../settings.ts'

const fillerWords = /\b(?:um+|uh+|uhm+|erm+|hmm+)\b[,;:]?\s*/gi

/** What was said, as the person would have written it. */
export function cleanDictationText(
  heard: string,
  { customDictionary, removeFillerWords }: Pick<VoiceServiceSettings, 'customDictionary' | 'removeFillerWords'>,
): string {
  // The second replacement closes gaps before punctuation: `github ,` becomes `github,`.
  const text = removeFillerWords ? heard.replace(fillerWords, ' ').replace(/\s+([.,!?;:])/g, '$1') : heard
  // The lookarounds also work for words that end in a symbol, where `\b` would fail. A function
  // gives the word because `$&` in a replacement string would be expanded.
  return customDictionary.reduce(
    (written, word) =>
      written.replace(new RegExp(`(?<![\\p{L}\\p{N}_-])${RegExp.escape(word)}(?![\\p{L}\\p{N}_-])`, 'giu'), () => word),
    text.replace(/\s+/g, ' ').trim(),
  )
}
