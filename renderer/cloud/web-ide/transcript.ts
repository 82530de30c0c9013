/*
 * Turns the messages of a conversation into two things: a Markdown document and a short list of
 * the latest tool steps. Both walk through the messages and their activity, and steps of a kind
 * they don't know are left out. Nothing is stored, and the messages are not altered.
 */
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'

/** What the page shows of a message. */
export interface TranscriptMessage {
  readonly id: string
  readonly role: string
  readonly text: string
  readonly errorText?: string
  readonly startedAtMs?: number
  readonly activity?: readonly ActivityItem[]
}

/** A conversation as a document. */
export function buildTranscriptMarkdown(
  sessionId: string,
  model: string,
  messages: readonly TranscriptMessage[],
): string {
  const head = [
    ...['# Vantrel Conversation Transcript', ''],
    `- **Session:** \`${sessionId || 'local'}\``,
    `- **Model:** \`${model || AGENT_TAVIK_MODEL_OPTION_ID}\``,
    `- **Exported:** ${new Date().toISOString()}`,
    '',
  ]
  // Each block ends with an empty line, which sets it apart from the next. The trim removes the
  // last one, and a single line break closes the document.
  return `${[...head, ...messages.flatMap(linesOf)].join('\n').trim()}\n`
}

/**
 * Any role but 'user' gets the assistant's heading. Blank text, no activity or no error leave out
 * their part together with its empty line.
 */
function linesOf({ activity = [], errorText, role, text }: TranscriptMessage): readonly string[] {
  return [
    ...[role === 'user' ? '## User' : '## Assistant', ''],
    ...(text.trim() ? [text.trim(), ''] : []),
    ...(activity.length > 0 ? [...activity.flatMap(stepLine), ''] : []),
    ...(errorText ? [`> Error: ${errorText}`, ''] : []),
  ]
}

function stepLine({ command = '', exit, kind, path = '' }: ActivityItem): readonly string[] {
  // Tested as a number and not for truth, so that exit 0 is shown too: 'ls' gives `$ ls` (exit 0).
  if (kind === 'command') return [`- \`$ ${command}\`${typeof exit === 'number' ? ` (exit ${exit})` : ''}`]
  return kind === 'view' ? [`- Viewed \`${path}\``] : []
}

export interface RecentTool {
  readonly name: 'shell' | 'read'
  /** The command line, or the file that was read. */
  readonly command: string
  readonly ok: boolean
  readonly atMs: number
}

/**
 * Messages run from old to new, so the cut takes the end of the list and the turn puts the newest
 * first: of 25 steps, 6 to 25 stay and 25 leads. The steps of one message share its start time, or
 * 0 if it has none.
 */
const MOST_RECENT = 20

/** What the agent has done last, newest first. */
export const recentToolsOf = (messages: readonly TranscriptMessage[]): readonly RecentTool[] =>
  messages
    .flatMap(({ activity = [], startedAtMs: atMs = 0 }) => activity.flatMap((item) => toolOf(item, atMs)))
    .slice(-MOST_RECENT)
    .reverse()

/**
 * A view counts as good unless found is exactly false. For a command, a numeric exit decides;
 * without one it is good unless it timed out or was interrupted, so exit 1 is bad and a missing
 * exit alone is not.
 */
function toolOf(item: ActivityItem, atMs: number): readonly RecentTool[] {
  const { command = '', exit, found, interrupted, kind, path = '', timedOut } = item
  if (kind === 'view') return [{ name: 'read', command: path, ok: found !== false, atMs }]
  if (kind !== 'command') return []
  return [{ name: 'shell', command, ok: typeof exit === 'number' ? exit === 0 : !timedOut && !interrupted, atMs }]
}
