import type { ActivityItem, ChatMessage } from './chat-session.ts'

/** Grows the timeline of a message while its turn streams. Nothing is changed in place. */

/** How long something has run; undefined without a known start, or when the clock was set back. */
export function activityDurationMs(startedAtMs: number | undefined, now: number): number | undefined {
  return startedAtMs && startedAtMs > 0 && now >= startedAtMs ? now - startedAtMs : undefined
}

/** The id of the next item of a message. */
export function nextActivityId(message: Pick<ChatMessage, 'id' | 'activity'>, kind: ActivityItem['kind']): string {
  return itemId(message.id, kind, message.activity ?? [])
}

/** Ends the thoughts that still run. The same list when none does. */
export function closeRunningThoughts(items: readonly ActivityItem[], now: number): readonly ActivityItem[] {
  const isRunning = (item: ActivityItem) => item.kind === 'thought' && item.running === true
  if (!items.some(isRunning)) return items
  return items.map((item) => {
    if (!isRunning(item)) return item
    const durationMs = activityDurationMs(item.startedAtMs, now)
    return { ...item, running: false, ...(durationMs !== undefined && { durationMs }) }
  })
}

/** Moves the text that a message has so far into its timeline, because other work follows it. */
export function flushSaidText(
  message: Pick<ChatMessage, 'id' | 'text'>,
  items: readonly ActivityItem[],
): { items: readonly ActivityItem[]; text: '' } {
  const text = message.text.trim()
  if (!text) return { items, text: '' }
  return { items: [...items, { id: itemId(message.id, 'said', items), kind: 'said', text, running: false }], text: '' }
}

/** The message with more of its answer. */
export function appendTextDelta(message: ChatMessage, delta: string, now: number): ChatMessage {
  if (!delta) return message
  return {
    ...message,
    text: message.text + delta,
    activity: closeRunningThoughts(message.activity ?? [], now),
    ...(message.startedAtMs === undefined && now > 0 && { startedAtMs: now }),
  }
}

/** What a tool call is called: the tool, unless it is a shell or the command says it already, and the command. */
export function mergeCommandLabel(toolName: string, command: string): string {
  const tool = toolName.trim()
  const label = command.trim()
  if (!tool) return label
  if (['bash', 'command', 'shell', 'exec'].includes(tool.toLowerCase())) return command
  if (!label) return tool
  return label.toLowerCase().startsWith(`${tool.toLowerCase()} `) ? label : `${tool} ${label}`
}

const itemId = (messageId: string, kind: string, items: readonly ActivityItem[]) =>
  `${messageId}-${kind}-${items.length + 1}`
