import { randomUUID } from 'node:crypto'
import type { FastPathMiningTurn } from '../core/fastpath/mine-rules.ts'
import type { AgentTavikSessionSummary, SessionOrigin } from './records.ts'
import { type AgentTavikSessionRecord, newSessionRecord, summaryOf } from './session-record.ts'

/** What the window and the engine know of a conversation. */
export interface SessionSurroundings {
  sessionOf(conversationId: string): string | null
  selectedModel(): string
  activeFolder(): string
}

interface SessionFacts {
  readonly origin: SessionOrigin
  readonly model?: string
  readonly cwd?: string
  readonly title?: string
}

const mostSessions = 200

export const newConversationId = (): string => `tavikconv_${randomUUID().slice(0, 12)}`

export const defaultTitle = (conversationId: string): string => `Agent Tavik ${conversationId.slice(0, 8)}`

const longestTitle = 64
/** A title comes from the first words, and a prompt may be a whole log. */
const longestBeginning = 1000

export function sessionTitleFromText(text: string, fallback: string): string {
  const title = text.slice(0, longestBeginning).replace(/\s+/g, ' ').trim()
  return title.length > longestTitle ? `${title.slice(0, longestTitle - 3)}...` : title || fallback
}

/** The conversations that the program has seen since its start; the longest unused ones are forgotten. */
export class SessionBook {
  readonly #records = new Map<string, AgentTavikSessionRecord>()
  readonly #surroundings: SessionSurroundings

  constructor(surroundings: SessionSurroundings) {
    this.#surroundings = surroundings
  }

  get size(): number {
    return this.#records.size
  }

  has(id: string): boolean {
    return this.#records.has(id)
  }

  /** Makes a record when there is none; else it takes over what is given. */
  ensure(id: string, { cwd, model, origin, title }: SessionFacts): AgentTavikSessionRecord {
    const { activeFolder, selectedModel, sessionOf } = this.#surroundings
    const known = this.#records.get(id)
    const record =
      known ??
      newSessionRecord({
        id,
        origin,
        sessionId: null,
        model: selectedModel(),
        cwd: activeFolder(),
        title: defaultTitle(id),
      })
    record.model = model?.trim() || record.model
    record.cwd = cwd?.trim() || record.cwd
    record.title = title?.trim() || record.title
    record.sessionId = sessionOf(id) ?? record.sessionId
    if (!known) this.#add(record)
    return record
  }

  /** By the id of the conversation or of its session. */
  find(id: string): AgentTavikSessionRecord | undefined {
    return this.#records.get(id) ?? [...this.#records.values()].find(({ sessionId }) => sessionId === id)
  }

  newest(): AgentTavikSessionRecord | undefined {
    return [...this.#records.values()].at(-1)
  }

  /** By the id of a permission request or question that waits. */
  findAsker(id: string): AgentTavikSessionRecord | undefined {
    const records = [...this.#records.values()]
    return records.find(
      ({ pendingPermissions, pendingQuestions }) => pendingPermissions.has(id) || pendingQuestions.has(id),
    )
  }

  /** The last changed first. */
  list(): readonly AgentTavikSessionSummary[] {
    return [...this.#records.values()].map(summaryOf).sort((a, b) => b.updatedAtMs - a.updatedAtMs)
  }

  /** Prompts that a model has answered at once, for those who look for rules. */
  answeredPrompts(): readonly FastPathMiningTurn[] {
    return [...this.#records.values()].flatMap(({ messages }) =>
      messages.flatMap((answer, index) => {
        const prompt = messages[index - 1]
        if (answer.role !== 'assistant' || prompt?.role !== 'user' || answer.stats?.fastPath) return []
        const { activities, durationMs = 0, stats, text } = answer
        const turn = { prompt: prompt.text, reply: text, toolCallsCount: activities.length }
        return [{ ...turn, ttftMs: stats?.ttftMs ?? durationMs, outputTokens: stats?.outputTokens }]
      }),
    )
  }

  #add(record: AgentTavikSessionRecord): void {
    this.#records.set(record.id, record)
    if (this.#records.size <= mostSessions) return
    const idle = [...this.#records.values()].filter((other) => other !== record && other.status !== 'running')
    const [oldest] = idle.sort((a, b) => a.updatedAtMs - b.updatedAtMs)
    if (oldest) this.#records.delete(oldest.id)
  }
}
