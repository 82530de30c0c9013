import { isCheckpoint, isCompactedContextText } from '../core/checkpoint.ts'
import type { PlainMessage } from '../core/messages.ts'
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

const smallestBudget = 120
const headShare = 0.22
/** With less left, no further message is begun. */
const roomToBegin = 100
const roomAround = 16
const roomForGap = 48
const shortestQuote = 80

/** A message, or what an earlier summary has quoted of one. */
type Said = PlainMessage | string

/** The beginning and the end of a conversation, as far as there is room. */
export function summaryTranscript(
  conversation: readonly PlainMessage[],
  budget: number,
  isSmallWindow: boolean,
): readonly string[] {
  if (budget <= smallestBudget) return []
  const caps = isSmallWindow ? capsOfSmallWindow : capsOfLargeWindow
  const messages = conversation.flatMap((message): readonly Said[] => {
    if (message.role === 'user' && message.text.startsWith(cloudHistoryTitle)) return quotesOfHistory(message.text)
    return isSummary(message) ? quotesOfSummary(message.text) : [message]
  })
  const head = takeWhileFitting(messages, Math.floor(budget * headShare), caps)
  const rest = messages.slice(head.count)
  const tail = takeWhileFitting(rest.toReversed(), Math.max(0, budget - head.used - roomForGap), caps)
  const omitted = rest.length - tail.count
  const gap = `... [${omitted} earlier messages omitted — showing most recent state below] ...`
  return [
    ...head.groups.flat(),
    ...(omitted > 0 && tail.groups.length > 0 ? [gap] : []),
    ...tail.groups.toReversed().flat(),
  ]
}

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
      if (used + line.length + 1 > budget) break
      fitting.push(line)
      used += line.length + 1
    }
    if (lines.length > 0 && fitting.length === 0) break
    if (fitting.length > 0) groups.push(fitting)
    count++
  }
  return { count, groups, used }
}

function quote(message: Said, room: number, caps: Caps): string[] {
  const short = (text: string, cap: number) => truncateMiddle(text, Math.min(cap, Math.max(shortestQuote, room)), 'mid')
  const quoted = (text: string) => neutraliseTranscriptLabels(text.trim())
  if (typeof message === 'string') return [short(message, caps.summary)]
  switch (message.role) {
    case 'user': {
      const typed = typedPrompt(message.text)
      return typed ? [`User: ${short(typed, caps.user)}`] : []
    }
    case 'assistant': {
      const said = truncateMiddle(quoted(message.text), caps.assistant, 'mid')
      const calls = message.toolCalls.map(({ name, args }) => `[${name}(${quoted(cutText(args, caps.args))})]`)
      return [`Assistant: ${[said, ...calls].filter(Boolean).join(' ') || '(step)'}`]
    }
    case 'tool':
      return message.toolResults.map(
        ({ name, text, isError }) => `ToolResult(${name}${isError ? ',err' : ''}): ${short(quoted(text), caps.result)}`,
      )
  }
}
