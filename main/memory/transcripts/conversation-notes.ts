import type { DatabaseSync } from 'node:sqlite'
import type { ChatEnding } from '#shared/contracts/chat-state.ts'
import type { ConversationHost } from '../host-stores.ts'
import type { MirrorBeginning } from './conversation-mirror.ts'
import { listEndings } from './local-conversations.ts'

/** How far a mirror goes, and what has to be as it was for going on with it. */
export interface KeptMirror {
  readonly path: string
  /** Of the file. An earlier version of the program goes on with a mirror and notes nothing. */
  readonly size: number
  /** Which key has sealed it; "" for none. */
  readonly sealingKey: string
  readonly beginning: MirrorBeginning
}

/**
 * What is noted beside the texts of conversations: the computer that runs their tools, whose they are, how far their mirrors
 * go, and how their last turns ended. Of one that isn't in the index, too.
 */
export class ConversationNotes {
  readonly #database: DatabaseSync

  constructor(database: DatabaseSync) {
    this.#database = database
  }

  /** The other computer on which the tools of a conversation run. */
  hostOf(id: string): ConversationHost | undefined {
    const row = this.#database.prepare('SELECT host, folder FROM conversation_hosts WHERE id = ?').get(id)
    return row && { host: String(row.host), folder: String(row.folder) }
  }

  /** Null: they run on this one. */
  keepHost(id: string, place: ConversationHost | null): void {
    if (!place) return void this.#database.prepare('DELETE FROM conversation_hosts WHERE id = ?').run(id)
    const keep = 'INSERT OR REPLACE INTO conversation_hosts (id, host, folder) VALUES (?, ?, ?)'
    this.#database.prepare(keep).run(id, place.host, place.folder)
  }

  forgetHost(host: string): void {
    this.#database.prepare('DELETE FROM conversation_hosts WHERE host = ?').run(host)
  }

  /** Says whose a conversation or a subagent is. That never changes. */
  keepAccount(id: string, accountId: string): void {
    const keep = 'INSERT OR IGNORE INTO conversation_accounts (id, account_id) VALUES (?, ?)'
    this.#database.prepare(keep).run(id, accountId)
  }

  /** Conversations and subagents that whoever has this account, or none, must not see. */
  ofOthers(accountId = ''): string[] {
    const others = this.#database.prepare('SELECT id FROM conversation_accounts WHERE account_id <> ?')
    return others.all(accountId).map(({ id }) => String(id))
  }

  /** Of a conversation or a subagent. */
  mirrorOf(id: string): KeptMirror | undefined {
    const row = this.#database.prepare('SELECT * FROM conversation_mirrors WHERE id = ?').get(id)
    if (!row) return
    return {
      path: String(row.path),
      size: Number(row.size),
      sealingKey: String(row.sealing_key),
      beginning: { lastId: String(row.last_id), rows: Number(row.rows), bytes: Number(row.bytes) },
    }
  }

  /** Without a mirror it is written as a whole the next time. */
  keepMirror(id: string, mirror: KeptMirror | undefined): void {
    if (!mirror) return void this.#database.prepare('DELETE FROM conversation_mirrors WHERE id = ?').run(id)
    const { beginning, ...file } = mirror
    this.#database.prepare(keepMirror).run({ id, ...file, ...beginning })
  }

  /** How the last turns of conversations have ended, where somebody should know. */
  endings(accountId?: string): Map<string, ChatEnding> {
    return listEndings(this.#database, accountId)
  }

  /** Null: there is nothing to know any more. */
  keepEnding(id: string, ending: ChatEnding | null): void {
    if (!ending) return void this.#database.prepare('DELETE FROM conversation_endings WHERE id = ?').run(id)
    this.#database.prepare('INSERT OR REPLACE INTO conversation_endings (id, ending) VALUES (?, ?)').run(id, ending)
  }
}

const keepMirror = `
  INSERT OR REPLACE INTO conversation_mirrors (id, path, size, sealing_key, last_id, rows, bytes)
  VALUES (:id, :path, :size, :sealingKey, :lastId, :rows, :bytes)`
