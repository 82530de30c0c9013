import type { WorkStatus } from '#shared/contracts/agent-work.ts'
import type { ChatEnding, ChatState, ChatStates as ToldStates } from '#shared/contracts/chat-state.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { personal, untilLeft } from '../../base/person.ts'
import type { EngineHostEvent, TurnEnding } from '../../host/ipc/host-event.ts'
import type { OpenRequests } from './open-requests.ts'

interface Surroundings {
  readonly openRequests: Pick<OpenRequests, 'list'>
  readonly isTurnActive: (conversationId: string) => boolean
  /** Whether a person has the chat before them. */
  readonly isLookedAt: (conversationId: string) => boolean
  readonly push: (states: ToldStates) => void
  /** Outlives the program. */
  readonly kept: {
    /** Of the chats that whoever is here can see. */
    readonly endings: () => Promise<ReadonlyMap<string, ChatEnding>>
    readonly keepEnding: (conversationId: string, ending: ChatEnding | null) => Promise<void>
  }
}

interface Chat {
  isTurnOn: boolean
  ended: ChatEnding | null
  /** Those that run, by id. */
  readonly subagents: Set<string>
  readonly jobs: Set<string>
}

/** What each chat does, or wants of the person. The only place that works this out; all windows are told. */
export class ChatStates {
  readonly #surroundings: Surroundings
  readonly #chats = personal(
    () => new Map<string, Chat>(),
    (chats) => {
      chats.clear()
      this.refresh()
    },
  )
  #told: ToldStates = {}
  #isLeaving = false

  constructor(surroundings: Surroundings) {
    this.#surroundings = surroundings
  }

  /** The one that has been in its state longest comes first. */
  get current(): ToldStates {
    return this.#told
  }

  /** What still works: what an agent has left running in the background counts only when no agent does. */
  get work(): 'agent' | 'command' | null {
    const chats = [...this.#chats().values()]
    if (chats.some(({ isTurnOn, subagents }) => isTurnOn || subagents.size > 0)) return 'agent'
    return chats.some(({ jobs }) => jobs.size > 0) ? 'command' : null
  }

  /** Those that run. */
  subagentsOf(conversationId: string): readonly string[] {
    return [...(this.#chats().get(conversationId)?.subagents ?? [])]
  }

  /** To be told after the open requests: a chat that was answered would go on waiting. */
  follow(event: EngineHostEvent): void {
    switch (event.kind) {
      case 'ready':
        for (const id of event.cutOff ?? []) this.#noteEnding(id, 'failed')
        break
      case 'ended':
        this.#endTurn(event.conversationId, event.ending)
        break
      case 'reverted':
        // The turn that has failed is gone.
        if (!event.putBack) this.#noteEnding(event.conversationId, null)
        break
      case 'subagent_spawned':
        // Until its session is known, the turn that has begun it runs anyway.
        if (event.id.startsWith('pending:')) return
        note(this.#of(event.conversationId).subagents, event)
        break
      case 'subagent_update':
        note(this.#of(event.conversationId).subagents, event.subagent)
        break
      case 'subagents_sync':
        for (const subagent of event.subagents) note(this.#of(event.conversationId).subagents, subagent)
        break
      case 'job_update':
        note(this.#of(event.job.conversationId).jobs, event.job)
        break
      case 'jobs_sync':
        for (const job of event.jobs) note(this.#of(job.conversationId).jobs, job)
        break
      case 'turn_started':
      case 'turn_status':
      case 'answer_started':
      case 'steered': {
        const chat = this.#of(event.conversationId)
        chat.isTurnOn ||= this.#surroundings.isTurnActive(event.conversationId ?? '')
        break
      }
      case 'permission_asked':
      case 'permission_replied':
      case 'question_asked':
      case 'question_resolved':
        break
      default:
        return
    }
    this.refresh()
  }

  /** Something was said in the chat. Until an agent has it, the engine knows of no turn. */
  begin(conversationId: string): void {
    this.#of(conversationId).isTurnOn = true
    this.refresh()
  }

  /** The program ends, and stops all agents. At the next start their chats say so. */
  cutOff(): void {
    for (const [id, { isTurnOn }] of this.#chats()) if (isTurnOn) this.#noteEnding(id, 'failed')
    this.#isLeaving = true
  }

  /** A person has opened the chat, or has come back to it. */
  lookAt(conversationId: string): void {
    if (this.#chats().get(conversationId)?.ended !== 'finished') return
    this.#noteEnding(conversationId, null)
    this.refresh()
  }

  /** Takes up how chats have ended before whoever is here came. */
  async recall(): Promise<void> {
    const chats = this.#chats()
    const hasLeft = untilLeft()
    const endings = await this.#surroundings.kept.endings()
    if (hasLeft.aborted) return
    for (const [id, ending] of endings) {
      if (!chats.has(id)) this.#of(id).ended = ending
      if (this.#surroundings.isLookedAt(id)) this.lookAt(id)
    }
    this.refresh()
  }

  /** Tells what has changed, if anything has. */
  refresh(): void {
    const now = this.#read()
    const before = Object.entries(this.#told)
    const kept = before.filter(([id, state]) => now.get(id) === state)
    if (kept.length === before.length && now.size === before.length) return
    this.#told = Object.fromEntries(new Map([...kept, ...now]))
    this.#surroundings.push(this.#told)
  }

  #read(): Map<string, ChatState> {
    const { permissions, questions } = this.#surroundings.openRequests.list()
    const states = new Map<string, ChatState>()
    for (const { conversationId } of [...permissions, ...questions]) {
      if (conversationId) states.set(conversationId, 'waiting')
    }
    const chats = this.#chats()
    for (const [id, { ended, isTurnOn, jobs, subagents }] of chats) {
      const state = isTurnOn || subagents.size > 0 ? 'working' : (ended ?? (jobs.size > 0 && 'working'))
      if (!state) chats.delete(id)
      else if (id && !states.has(id)) states.set(id, state)
    }
    return states
  }

  #endTurn(conversationId = '', ending: TurnEnding) {
    if (this.#isLeaving) return
    const chat = this.#of(conversationId)
    // A prompt that couldn't begin ends, too, while the agent may still work on the one before.
    chat.isTurnOn = this.#surroundings.isTurnActive(conversationId)
    if (chat.isTurnOn || ending === 'acknowledged') return
    const hasFailed = ending === 'error' || ending === 'auth_required'
    const isKnown = ending === 'interrupted' || this.#surroundings.isLookedAt(conversationId)
    this.#noteEnding(conversationId, hasFailed ? 'failed' : isKnown ? null : 'finished')
  }

  #noteEnding(conversationId = '', ended: ChatEnding | null) {
    this.#of(conversationId).ended = ended
    if (!conversationId) return
    // Also when nothing has changed here: another ending may be kept from before this chat was recalled.
    this.#surroundings.kept
      .keepEnding(conversationId, ended)
      .catch((error) => logNonFatalError('desktop/chat-states', error, 'keep-ending'))
  }

  #of(conversationId = ''): Chat {
    const known = this.#chats().get(conversationId)
    if (known) return known
    const chat: Chat = { isTurnOn: false, ended: null, subagents: new Set(), jobs: new Set() }
    this.#chats().set(conversationId, chat)
    return chat
  }
}

/** One that waits for a limit of its provider has failed until it goes on. */
function note(running: Set<string>, { id, status }: { readonly id: string; readonly status: WorkStatus }) {
  if (status === 'running') running.add(id)
  else running.delete(id)
}
