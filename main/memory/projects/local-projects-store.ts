/*
 * Keeps projects, library items, work items and routines in one SQLite file. Given records are
 * trimmed, filled up with defaults and turned into complete rows, which sealed tables write; the
 * caller gets the record made from that same row, including its new id and time. Reading goes the
 * other way, from rows to records. The four tables share one connection, so closing the store ends
 * all of them at once.
 */
import { randomBytes } from 'node:crypto'
import { homedir } from 'node:os'
import path from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { openPrivateDatabase } from '../private-database.ts'
import { SealedTable } from '../sealed-table.ts'
import {
  type LibraryRow,
  type LocalLibraryItem,
  type LocalProject,
  type LocalRoutine,
  type LocalWorkItem,
  libraryItemOf,
  type ProjectRow,
  projectOf,
  projectTables,
  type RoutineRow,
  routineOf,
  type WorkRow,
  workItemOf,
} from './project-records.ts'

/**
 * `Needed` fields must be given, the rest may be left out: a project can be created from its name
 * alone.
 */
type Given<Item, Needed extends keyof Item> = Pick<Item, Needed> & Partial<Item>

/** The name that sealed texts are bound to, wherever the file lies. */
const file = 'projects.sqlite'
const defaultPath = () => path.join(homedir(), '.vantrel', 'projects', file)
/**
 * Times are in milliseconds, so two quick writes can share one. The rowid then decides, and the
 * row with the higher one comes first.
 */
const newestFirst = 'ORDER BY updated_ms DESC, rowid DESC'
const ofProject = `WHERE project_id = ? ${newestFirst}`

/** The person's projects on this computer, with their notes, tasks and routines. Nothing here talks to the cloud. */
export class LocalProjectsStore {
  readonly dbPath: string
  readonly #database: DatabaseSync
  readonly #projects: SealedTable<ProjectRow>
  readonly #library: SealedTable<LibraryRow>
  readonly #work: SealedTable<WorkRow>
  readonly #routines: SealedTable<RoutineRow>

