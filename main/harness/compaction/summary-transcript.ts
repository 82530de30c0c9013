import { isCheckpoint, isCompactedContextText } from '../core/checkpoint.ts'
import type { PlainMessage, PlainToolResult } from '../core/messages.ts'
import { charactersIn } from '../core/tokens.ts'
import { cutText, truncateMiddle } from '../core/truncate-middle.ts'
import { quotesOfSummary } from './earlier-summary.ts'
import { neutraliseTranscriptLabels } from './quoted-labels.ts'
import { cloudHistoryTitle, typedPrompt } from './typed-prompt.ts'

/** How much of a message may be quoted, in characters. */
interface Caps {
  readonly user: number
  readonly assistant: number
  readonly args: number
  readonly result: number
  readonly summary: number
}
const capsOfSmallWindow: Caps = { user: 320, assistant: 200, args: 90, result: 240, summary: 480 }
const capsOfLargeWindow: Caps = { user: 640, assistant: 360, args: 140, result: 480, summary: 1200 }

const headShare = 0.22
/** With less left, no further message is begun. */
const roomToBegin = 100
const roomAround = 16
const roomForGap = 48
const [shortestQuote, shortestCut] = [80, 160]
/** Up to this length a prompt is kept word for word. */
export const longestPrompt = 2000
/** So many prompts that differ only in their numbers are tasks of a series, such as "Proofread chapter 7". */
const series = 3

/** A message, or what an earlier summary has quoted of one. */
type Said = PlainMessage | string

interface Room {
  /** In bytes, for the beginning and the end, which also get what the prompts leave. */
  readonly budget: number
  /** In bytes, for the person's prompts in between. */
  readonly forPrompts: number
  readonly isSmallWindow: boolean
}

/**
 * The beginning and the end of a conversation, as far as there is room. Of what lies between, the person's prompts stay:
 * any of them may be a wish that still holds, in whatever language.
 */
export function summaryTranscript(
  conversation: readonly PlainMessage[],
  { budget, forPrompts, isSmallWindow }: Room,
): { readonly lines: readonly string[]; readonly bytesOfQuotes: number } {
  const caps = isSmallWindow ? capsOfSmallWindow : capsOfLargeWindow
  const messages = conversation.flatMap(saidIn)
  const room = budget + forPrompts - bytesOf(keepPrompts(messages, new Set(), forPrompts))
  const head = takeWhileFitting(messages, Math.floor(room * headShare), caps)
  const rest = messages.slice(head.count)
  const tail = takeWhileFitting(rest.toReversed(), Math.max(0, room - head.used - roomForGap), caps)
  const between = rest.slice(0, rest.length - tail.count)
  // At both ends, too, a long one may have been cut.
  const prompts = keepPrompts(messages, new Set([head, tail].flatMap(({ groups }) => groups.flat())), forPrompts)
  const omitted = Math.max(0, between.length - prompts.length)
  const gap = `... [${omitted} earlier messages omitted — showing most recent state below] ...`
  return {
    lines: [
      ...head.groups.flat(),
      ...prompts,
      ...(omitted > 0 && tail.groups.length > 0 ? [gap] : []),
      ...tail.groups.toReversed().flat(),
    ],
    bytesOfQuotes: head.used + tail.used,
  }
}

/** What a summary may keep word for word of the person's prompts. */
export const promptsIn = (conversation: readonly PlainMessage[]): readonly string[] =>
  conversation.flatMap(saidIn).flatMap((said) => wholePromptsOf(said).map((prompt) => prompt.slice(userLabel.length)))

function saidIn(message: PlainMessage): readonly Said[] {
  if (message.role === 'user' && message.text.startsWith(cloudHistoryTitle)) return quotesOfHistory(message.text)
  return isSummary(message) ? quotesOfSummary(message.text) : [message]
}

/** The person's prompts in their order, each once. When they are too many, those of a series go first, then the longest. */
function keepPrompts(messages: readonly Said[], known: ReadonlySet<string>, room: number): readonly string[] {
  const prompts = new Set<string>()
  for (const prompt of messages.flatMap(wholePromptsOf)) {
    if (known.has(prompt)) continue
    prompts.delete(prompt) // said again, it is new again
    prompts.add(prompt)
  }
  const alike = Map.groupBy(prompts, withoutNumbers)
  const isOfSeries = (prompt: string) => alike.get(withoutNumbers(prompt))!.length >= series
  const [ofSeries = [], others = []] = [true, false].map((wanted) =>
    [...prompts].filter((prompt) => isOfSeries(prompt) === wanted),
  )
  let size = bytesOf([...prompts])
  for (const prompt of [...ofSeries, ...others.toSorted((one, other) => other.length - one.length)]) {
    if (size <= room) break
    prompts.delete(prompt)
    size -= sizeOf(prompt)
  }
  return [...prompts]
}

