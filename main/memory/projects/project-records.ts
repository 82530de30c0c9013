/*
 * Describes projects, library items, work items and routines as the program handles them, creates
 * their tables, and turns stored rows into those objects. Rows carry snake_case columns, numbers
 * for flags and JSON text for lists; the mapping functions rename, parse and narrow them on the
 * way out. Columns with a fixed set of choices pass through oneOf, which answers unknown text with
 * the first entry of its list, so the order of those lists matters. Opening the database and
 * writing rows are left to the callers.
 */
import { listOf, textOf } from '#shared/json/fields.ts'
import { oneOf, type SyncState, syncStates } from '../sealed-table.ts'

/** Folders that belong together, with what the person wants agents to know of them. */
export interface LocalProject {
  readonly projectId: string
  readonly name: string
  /**
   * Stored as a JSON array in one column, so SQL sees it as a single text.
   */
  readonly folders: readonly string[]
  readonly instructions: string
  readonly threadIds: readonly string[]
  readonly syncState: SyncState
  readonly remoteProjectId: string | null
  readonly createdMs: number
  readonly updatedMs: number
}

/**
 * 'note' has to stay first: it is both the column's default and what an unknown stored kind reads
 * as. A row with kind 'draft' comes out as 'note'.
 */
export const libraryKinds = ['note', 'spec', 'artifact'] as const
export interface LocalLibraryItem {
  readonly itemId: string
  readonly projectId: string
  readonly title: string
  readonly kind: (typeof libraryKinds)[number]
  readonly mimeType: string
  readonly content: string
  /** Counts its versions. */
  readonly revision: number
  readonly syncState: SyncState
  readonly updatedMs: number
}

export const workKinds = ['work', 'initiative', 'milestone', 'decision'] as const
/**
 * With 'open' first, a state that this program doesn't know reads as unfinished work instead of
 * done or cut.
 */
export const workStates = ['open', 'in_progress', 'done', 'cut'] as const
/**
 * An unknown disposition reads as 'keep_full', so an unreadable choice doesn't drop or shrink the
 * item.
 */
export const dispositions = ['keep_full', 'keep_reduced', 'defer', 'cut'] as const
export interface LocalWorkItem {
  readonly workItemId: string
  readonly projectId: string
  readonly title: string
  readonly kind: (typeof workKinds)[number]
  readonly state: (typeof workStates)[number]
  /** What becomes of it when there is too much to do. */
  readonly disposition: (typeof dispositions)[number]
  readonly syncState: SyncState
  readonly updatedMs: number
}

/** A prompt for certain times. */
export interface LocalRoutine {
  readonly routineId: string
  /**
   * Null for a routine outside any project. The table declares no foreign key here, so a routine
   * stays when its project is deleted, and the id may then name nothing.
   */
  readonly projectId: string | null
  readonly name: string
  readonly scheduleCron: string
  readonly prompt: string
  readonly cwd: string
  readonly enabled: boolean
  readonly lastRunMs: number | null
  readonly syncState: SyncState
  readonly updatedMs: number
}

/**
 * Each statement skips what exists already, so the text can run at every start. For the same
 * reason, a column added here doesn't reach a table that was created earlier. Deleting a project
 * takes its library and work items along through the cascade, provided that the connection
 * enforces foreign keys.
 */
export const projectTables = `
  CREATE TABLE IF NOT EXISTS local_projects (
    project_id TEXT PRIMARY KEY, name TEXT NOT NULL, folders_json TEXT NOT NULL DEFAULT '[]',
    instructions TEXT NOT NULL DEFAULT '', thread_ids_json TEXT NOT NULL DEFAULT '[]',
    sync_state TEXT NOT NULL DEFAULT 'local_only', remote_project_id TEXT,
    created_ms INTEGER NOT NULL, updated_ms INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS local_library_items (
    item_id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES local_projects(project_id) ON DELETE CASCADE,
    title TEXT NOT NULL, kind TEXT NOT NULL DEFAULT 'note', mime_type TEXT NOT NULL DEFAULT 'text/markdown',
    content TEXT NOT NULL DEFAULT '', revision INTEGER NOT NULL DEFAULT 1,
    sync_state TEXT NOT NULL DEFAULT 'local_only', updated_ms INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS local_work_items (
    work_item_id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES local_projects(project_id) ON DELETE CASCADE,
    title TEXT NOT NULL, kind TEXT NOT NULL DEFAULT 'work', state TEXT NOT NULL DEFAULT 'open',
    disposition TEXT NOT NULL DEFAULT 'keep_full', sync_state TEXT NOT NULL DEFAULT 'local_only',
    updated_ms INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS local_routines (
    routine_id TEXT PRIMARY KEY, project_id TEXT, name TEXT NOT NULL, schedule_cron TEXT NOT NULL,
    prompt TEXT NOT NULL, cwd TEXT NOT NULL, enabled INTEGER NOT NULL DEFAULT 1, last_run_ms INTEGER,
    sync_state TEXT NOT NULL DEFAULT 'local_only', updated_ms INTEGER NOT NULL
  )`

