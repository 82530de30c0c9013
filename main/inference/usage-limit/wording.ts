/*
 * Judges free text by patterns. `speaksOfUsageLimit` tells whether a limit is meant at all;
 * `scopeFromWords` only sorts and falls back to `rate_limit` for whatever it doesn't recognise, so
 * its answer means something only for text that is known to be about a limit.
 */
import type { UsageLimitScope } from './failure.ts'

/** What providers say when a limit is reached, where no field tells it. */

const gap = String.raw`[\s_-]*`
const anyOf = (...phrases: readonly string[]) => new RegExp(String.raw`\b(?:${phrases.join('|')})\b`, 'i')

const usageLimit = anyOf(
  `rate${gap}limit(?:ed|s|_exceeded|_error)?`,
  'too many requests',
  `quota${gap}(?:exceeded|exhausted|limit)`,
  `insufficient${gap}quota`,
  `resource${gap}exhausted`,
  `usage${gap}limit(?:s|_exceeded)?`,
  'overloaded(?:_error)?',
  `no${gap}capacity`,
  'hit your (?:usage|rate|session|weekly|daily) limit',
  'out of (?:usage|quota|credits)',
  'spending limit reached',
)

const quotaExhausted = anyOf(
  `insufficient${gap}quota`,
  `quota${gap}(?:exceeded|exhausted|limit)`,
  `usage${gap}limit(?:_exceeded)?`,
  'billing hard limit',
  'out of (?:usage|quota|credits)',
  '(?:weekly|daily|monthly) limit',
)

const overloaded = anyOf('overloaded(?:_error)?', 'capacity exhausted', `no${gap}capacity`)

export const speaksOfUsageLimit = (text: string): boolean => usageLimit.test(text) || mentionsHttp429(text)

/** Which limit the words are about. */
export function scopeFromWords(text: string): UsageLimitScope {
  // Comes first, so text that matches both lists, such as `no capacity, quota exceeded`, counts as
  // overloaded.
  if (overloaded.test(text)) return 'overloaded'
  return quotaExhausted.test(text) ? 'quota_exhausted' : 'rate_limit'
}

const countedThings = [
  ...['lines?', 'ln', 'col', 'columns?', 'ports?', 'pr', 'pull request', 'issues?', 'commits?', 'steps?', 'rows?'],
  ...['id', 'pid', 'uid', 'gid', 'bytes?', 'kb', 'mb', 'gb', 'ms', 'secs?', 'seconds', 'items?', 'tests?', 'files?'],
  ...['tokens?', 'count', 'total', 'exit', 'offset', 'index', 'version'],
].join('|')
const units = [
  ...['bytes?', 'kb', 'mb', 'gb', 'ms', 's', 'secs?', 'seconds?', 'lines?', 'rows?', 'files?', 'tests?', 'items?'],
  ...['tokens?', 'chars?', 'px'],
].join('|')
/** The number of a line, of files, of an issue. */
const other429 = new RegExp(String.raw`\b(?:${countedThings})\s*[:=#-]?\s*429\b|#429\b|\b429\s*(?:${units})\b`, 'gi')
/**
 * A bare 429 isn't enough: a word such as `status` must stand before it or a phrase such as `too
 * many requests` after it.
 */
const status429 = new RegExp(
  String.raw`\b(?:http(?:/\d(?:\.\d)?)?|status(?: code)?\s*[:=]?|error|code)\s*429\b|\b429 (?:too many requests|rate${gap}limit|resource${gap}exhausted)\b`,
  'i',
)

const mentionsHttp429 = (text: string) => text.includes('429') && status429.test(text.replace(other429, ''))
