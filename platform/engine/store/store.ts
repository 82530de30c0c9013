/*
 * Opens one database and builds on it the stores that the engine works with, gathered in a single
 * object. They share that database, so its `write`, `afterCommit`, `shrink` and `close` are handed
 * through beside them and concern them all together. Whoever holds the result needs no access to
 * the database itself.
 */
import type { Store } from '../parts.ts'
import { type AcceptedPrompts, makeAcceptedPrompts } from './accepted.ts'
import { type Database, openDatabase } from './database.ts'
import { type FileChangeStore, makeFileChangeStore } from './file-changes.ts'
import { type Inbox, makeInbox } from './inbox.ts'
import { type LongMessages, makeLongMessages } from './long-messages.ts'
import { type MessageStore, makeMessageStore } from './messages.ts'
import { makePermissionRuleStore } from './permission-rules.ts'
import { makePluginStorage } from './plugin-storage.ts'
import { makeSessionStore, type SessionStore } from './sessions.ts'
import { makeShellStore } from './shells.ts'

/** All that the engine keeps on disk. */
export interface EngineStore extends Store, Pick<Database, 'write' | 'afterCommit' | 'shrink' | 'close'> {
  /**
   * `permissionRules`, `shells` and `pluginStorage` are not repeated here, as they come with
   * `Store`.
   */
  readonly sessions: SessionStore
  readonly transcript: MessageStore
  readonly accepted: AcceptedPrompts
  readonly inbox: Inbox
  readonly longMessages: LongMessages
  readonly fileChanges: FileChangeStore
}

export function openStore(path: string): EngineStore {
  const database = openDatabase(path)
  // Made ahead of the others, because the transcript and the inbox must be given the same one that
  // callers get.
  const longMessages = makeLongMessages(database, path)
  return {
    write: database.write,
    afterCommit: database.afterCommit,
    shrink: database.shrink,
    close: database.close,
    sessions: makeSessionStore(database),
    transcript: makeMessageStore(database, longMessages),
    accepted: makeAcceptedPrompts(database, path),
    inbox: makeInbox(database, longMessages),
    longMessages,
    fileChanges: makeFileChangeStore(database),
    permissionRules: makePermissionRuleStore(database),
    shells: makeShellStore(database),
    pluginStorage: makePluginStorage(database),
  }
}
