import type { ChatMessage, ChatSessionSnapshot, ChatTurnStats } from '#shared/contracts/chat-session.ts'
import type { ChatEventV2 } from '../../cloud/contract/events.ts'
import { finishStreamingMessage } from './reply-activity.ts'

type Session = Omit<ChatSessionSnapshot, 'messages'>

/** What a running turn does while nothing of it can be shown yet. */
export interface Phase {
  phase: string | null
  phaseDetail: string | null
}

const NO_PHASE: Phase = { phase: null, phaseDetail: null }

/** A session while its events are folded into it. It changes in place, and is handed out only after the last event. */
export class SessionFold {
  readonly session: { -readonly [Field in keyof Session]: Session[Field] }
  readonly messages: ChatMessage[] = []
  /** The number of the turn that the event at hand belongs to. */
  turn = 0
  /** When the last event came; 0 without one. */
  lastActivityMs = 0
  /** What the agent asked its tools, by id: results often don't repeat it. */
  readonly toolCalls = new Map<string, ChatEventV2>()
  toolResults = 0
  readonly turnStats = new Map<number, ChatTurnStats>()
  readonly #turns = new Map<string, number>()

  constructor(session: Session) {
    this.session = session
  }

  /** Notes what every event tells, whatever its kind. */
  begin({ eventId, createdAtMs, model, turn }: ChatEventV2): void {
    const { session } = this
    session.seq = Math.max(session.seq, eventId)
    session.model = model || session.model
    this.lastActivityMs = Math.max(this.lastActivityMs, createdAtMs)
    this.turn = this.#turns.get(turn) ?? this.#turns.size + 1
    this.#turns.set(turn, this.turn)
    session.activeTurn = this.#turns.size
  }

  /** The turn goes on. Its phase shows until there is something of the reply. */
  work(phase: Phase = NO_PHASE): void {
    Object.assign(this.session, { status: 'running', ...phase })
  }

  /** The turn has ended, or goes on only when the person has answered. */
  rest(status: 'ready' | 'waiting_approval'): void {
    Object.assign(this.session, { status, ...NO_PHASE })
  }

  /** The reply that still grows. Only the last message can be one. */
  get openReply(): ChatMessage | undefined {
    const last = this.messages.at(-1)
    return last?.streaming ? last : undefined
  }

  /** The newest message of the turn that this side has written. */
  lastOfTurn(role: ChatMessage['role']): ChatMessage | undefined {
    return this.messages.findLast((message) => message.role === role && message.turn === this.turn)
  }

  /** The reply of the turn that shows a call. The person may have said something since. */
  replyWithCall(toolId: string): ChatMessage | undefined {
    const shows = ({ turn, activity = [] }: ChatMessage) =>
      turn === this.turn && activity.some(({ id }) => id === toolId)
    return this.toolCalls.has(toolId) ? this.messages.findLast(shows) : undefined
  }

  add(message: Pick<ChatMessage, 'role'> & Partial<ChatMessage>): void {
    this.messages.push({
      id: `msg-${this.messages.length + 1}`,
      turn: this.turn,
      thinking: '',
      text: '',
      tools: [],
      ending: null,
      streaming: false,
      ...message,
    })
  }

  addReply(reply: Partial<ChatMessage>): void {
    this.add({ role: 'assistant', activity: [], model: this.session.model || undefined, ...reply })
  }

  replace(message: ChatMessage, changed: ChatMessage): void {
    this.messages[this.messages.lastIndexOf(message)] = changed
  }

  /** Changes the open reply, or begins one. */
  growReply(at: number, grow: (reply: ChatMessage) => ChatMessage = (reply) => reply): void {
    if (!this.openReply) this.addReply({ streaming: true, startedAtMs: at > 0 ? at : undefined })
    const reply = this.openReply
    if (reply) this.replace(reply, grow({ ...reply, model: reply.model ?? (this.session.model || undefined) }))
  }

  /** What the agent says next is another message, though its turn may go on. */
  closeReply(at: number): void {
    const reply = this.openReply
    if (reply) this.replace(reply, finishStreamingMessage(reply, { ending: null, at }))
  }
}
