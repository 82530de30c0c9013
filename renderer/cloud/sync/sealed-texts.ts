import { Effect, Option } from 'effect'
import { type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { cloudRequest } from '../http-json.ts'
import type { TurnEvent } from './session-snapshot.ts'

const SEAL = 'vx_v2:'
const MOST_REMEMBERED = 50_000
const UNKNOWN_TITLE = 'Encrypted conversation'

export const isSealedText = (text: unknown): text is string => typeof text === 'string' && text.startsWith(SEAL)

/** What conversations say of themselves. Threads of projects also tell what they wait for. */
const sealedFields = ['title', 'triageSummary', 'blockedQuestion'] as const

/**
 * Texts that the cloud keeps sealed. The realtime backend tells them as they are; what they say tells only the cloud's
 * HTTP interface. Each is asked for once and remembered by its sealed form.
 */
export class SealedTexts {
  readonly #plain = new Map<string, string>()
  /** The last known name of each conversation, for the time in which nobody says what the present one reads. */
  readonly #titles = new Map<unknown, string>()

  /** Conversations, or a project with some as its threads, with texts that can be read. Anything else stays. */
  async openTitles(value: unknown): Promise<unknown> {
    const project = recordOf(value)
    if (Array.isArray(project?.threads)) return { ...project, threads: await this.openTitles(project.threads) }
    if (!Array.isArray(value)) return value
    const rows = listOf(value, recordOf)
    const unknown = rows.filter((row) => sealedFields.some((field) => this.#isUnknown(row[field])))
    const teamIds = new Set(unknown.map(({ teamId }) => trimmedTextOf(teamId) ?? ''))
    const answers = await Promise.all([...teamIds].map((teamId) => askForList(teamId, rows.length)))
    const told = new Map(answers.flat().map((conversation) => [conversation.id, conversation]))
    for (const row of unknown) {
      const plain = told.get(row.externalId ?? row.id)
      for (const field of sealedFields) this.#remember(row[field], plain?.[field])
    }
    return rows.map((row) => this.#openRow(row))
  }

  #openRow(row: JsonRecord): JsonRecord {
    const sealed = sealedFields.filter((field) => isSealedText(row[field]))
    if (sealed.length === 0) return row
    const id = row.externalId ?? row.id
    const title = this.#plain.get(String(row.title))
    if (title !== undefined) this.#titles.set(id, title)
    const open = (field: string) =>
      field === 'title' ? (title ?? this.#titles.get(id) ?? UNKNOWN_TITLE) : (this.#plain.get(String(row[field])) ?? '')
    return { ...row, ...Object.fromEntries(sealed.map((field) => [field, open(field)])) }
  }

  /** Opened conversations as they may be kept: a name that isn't known may be so the next time. */
  toKeep(rows: readonly JsonRecord[]): readonly JsonRecord[] {
    return rows.map((row) => (row.title === UNKNOWN_TITLE ? { ...row, title: SEAL } : row))
  }

  /** Conversations that were kept, whose names are remembered from now on. */
  fromKept(rows: readonly JsonRecord[]): readonly JsonRecord[] {
    for (const { externalId, title } of rows) {
      if (typeof title === 'string' && !isSealedText(title) && title !== UNKNOWN_TITLE)
        this.#titles.set(externalId, title)
    }
    return rows.map((row) => this.#openRow(row))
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
    const open = (text: string) => (isSealedText(text) ? (this.#plain.get(text) ?? '') : text)
    return events.map((event) =>
      isSealedText(event.text) || isSealedText(event.toolArgs)
        ? { ...event, text: open(event.text), toolArgs: open(event.toolArgs) }
        : event,
    )
  }

  forget(): void {
    this.#plain.clear()
    this.#titles.clear()
  }

  #isUnknown(text: unknown): boolean {
    return isSealedText(text) && !this.#plain.has(text)
  }

  #remember(sealed: unknown, told: unknown) {
    const plain = textOf(told)
    if (!isSealedText(sealed) || plain === undefined || isSealedText(plain)) return
    this.#plain.set(sealed, plain)
    const [oldest] = this.#plain.keys()
    if (this.#plain.size > MOST_REMEMBERED) this.#plain.delete(oldest!)
  }
}

/** The cloud tells so many names at once. */
const MOST_NAMES = 500

async function askForList(teamId: string, wanted: number): Promise<readonly JsonRecord[]> {
  const limit = Math.min(Math.max(wanted, 100), MOST_NAMES)
  const query = new URLSearchParams({ limit: `${limit}`, ...(teamId && { teamId }) })
  return listOf((await ask(`/api/v1/conversations?${query}`))?.conversations, recordOf)
}

const ask = async (path: string): Promise<JsonRecord | undefined> =>
  recordOf(Option.getOrUndefined(await Effect.runPromise(Effect.option(cloudRequest('GET', path)))))
