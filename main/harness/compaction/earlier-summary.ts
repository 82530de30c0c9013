import {
  checkpointTag,
  compactedOpening,
  isCompactedContextText,
  stripCheckpointWrapper,
  summaryHeadings,
} from '../core/checkpoint.ts'
import type { PlainMessage } from '../core/messages.ts'
import { neutraliseTranscriptLabels } from './quoted-labels.ts'
import { cutAt, requestOf, restoredSections, typedPrompt } from './typed-prompt.ts'

/** What the person wants now: their newest words, or those that an earlier summary has kept. "" when there are none. */
export const findCurrentUserRequest = (messages: readonly PlainMessage[]): string =>
  requestsIn(messages).next().value ?? ''

/** All that the person has asked for, the newest first, as far as earlier summaries have kept it. */
export function* requestsIn(messages: readonly PlainMessage[]): Generator<string, undefined> {
  for (const { role, text } of messages.toReversed()) {
    if (role !== 'user') continue
    const requests = isCompactedContextText(text) ? requestsOfSummary(text) : [requestOf(text)]
    yield* requests.filter(Boolean)
  }
}

function requestsOfSummary(text: string): readonly string[] {
  const summary = stripCheckpointWrapper(text)
  const goal = behind(summary, `${summaryHeadings.goal}\n`).trimStart()
  const titled = goal.startsWith(summaryHeadings.request) ? goal.slice(summaryHeadings.request.length) : goal
  const last = summary.lastIndexOf(`${summaryHeadings.request}\n`)
  const lastRequest = last < 0 ? '' : summary.slice(last + summaryHeadings.request.length)
  const kept = [titled, lastRequest].map((part) => typedPrompt(cutAt(part, summarySections))).find(Boolean) ?? ''
  return kept.split(`\n\n${summaryHeadings.earlierRequest}\n`)
}

/** Rules of the person that an earlier summary has kept. */
export function constraintsFromCompactedText(text: string): readonly string[] {
  const section = behind(stripCheckpointWrapper(text), `${summaryHeadings.constraints}\n`)
  return cutAt(section, ['\n## ', '\n[Preserved ', '\n[Completed ', '\n[MemTrace ', '\n# Restored ', '</summary>'])
    .split('\n')
    .flatMap((line) => (line.trim().startsWith('- ') ? [line.trim().slice(2).trim()] : []))
    .filter(Boolean)
}

/**
 * What a summary tells of the conversation, piece by piece, for the summary that follows it. Only ours says by its labels who
 * has spoken; another one is quoted as a whole.
 */
export function quotesOfSummary(text: string): readonly string[] {
  const summary = summaryIn(text)
  const own = behind(summary, compactedOpening)
  if (!own) return [`${summaryLabel}: ${neutraliseTranscriptLabels(summary)}`]
  const told = behind(own, `\n${summaryHeadings.context}\n`) || own
  return told
    .split(speaker)
    .filter((piece) => speaker.test(piece))
    .map((quote) => quote.replace(gap, '').trim())
}

/** A message without what the program has written around an earlier summary. */
export const toldIn = (text: string): string => behind(summaryIn(text), compactedOpening) || text

/** Documents that were handed over stand before it. */
function summaryIn(text: string): string {
  const inside = stripCheckpointWrapper(text)
  const start = Math.max(0, inside.indexOf(compactedOpening))
  return cutAt(inside.slice(start), [...restoredSections, '\n</summary>', `\n</${checkpointTag}>`])
}

const summaryLabel = 'Summary'
const speaker = new RegExp(`^(?=(?:User|Assistant|History|${summaryLabel}): |ToolResult\\()`, 'm')
const gap = /\n\.\.\. \[\d+ earlier messages omitted[^\n]*/

const summarySections = [
  ...restoredSections,
  ...[summaryHeadings.constraints, summaryHeadings.context].map((heading) => `\n${heading}`),
  ...[summaryHeadings.identifiers, summaryHeadings.edits, summaryHeadings.plan, summaryHeadings.memTrace].map(
    (line) => `\n${line.trim()}`,
  ),
  ...['\nUser: ', '\nAssistant: ', '\nToolResult('],
  ...['</summary>', `</${checkpointTag}>`],
]

function behind(text: string, mark: string): string {
  const place = text.indexOf(mark)
  return place < 0 ? '' : text.slice(place + mark.length)
}