/**
 * The choice columns are plain strings in the row types, because the tables have no CHECK that
 * would limit them; the mapping functions do the narrowing.
 */
export type ProjectRow = {
  readonly project_id: string
  readonly name: string
  readonly folders_json: string
  readonly instructions: string
  readonly thread_ids_json: string
  readonly sync_state: string
  readonly remote_project_id: string | null
  readonly created_ms: number
  readonly updated_ms: number
}

export type LibraryRow = {
  readonly item_id: string
  readonly project_id: string
  readonly title: string
  readonly kind: string
  readonly mime_type: string
  readonly content: string
  readonly revision: number
  readonly sync_state: string
  readonly updated_ms: number
}

export type WorkRow = {
  readonly work_item_id: string
  readonly project_id: string
  readonly title: string
  readonly kind: string
  readonly state: string
  readonly disposition: string
  readonly sync_state: string
  readonly updated_ms: number
}

export type RoutineRow = {
  readonly routine_id: string
  readonly project_id: string | null
  readonly name: string
  readonly schedule_cron: string
  readonly prompt: string
  readonly cwd: string
  /**
   * SQLite has no boolean type, so the flag is kept as 1 or 0.
   */
  readonly enabled: number
  readonly last_run_ms: number | null
  readonly sync_state: string
  readonly updated_ms: number
}

/**
 * A damaged list costs only that list: with folders_json '[' the project still loads, with no
 * folders.
 */
export const projectOf = (row: ProjectRow): LocalProject => ({
  projectId: row.project_id,
  name: row.name,
  folders: textsIn(row.folders_json),
  instructions: row.instructions,
  threadIds: textsIn(row.thread_ids_json),
  syncState: oneOf(syncStates, row.sync_state),
  remoteProjectId: row.remote_project_id,
  createdMs: row.created_ms,
  updatedMs: row.updated_ms,
})

/**
 * A revision below 1 is raised, so 0 or -3 reads as 1, the column's default.
 */
export const libraryItemOf = (row: LibraryRow): LocalLibraryItem => ({
  itemId: row.item_id,
  projectId: row.project_id,
  title: row.title,
  kind: oneOf(libraryKinds, row.kind),
  mimeType: row.mime_type,
  content: row.content,
  revision: Math.max(1, row.revision),
  syncState: oneOf(syncStates, row.sync_state),
  updatedMs: row.updated_ms,
})

/**
 * The choices fall back one by one: kind 'decision' with an unknown state 'paused' gives an open
 * decision.
 */
export const workItemOf = (row: WorkRow): LocalWorkItem => ({
  workItemId: row.work_item_id,
  projectId: row.project_id,
  title: row.title,
  kind: oneOf(workKinds, row.kind),
  state: oneOf(workStates, row.state),
  disposition: oneOf(dispositions, row.disposition),
  syncState: oneOf(syncStates, row.sync_state),
  updatedMs: row.updated_ms,
})

/**
 * Exactly 1 means enabled; 0 and other numbers leave the routine off.
 */
export const routineOf = (row: RoutineRow): LocalRoutine => ({
  routineId: row.routine_id,
  projectId: row.project_id,
  name: row.name,
  scheduleCron: row.schedule_cron,
  prompt: row.prompt,
  cwd: row.cwd,
  enabled: row.enabled === 1,
  lastRunMs: row.last_run_ms,
  syncState: oneOf(syncStates, row.sync_state),
  updatedMs: row.updated_ms,
})

/**
 * Text that isn't JSON, such as an empty string, gives an empty list instead of an error. The
 * caller can't tell this from a list that was empty, so saving the result again would replace the
 * damaged text.
 */
function textsIn(json: string): readonly string[] {
  try {
    return listOf(JSON.parse(json), textOf)
  } catch {
    return []
  }
}