  /** ":memory:" keeps nothing. */
  constructor(dbPath = defaultPath(), key?: Uint8Array) {
    this.dbPath = dbPath
    const database = openPrivateDatabase(dbPath, (opened) =>
      opened.exec(`PRAGMA secure_delete = ON; PRAGMA foreign_keys = ON; ${projectTables}`),
    )
    this.#database = database
    // Just the listed columns are sealed. Ids and times must stay plain, because SQL filters and
    // sorts by them.
    this.#projects = new SealedTable(database, {
      file,
      key,
      table: 'local_projects',
      id: 'project_id',
      columns: ['name', 'folders_json', 'instructions', 'thread_ids_json'],
    })
    this.#library = new SealedTable(database, {
      file,
      key,
      table: 'local_library_items',
      id: 'item_id',
      columns: ['title', 'content'],
    })
    this.#work = new SealedTable(database, {
      file,
      key,
      table: 'local_work_items',
      id: 'work_item_id',
      columns: ['title'],
    })
    this.#routines = new SealedTable(database, {
      file,
      key,
      table: 'local_routines',
      id: 'routine_id',
      columns: ['name', 'prompt', 'cwd'],
    })
  }

  /**
   * The store can't be used afterwards; `LocalStores` makes a new one at the next use.
   */
  close(): void {
    this.#database.close()
  }

  /** Fails when there is one with this id. */
  createProject(given: Given<Omit<LocalProject, 'threadIds' | 'remoteProjectId'>, 'name'>): LocalProject {
    const now = Date.now()
    const row: ProjectRow = {
      project_id: idOf('prj_local', given.projectId),
      name: given.name.trim() || 'Untitled project',
      folders_json: foldersJson(given.folders),
      instructions: given.instructions ?? '',
      thread_ids_json: '[]',
      sync_state: given.syncState ?? 'local_only',
      remote_project_id: null,
      created_ms: now,
      updated_ms: now,
    }
    // `insert` and not `save`, so that an id in use fails instead of replacing that project.
    this.#projects.insert(row)
    return projectOf(row)
  }

  getProject(id: string): LocalProject | null {
    const row = this.#projects.find(id)
    return row ? projectOf(row) : null
  }

  /** The one that was changed last comes first, here and in all other lists. */
  listProjects(): readonly LocalProject[] {
    // The rows are drained here, so one that can't be unsealed throws from this call and not later
    // in the caller's loop.
    return this.#projects.rows(newestFirst).map(projectOf).toArray()
  }

  /** What is left out stays; so does the name when the new one is blank. */
  updateProject(id: string, patch: Partial<Omit<LocalProject, 'projectId' | 'createdMs' | 'updatedMs'>>) {
    const known = this.#projects.find(id)
    if (!known) return null
    // Empty values differ by field: "" keeps the name but clears the instructions, and an empty
    // array clears folders or threads. For the remote id null is a value of its own, meaning
    // unlinked, so only undefined keeps the old one.
    const row: ProjectRow = {
      ...known,
      name: patch.name?.trim() || known.name,
      folders_json: patch.folders ? foldersJson(patch.folders) : known.folders_json,
      instructions: patch.instructions ?? known.instructions,
      thread_ids_json: patch.threadIds ? JSON.stringify(patch.threadIds) : known.thread_ids_json,
      sync_state: patch.syncState ?? known.sync_state,
      remote_project_id: patch.remoteProjectId === undefined ? known.remote_project_id : patch.remoteProjectId,
      updated_ms: Date.now(),
    }
    this.#projects.save(row)
    return projectOf(row)
  }

  /** With its library and work items; its routines stay. Tells whether there was one. */
  deleteProject(id: string): boolean {
    return this.#projects.remove(id)
  }

  upsertLibraryItem(given: Given<Omit<LocalLibraryItem, 'revision'>, 'projectId' | 'title' | 'content'>) {
    const id = idOf('lib_local', given.itemId)
    const { kind = 'note' } = given
    // Fields left out get their defaults, not what was stored before, unlike in `updateProject`.
    // Just the revision builds on the known row: none gives 0 + 1 = 1, the next save 2.
    const row: LibraryRow = {
      item_id: id,
      project_id: given.projectId.trim(),
      title: given.title.trim() || 'Untitled',
      kind,
      mime_type: given.mimeType ?? (kind === 'artifact' ? 'text/html;profile=mcp-app' : 'text/markdown'),
      content: given.content,
      revision: (this.#library.find(id)?.revision ?? 0) + 1,
      sync_state: given.syncState ?? 'local_only',
      updated_ms: Date.now(),
    }
    this.#library.save(row)
    return libraryItemOf(row)
  }

  listLibraryItems(projectId: string): readonly LocalLibraryItem[] {
    return this.#library.rows(ofProject, projectId.trim()).map(libraryItemOf).toArray()
  }

  upsertWorkItem(given: Given<LocalWorkItem, 'projectId' | 'title'>): LocalWorkItem {
    // Here too a save replaces the whole item: a done task saved again without its state is open.
    const row: WorkRow = {
      work_item_id: idOf('work_local', given.workItemId),
      project_id: given.projectId.trim(),
      title: given.title.trim() || 'Untitled task',
      kind: given.kind ?? 'work',
      state: given.state ?? 'open',
      disposition: given.disposition ?? 'keep_full',
      sync_state: given.syncState ?? 'local_only',
      updated_ms: Date.now(),
    }
    this.#work.save(row)
    return workItemOf(row)
  }

  listWorkItems(projectId: string): readonly LocalWorkItem[] {
    return this.#work.rows(ofProject, projectId.trim()).map(workItemOf).toArray()
  }

  upsertRoutine(given: Given<LocalRoutine, 'name' | 'scheduleCron' | 'prompt' | 'cwd'>): LocalRoutine {
    // A routine may belong to no project, which is stored as null. SQLite has no booleans, hence 0
    // or 1, and anything but an explicit false counts as enabled.
    const row: RoutineRow = {
      routine_id: idOf('rtn_local', given.routineId),
      project_id: given.projectId?.trim() ?? null,
      name: given.name.trim() || 'Local routine',
      schedule_cron: given.scheduleCron.trim(),
      prompt: given.prompt,
      cwd: given.cwd.trim(),
      enabled: given.enabled === false ? 0 : 1,
      last_run_ms: given.lastRunMs ?? null,
      sync_state: given.syncState ?? 'local_only',
      updated_ms: Date.now(),
    }
    this.#routines.save(row)
    return routineOf(row)
  }

  /** Without a project, those of all. */
  listRoutines(projectId?: string): readonly LocalRoutine[] {
    // Only undefined means all projects; a blank id is still used as a filter.
    const rows =
      projectId === undefined ? this.#routines.rows(newestFirst) : this.#routines.rows(ofProject, projectId.trim())
    return rows.map(routineOf).toArray()
  }
}

/**
 * A given id wins once trimmed. A blank or absent one is made of the prefix and 16 random hex
 * digits.
 */
const idOf = (prefix: string, given = '') => given.trim() || `${prefix}_${randomBytes(8).toString('hex')}`

/**
 * Trimming comes before the set, or " /tea " and "/tea" would count as two folders. The order of
 * first mention stays, and without folders the result is "[]".
 */
const foldersJson = (folders: readonly string[] = []) =>
  JSON.stringify([...new Set(folders.map((folder) => folder.trim()).filter(Boolean))])
