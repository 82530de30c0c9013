import { Effect, Option } from 'effect'
import { type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { cloudRequest } from '../http-json.ts'
import type { TurnEvent } from './session-snapshot.ts'

const SEAL = 'vx_v2:'
const MOST_REMEMBERED = 50_000
const UNKNOWN_TITLE = 'Encrypted conversation'

export const isSealed = (text: unknown): text is string => typeof text === 'string' && text.startsWith(SEAL)

/** What conversations say of themselves. Threads of projects also tell what they wait for. */
const sealedFields = ['title', 'triageSummary', 'blockedQuestion'] as const

/**
 * Texts that the cloud keeps sealed. The realtime backend tells them as they are; what they say tells only the cloud's
 * HTTP interface. Each is asked for once and remembered by its sealed form.
 */
export class SealedTexts {
  readonly #plain = new Map<string, string>()

  /** Conversations, or a project with some as its threads, with texts that can be read. Anything else stays. */
  async openTitles(value: unknown): Promise<unknown> {
    const project = recordOf(value)
    if (Array.isArray(project?.threads)) return { ...project, threads: await this.openTitles(project.threads) }
    if (!Array.isArray(value)) return value
    const rows = listOf(value, recordOf)
    const unknown = rows.filter((row) => sealedFields.some((field) => this.#isUnknown(row[field])))
    const teamIds = new Set(unknown.map(({ teamId }) => trimmedTextOf(teamId) ?? ''))
    const answers = await Promise.all([...teamIds].map(askForList))
    const told = new Map(answers.flat().map((conversation) => [conversation.id, conversation]))
    for (const row of unknown) {
      const plain = told.get(row.externalId ?? row.id)
      for (const field of sealedFields) this.#remember(row[field], plain?.[field])
    }
    return rows.map((row) => {
      const sealed = sealedFields.filter((field) => isSealed(row[field]))
      const open = (field: string) => this.#plain.get(String(row[field])) ?? (field === 'title' ? UNKNOWN_TITLE : '')
      return sealed.length > 0 ? { ...row, ...Object.fromEntries(sealed.map((field) => [field, open(field)])) } : row
    })
  }

  /** Null when nobody says what they say. */
  async openEvents(conversationId: string, events: readonly TurnEvent[]): Promise<readonly TurnEvent[] | null> {
    const unknown = events.filter(({ text, toolArgs }) => this.#isUnknown(text) || this.#isUnknown(toolArgs))
    if (unknown.length > 0) {
      const answer = await ask(`/api/v1/conversations/${encodeURIComponent(conversationId)}`)
      if (!Array.isArray(answer?.events)) return null
      const told = new Map(
        listOf(answer.events, recordOf).map((event) => [numberOf(event.sequence ?? event.eventId), event]),
      )
      for (const { sequence, text, toolArgs } of unknown) {
        this.#remember(text, told.get(sequence)?.text)
        this.#remember(toolArgs, told.get(sequence)?.toolArgs)
      }
    }
    const open = (text: string) => (isSealed(text) ? (this.#plain.get(text) ?? '') : text)
    return events.map((event) =>
      isSealed(event.text) || isSealed(event.toolArgs)
        ? { ...event, text: open(event.text), toolArgs: open(event.toolArgs) }
        : event,
    )
  }

  forget(): void {
    this.#plain.clear()
  }

  #isUnknown(text: unknown): boolean {
    return isSealed(text) && !this.#plain.has(text)
  }

  #remember(sealed: unknown, told: unknown) {
    const plain = textOf(told)
    if (!isSealed(sealed) || plain === undefined || isSealed(plain)) return
    this.#plain.set(sealed, plain)
    const [oldest] = this.#plain.keys()
    if (this.#plain.size > MOST_REMEMBERED) this.#plain.delete(oldest!)
  }
}

async function askForList(teamId: string): Promise<readonly JsonRecord[]> {
  const query = new URLSearchParams({ limit: '100', ...(teamId && { teamId }) })
  return listOf((await ask(`/api/v1/conversations?${query}`))?.conversations, recordOf)
}

const ask = async (path: string): Promise<JsonRecord | undefined> =>
  recordOf(Option.getOrUndefined(await Effect.runPromise(Effect.option(cloudRequest('GET', path)))))
