import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { parseRecord, trimmedTextOf } from '#shared/json/fields.ts'
import { decodeAttachmentsToolArgs } from '../../base/images.ts'
import type { SyncedChatMessage } from './cloud-sync.ts'
import type { TurnEvent } from './session-snapshot.ts'

/** The messages that the stored events of a conversation tell. */
export function eventsToChatMessages(events: readonly TurnEvent[]): SyncedChatMessage[] {
  const thread = new Thread()
  for (const event of turnByTurn(events)) thread.add(event)
  thread.closeReply()
  return thread.messages
}

/** Two devices may work in one conversation at a time: each reply stands below its own prompt. */
function turnByTurn(events: readonly TurnEvent[]): TurnEvent[] {
  let turnId = ''
  const turns = Map.groupBy(
    events.toSorted((a, b) => a.sequence - b.sequence),
    (event) => {
      turnId = event.turnId || turnId
      return turnId
    },
  )
  return [...turns.values()].flat()
}

export const promptIdOf = (turnId: string | number): string => `convex-u-${turnId}`
export const replyIdOf = (turnId: string | number): string => `convex-a-${turnId}`

type Reply = SyncedChatMessage & { activity: ActivityItem[] }

class Thread {
  readonly messages: SyncedChatMessage[] = []
  /** What events still add to. It becomes a message once something is in it. */
  #reply: Reply | null = null
  #replyTurnId = ''
  /** The calls that only carry the images of a prompt. */
  readonly #imageCalls = new Set<string>()

  add(event: TurnEvent): void {
    const { kind, text, sequence, toolId } = event
    if (kind === 'user_message') this.#addPrompt(event)
    else if (kind === 'thinking_delta' && text) addThought(this.#workOf(event), text, `cx-thought-${sequence}`)
    else if (kind === 'text_delta' && text) this.#replyOf(event).text += text
    else if (kind === 'tool_call' && event.toolName === 'attachments') this.#addImages(event)
    else if (kind === 'tool_call') this.#workOf(event).push(rowOf(event))
    else if (kind === 'tool_result' && !this.#imageCalls.has(toolId)) finishRow(this.#replyOf(event), event)
    else if (kind === 'failed') {
      this.#replyOf(event).errorText = text || 'Turn failed'
      this.closeReply()
    } else if (kind === 'completed' || kind === 'cancelled') {
      if (text.trim()) this.#addAnswer(event)
      const reply = this.#replyOf(event)
      if (kind === 'cancelled') reply.stopped = true
      this.closeReply()
    }
  }

  closeReply(): void {
    const reply = this.#reply
    this.#reply = null
    if (reply && (reply.text || reply.errorText || reply.stopped || reply.activity.length > 0))
      this.messages.push(reply)
  }

  #replyOf({ turnId, sequence, createdMs }: TurnEvent): Reply {
    if (this.#reply && this.#replyTurnId === turnId) return this.#reply
    this.closeReply()
    this.#replyTurnId = turnId
    this.#reply = { id: replyIdOf(turnId || sequence), role: 'assistant', text: '', ...plain(createdMs) }
    return this.#reply
  }

  /** The activity of a reply that goes on with something else than words. What it has said so far comes before that. */
  #workOf(event: TurnEvent): ActivityItem[] {
    const reply = this.#replyOf(event)
    const said = reply.text.trim()
    if (said) reply.activity.push({ id: `cx-said-${event.sequence}`, kind: 'said', text: said })
    reply.text = ''
    return reply.activity
  }

  /** The last answer, whole. An earlier one of the same turn becomes a part of the work. */
  #addAnswer(event: TurnEvent) {
    const reply = this.#replyOf(event)
    reply.text = saidBefore(event.text, reply.text)
    this.#workOf(event)
    reply.text = event.text
  }

  #addPrompt({ turnId, sequence, text, createdMs }: TurnEvent) {
    this.closeReply()
    if (text.trim()) this.messages.push({ id: promptIdOf(turnId || sequence), role: 'user', text, ...plain(createdMs) })
  }

  #addImages({ turnId, toolId, toolName, toolArgs }: TurnEvent) {
    this.#imageCalls.add(toolId)
    const prompt =
      this.messages.findLast(({ id }) => id === promptIdOf(turnId)) ??
      this.messages.findLast(({ role }) => role === 'user')
    const images = decodeAttachmentsToolArgs(toolName, toolArgs)
    if (prompt && images.length > 0) prompt.attachments = [...(prompt.attachments ?? []), ...images]
  }
}

/** What a turn has said besides its last answer, of which pieces may stand there, too, or only its end. */
export function saidBefore(answer: string, said: string): string {
  const [last, all] = [answer.trim(), said.trim()]
  if (last.includes(all)) return ''
  return all.endsWith(last) ? all.slice(0, -last.length).trimEnd() : all
}

const plain = (createdMs: number) => ({ activity: [], errorText: '', createdMs })

/** Goes on with the last thought, or begins one with this id. */
function addThought(activity: ActivityItem[], text: string, id: string) {
  const last = activity.at(-1)
  if (last?.kind === 'thought') activity[activity.length - 1] = { ...last, text: (last.text ?? '') + text }
  else activity.push({ id, kind: 'thought', text })
}

function rowOf({ toolId, toolName, toolArgs, sequence }: TurnEvent): ActivityItem {
  const id = toolId || `cx-tool-${sequence}`
  const name = toolName.toLowerCase()
  const args = toolArgs.trim()
  if (name === 'read') return { id, kind: 'view', path: toolArgs, found: true }
  if (name === 'subagent' || args.startsWith('subagent ')) {
    return { id, kind: 'subagent', output: '', status: 'completed', ...readSubagent(args) }
  }
  return { id, kind: 'command', command: args || toolName || 'command', output: '' }
}

function readSubagent(args: string): Partial<ActivityItem> {
  const told = parseRecord(args)
  const read = {
    subagentId: trimmedTextOf(told?.sessionId),
    agent: trimmedTextOf(told?.agent),
    description: trimmedTextOf(told?.description) ?? (args.replace(/^subagent /, '').trim() || undefined),
    directory: trimmedTextOf(told?.directory),
    status: trimmedTextOf(told?.status),
  }
  return Object.fromEntries(Object.entries(read).filter(([, value]) => value !== undefined))
}

function finishRow({ activity }: Reply, { toolId, text, failed }: TurnEvent) {
  const index = activity.findLastIndex(({ id }) => id === toolId)
  const row = activity[index]
  if (row?.kind === 'command') activity[index] = { ...row, output: text, exit: failed ? 1 : 0 }
  else if (row?.kind === 'view') activity[index] = { ...row, found: !failed }
  else if (row?.kind === 'subagent') {
    const named = /sessionID:\s*(ses_[\w-]+)/.exec(text)?.[1]
    const status = failed ? 'failed' : row.status
    activity[index] = { ...row, output: text, status, ...(!row.subagentId && named && { subagentId: named }) }
  }
}
