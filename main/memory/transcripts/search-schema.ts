import { DatabaseSync } from 'node:sqlite'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { inTransaction } from '../private-database.ts'

const schemaVersion = 6

/** Stands in the file's header as long as conversations may be missing that were there before the file was. */
const withoutOlder = 1

/** Makes the tables, and brings those of earlier versions up to date. Fails when the conversations can't be read. */
export function prepareSearchSchema(database: DatabaseSync): void {
  // Of a damaged file the first page may well be whole, and it's all that SQLite has looked at.
  if (versionOf(database) >= schemaVersion) return void database.prepare(readAll).get()
  inTransaction(database, () => {
    const isNew = database.prepare('SELECT 1 FROM sqlite_master').get() === undefined
    if (isNew) database.exec(`PRAGMA application_id = ${withoutOlder}`)
    database.exec(tables)
    const columns = new Set(
      database
        .prepare('PRAGMA table_info(conversations)')
        .all()
        .map(({ name }) => name),
    )
    if (!columns.has('is_subagent')) {
      database.exec('ALTER TABLE conversations ADD COLUMN is_subagent INTEGER NOT NULL DEFAULT 0')
    }
    if (!columns.has('parent_conversation_id')) {
      database.exec("ALTER TABLE conversations ADD COLUMN parent_conversation_id TEXT NOT NULL DEFAULT ''")
    }
    database.exec(indexes)
    markSubagents(database)
    database.exec(`PRAGMA user_version = ${schemaVersion}`)
  })
}

export const lacksOlder = (database: DatabaseSync): boolean =>
  database.prepare('PRAGMA application_id').get()?.application_id === withoutOlder

export const noteOlderAreThere = (database: DatabaseSync): void => database.exec('PRAGMA application_id = 0')

/** Brings over what only this file knows of conversations, as far as a damaged one still tells it. */
export function saveChoices(database: DatabaseSync, damagedFile: string): void {
  for (const [table, fields] of [
    ['conversation_choices', ['id', 'title', 'pinned', 'archived']],
    ['conversation_accounts', ['id', 'account_id']],
    ['conversation_hosts', ['id', 'host', 'folder']],
    ['conversation_endings', ['id', 'ending']],
  ] as const) {
    const keep = database.prepare(`INSERT OR IGNORE INTO ${table} (${fields}) VALUES (${fields.map(() => '?')})`)
    inTransaction(database, () => {
      try {
        using damaged = new DatabaseSync(damagedFile, { readOnly: true })
        const rows = damaged.prepare(`SELECT ${fields} FROM ${table}`).iterate()
        for (const row of rows) keep.run(...fields.map((field) => row[field]!))
      } catch (error) {
        logNonFatalError('conversationSearch', error, `save ${table}`)
      }
    })
  }
}

const readAll = 'SELECT sum(length(title)) FROM conversations'
const versionOf = (database: DatabaseSync) => Number(database.prepare('PRAGMA user_version').get()?.user_version)

/**
 * `conversation_fts` holds the text of each conversation under its `fts_rowid`; `conversation_choices` what people set;
 * `conversation_hosts` on which other computer their tools run, and in which folder there; `conversation_accounts` whose
 * those are that began in an account, with their subagents; `conversation_endings` how a last turn ended that somebody
 * should look at; `conversation_tails` what conversations have gone on with since their text was written, by the number of
 * rows before it in the mirror; `conversation_mirrors` how far the mirrors of conversations and subagents go.
 */
const tables = `
  CREATE TABLE IF NOT EXISTS conversations (
    fts_rowid INTEGER PRIMARY KEY AUTOINCREMENT,
    id TEXT NOT NULL UNIQUE,
    source TEXT NOT NULL CHECK (source IN ('local', 'cloud')),
    workspace_root TEXT NOT NULL,
    title TEXT NOT NULL,
    branch TEXT NOT NULL DEFAULT '',
    transcript_path TEXT NOT NULL DEFAULT '',
    updated_at INTEGER NOT NULL,
    content_fingerprint TEXT NOT NULL,
    reindex_count INTEGER NOT NULL DEFAULT 1,
    is_subagent INTEGER NOT NULL DEFAULT 0,
    parent_conversation_id TEXT NOT NULL DEFAULT ''
  );
  CREATE VIRTUAL TABLE IF NOT EXISTS conversation_fts USING fts5 (
    title, body, branch, tokenize = 'unicode61 remove_diacritics 2', prefix = '2 3'
  );
  CREATE TABLE IF NOT EXISTS conversation_choices (
    id TEXT PRIMARY KEY,
    title TEXT,
    pinned INTEGER NOT NULL DEFAULT 0,
    archived INTEGER NOT NULL DEFAULT 0
  );
  CREATE TABLE IF NOT EXISTS conversation_hosts (
    id TEXT PRIMARY KEY,
    host TEXT NOT NULL,
    folder TEXT NOT NULL
  ) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS conversation_accounts (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS conversation_endings (
    id TEXT PRIMARY KEY,
    ending TEXT NOT NULL CHECK (ending IN ('failed', 'finished'))
  ) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS conversation_tails (
    id TEXT NOT NULL,
    row INTEGER NOT NULL,
    body TEXT NOT NULL,
    PRIMARY KEY (id, row)
  ) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS conversation_mirrors (
    id TEXT PRIMARY KEY,
    path TEXT NOT NULL,
    size INTEGER NOT NULL,
    sealing_key TEXT NOT NULL,
    last_id TEXT NOT NULL,
    rows INTEGER NOT NULL,
    bytes INTEGER NOT NULL
  ) WITHOUT ROWID;
`

const indexes = `
  CREATE INDEX IF NOT EXISTS idx_conversations_workspace_updated ON conversations (workspace_root, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_conversations_subagent_updated ON conversations (is_subagent, updated_at DESC);
`

/** Earlier versions didn't tell subagents from conversations. */
function markSubagents(database: DatabaseSync): void {
  const mark = database.prepare('UPDATE conversations SET is_subagent = 1 WHERE id = ?')
  const rows = database.prepare('SELECT id, transcript_path, parent_conversation_id FROM conversations').all()
  for (const row of rows) {
    const id = String(row.id)
    const transcriptPath = String(row.transcript_path)
    const parentConversationId = String(row.parent_conversation_id)
    if (isSubagentConversation({ id, transcriptPath, parentConversationId })) mark.run(id)
  }
}

const subagentId = /^(?:(?:ses_)?sub[-_]|ext_(?:agy|claude)_|ext-(?:agy|claude)-)/i
const subagentMirror = /[\\/]subagents[\\/][^\\/]+\.jsonl$/i

/** Whether somebody's helper has written this, going by its ids and by where its mirror lies. */
export const isSubagentConversation = (conversation: {
  id: string
  transcriptPath: string
  parentConversationId: string
}): boolean =>
  conversation.parentConversationId !== '' ||
  subagentId.test(conversation.id.trim()) ||
  subagentMirror.test(conversation.transcriptPath)