const withoutNumbers = (prompt: string) => prompt.replace(/\p{N}+/gu, '')

/** With the line break behind it. */
const sizeOf = (line: string) => Buffer.byteLength(line) + 1
const bytesOf = (lines: readonly string[]) => lines.reduce((sum, line) => sum + sizeOf(line), 0)

/** What the person has said in a message, as a summary quotes it. Nothing longer, and none of which only a part is left. */
function wholePromptsOf(message: Said): readonly string[] {
  const isWhole = (quote: string) => quote.length <= userLabel.length + longestPrompt
  if (typeof message === 'string') {
    return message.startsWith(userLabel) && !cutMark.test(message) && isWhole(message) ? [message] : []
  }
  const typed = message.role === 'user' ? typedPrompt(message.text) : ''
  const answers = message.role === 'tool' ? message.toolResults.filter(isAnswer).map(({ text }) => quoted(text)) : []
  return [typed, ...answers]
    .filter(Boolean)
    .map((text) => userLabel + text)
    .filter(isWhole)
}

/** The person has answered the agent's question, which stands before their words. */
const isAnswer = ({ isError, name }: PlainToolResult) => name === 'question' && !isError

const quoted = (text: string) => neutraliseTranscriptLabels(text.trim())

const userLabel = 'User: '
const cutMark = /^\.\.\. \[mid \d+ chars\] \.\.\.$/m

/** One message tells all that was said on other computers. Each part of it counts as much as a message from here. */
const quotesOfHistory = (text: string) =>
  text
    .slice(cloudHistoryTitle.length)
    .split(/\n\n(?=(?:User|Assistant): )/)
    .flatMap((part) => (part.trim() ? `History: ${neutraliseTranscriptLabels(part.trim())}` : []))

const isSummary = ({ role, text }: PlainMessage) =>
  role === 'user' && (isCheckpoint(text) || isCompactedContextText(text))

function takeWhileFitting(messages: Iterable<Said>, budget: number, caps: Caps) {
  const groups: string[][] = []
  let [count, used] = [0, 0]
  for (const message of messages) {
    if (used >= budget - roomToBegin) break
    const lines = quote(message, budget - used - roomAround, caps)
    const fitting: string[] = []
    for (const line of lines) {
      if (used + sizeOf(line) > budget) break
      fitting.push(line)
      used += sizeOf(line)
    }
    if (lines.length > 0 && fitting.length === 0) break
    if (fitting.length > 0) groups.push(fitting)
    count++
  }
  return { count, groups, used }
}

function quote(message: Said, room: number, caps: Caps): string[] {
  const short = (text: string, cap: number, shortest = shortestQuote) =>
    truncateMiddle(text, Math.min(cap, Math.max(shortest, charactersIn(text, room))), 'mid')
  const prompt = typeof message === 'string' || message.role === 'user' ? wholePromptsOf(message)[0] : undefined
  if (prompt && (sizeOf(prompt) <= room || prompt.length <= caps.user)) return [prompt]
  if (typeof message === 'string') return [short(message, caps.summary)]
  switch (message.role) {
    case 'user': {
      const typed = typedPrompt(message.text)
      // So much that one sees what is missing.
      return typed ? [userLabel + short(typed, caps.user, shortestCut)] : []
    }
    case 'assistant': {
      const said = truncateMiddle(quoted(message.text), caps.assistant, 'mid')
      const calls = message.toolCalls.map(({ name, args }) => `[${name}(${quoted(cutText(args, caps.args))})]`)
      return [`Assistant: ${[said, ...calls].filter(Boolean).join(' ') || '(step)'}`]
    }
    case 'tool':
      return message.toolResults.map((result) => {
        const { isError, name, text } = result
        if (isAnswer(result)) return userLabel + short(quoted(text), caps.user, shortestCut)
        return `ToolResult(${name}${isError ? ',err' : ''}): ${short(quoted(text), caps.result)}`
      })
  }
}
