/*
 * Keeps transcripts in a SQLite database, with their texts sealed if a key is given. Saving fills
 * in defaults, writes the row through SealedTable and answers with the same conversion that
 * reading uses, so both give the same object. Search has two paths: without a key the database
 * compares the texts, with a key the rows are opened and compared in memory. The connection opens
 * in the constructor and serves until close, after which the other methods fail.
 */
import { randomBytes } from 'node:crypto'
import { homedir } from 'node:os'
import path from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { openPrivateDatabase } from '../private-database.ts'
import { oneOf, SealedTable, type SyncState, syncStates } from '../sealed-table.ts'

/**
 * An unknown stored source reads as the first one, 'dictation'.
 */
const sources = ['dictation', 'file', 'meeting', 'voice_live'] as const

/** What was said in a recording. */
export interface LocalTranscript {
  readonly schema: 'vantrel.audio.transcript.v1'
  readonly transcriptId: string
  readonly mode: 'local' | 'pro'
  readonly source: (typeof sources)[number]
  /** The model that has listened. */
  readonly modelTier: string
  readonly language: string
  readonly text: string
  readonly segments: readonly TranscriptSegment[]
  readonly durationMs: number
  readonly costUsdMicros: number
  readonly syncState: SyncState
  readonly createdMs: number
}

export interface TranscriptSegment {
  readonly startMs: number
  readonly endMs: number
  readonly text: string
  readonly speaker?: string
}

/**
 * Mode and cost can't be given: saving writes 'local' and 0.
 */
export interface NewTranscript
  extends Pick<LocalTranscript, 'source' | 'modelTier' | 'text'>,
    Partial<
      Pick<LocalTranscript, 'transcriptId' | 'language' | 'segments' | 'durationMs' | 'syncState' | 'createdMs'>
    > {}

/** The name that sealed texts are bound to, wherever the file lies. */
const file = 'transcripts.sqlite'
/**
 * Sealed texts are bound to this name, together with the file name and the row's id. Under another
 * name, rows that are already sealed would no longer open.
 */
const table = 'local_transcripts'
const defaultPath = () => path.join(homedir(), '.vantrel', 'transcripts', file)
/**
 * The rowid decides between equal times: of two transcripts from the same millisecond, the one
 * inserted later comes first.
 */
const newestFirst = 'ORDER BY created_ms DESC, rowid DESC'
/**
 * Used when a stored row has an empty model name.
 */
const usualModel = 'cohere-transcribe-2-nano'

const tables = `
  CREATE TABLE IF NOT EXISTS ${table} (
    transcript_id TEXT PRIMARY KEY, mode TEXT NOT NULL DEFAULT 'local', source TEXT NOT NULL,
    model_tier TEXT NOT NULL, language TEXT NOT NULL DEFAULT 'auto', text TEXT NOT NULL,
    segments_json TEXT NOT NULL DEFAULT '[]', duration_ms INTEGER NOT NULL DEFAULT 0,
    cost_usd_micros INTEGER NOT NULL DEFAULT 0, sync_state TEXT NOT NULL DEFAULT 'local_only',
    created_ms INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_local_transcripts_created ON ${table} (created_ms DESC);
  CREATE INDEX IF NOT EXISTS idx_local_transcripts_sync ON ${table} (sync_state, created_ms DESC)`

/**
 * A type alias instead of an interface, since an interface wouldn't satisfy the index signature
 * that SealedTable asks of its rows.
 */
type TranscriptRow = {
  readonly transcript_id: string
  readonly mode: string
  readonly source: string
  readonly model_tier: string
  readonly language: string
  readonly text: string
  readonly segments_json: string
  readonly duration_ms: number
  readonly cost_usd_micros: number
  readonly sync_state: string
  readonly created_ms: number
}

/** What was dictated and recorded on this computer. */
export class LocalTranscriptsStore {
  readonly dbPath: string
  readonly #database: DatabaseSync
  readonly #transcripts: SealedTable<TranscriptRow>
  readonly #isSealed: boolean

  /** ":memory:" keeps nothing. */
  constructor(dbPath = defaultPath(), key?: Uint8Array) {
    this.dbPath = dbPath
    this.#isSealed = key !== undefined
    // With secure_delete, SQLite overwrites deleted content with zeros, so that old texts don't
    // linger in the file's free pages.
    this.#database = openPrivateDatabase(dbPath, (opened) => opened.exec(`PRAGMA secure_delete = ON; ${tables}`))
    // The other columns stay readable for SQL, which sorts by created_ms and filters by
    // sync_state.
    const columns = ['text', 'segments_json'] as const
    this.#transcripts = new SealedTable(this.#database, { file, key, table, id: 'transcript_id', columns })
  }

  close(): void {
    this.#database.close()
  }

  /** Replaces the one with the same id. */
  saveTranscript(given: NewTranscript): LocalTranscript {
    // Every column is filled here, so replacing a transcript leaves nothing of the old one.
    // Without createdMs a replaced transcript gets the current time and moves to the top. A blank
    // id counts as none and gets 20 random hex digits after the prefix.
    const row: TranscriptRow = {
      transcript_id: given.transcriptId?.trim() || `trsc_${randomBytes(10).toString('hex')}`,
      mode: 'local',
      source: given.source,
      model_tier: given.modelTier,
      cost_usd_micros: 0,
      language: given.language?.trim() || 'auto',
      text: given.text,
      segments_json: JSON.stringify(given.segments ?? []),
      duration_ms: wholeMs(given.durationMs) ?? 0,
      sync_state: given.syncState ?? 'local_only',
      created_ms: wholeMs(given.createdMs) ?? Date.now(),
    }
    this.#transcripts.save(row)
    return transcriptOf(row)
  }

  getTranscript(id: string): LocalTranscript | null {
    const row = this.#transcripts.find(id)
    return row ? transcriptOf(row) : null
  }

  /** The newest first, 100 of them if not said otherwise. */
  listTranscripts({ limit, syncState }: { readonly limit?: number; readonly syncState?: SyncState } = {}) {
    // The state is bound twice. If it is null, the first half holds for every row, so one
    // statement serves both with and without a filter.
    const condition = `WHERE ? IS NULL OR sync_state = ? ${newestFirst} LIMIT ?`
    const state = syncState ?? null
    return this.#transcripts
      .rows(condition, state, state, within(limit, 100, 500))
      .map(transcriptOf)
      .toArray()
  }

  /** Those in which the text occurs, in whatever case, the newest first. */
  searchTranscripts(query: string, limit?: number): readonly LocalTranscript[] {
    const sought = query.trim().toLowerCase()
    const most = within(limit, 50, 200)
    // A blank query finds nothing; as the pattern '%%' it would match every row.
    if (!sought) return []
    if (!this.#isSealed) {
      const condition = `WHERE LOWER(text) LIKE ? ${newestFirst} LIMIT ?`
      return this.#transcripts.rows(condition, `%${sought}%`, most).map(transcriptOf).toArray()
    }
    // SQL can't look into sealed texts, so the condition only sorts. The rows are opened lazily,
    // one at a time, and take stops that once enough are found: with a limit of 1 and a match in
    // the newest row, the others stay sealed.
    return this.#transcripts
      .rows(newestFirst)
      .map(transcriptOf)
      .filter(({ segments, text }) => [{ text }, ...segments].some((part) => part.text.toLowerCase().includes(sought)))
      .take(most)
      .toArray()
  }

  markSyncState(id: string, syncState: SyncState): LocalTranscript | null {
    // Changes one unsealed column directly, so the texts need no opening and sealing again for the
    // update. An unknown id changes no row and gives null.
    const update = this.#database.prepare(`UPDATE ${table} SET sync_state = ? WHERE transcript_id = ?`)
    return update.run(syncState, id.trim()).changes > 0 ? this.getTranscript(id) : null
  }

  /** Tells whether there was one. */
  deleteTranscript(id: string): boolean {
    return this.#transcripts.remove(id)
  }
}

/**
 * Repairs what a row may hold: unknown choices get the first of their list, a negative duration
 * becomes 0, an empty language 'auto'.
 */
const transcriptOf = (row: TranscriptRow): LocalTranscript => ({
  schema: 'vantrel.audio.transcript.v1',
  transcriptId: row.transcript_id,
  mode: oneOf(['local', 'pro'], row.mode),
  source: oneOf(sources, row.source),
  modelTier: row.model_tier || usualModel,
  language: row.language || 'auto',
  text: row.text,
  segments: segmentsIn(row.segments_json),
  durationMs: wholeMs(row.duration_ms) ?? 0,
  costUsdMicros: wholeMs(row.cost_usd_micros) ?? 0,
  syncState: oneOf(syncStates, row.sync_state),
  createdMs: wholeMs(row.created_ms) ?? 0,
})

/**
 * An entry needs both times and a text to become a segment. The speaker may be missing, and then
 * the key is left out instead of being undefined. If the JSON can't be parsed there are no
 * segments, but the transcript's main text still loads.
 */
function segmentsIn(json: string): readonly TranscriptSegment[] {
  try {
    return listOf(JSON.parse(json), (entry) => {
      const segment = recordOf(entry)
      const [startMs, endMs] = [numberOf(segment?.startMs), numberOf(segment?.endMs)]
      const [text, speaker] = [textOf(segment?.text), textOf(segment?.speaker)]
      const isWhole = startMs !== undefined && endMs !== undefined && text !== undefined
      return isWhole ? { startMs, endMs, text, ...(speaker !== undefined && { speaker }) } : undefined
    })
  } catch {
    return []
  }
}

/**
 * Cuts 1.9 to 1 and raises -5 to 0. Missing, NaN and infinite values give undefined, so that each
 * caller picks its own default.
 */
const wholeMs = (given: number | undefined) =>
  given !== undefined && Number.isFinite(given) ? Math.max(0, Math.trunc(given)) : undefined

/**
 * Keeps a limit between 1 and the maximum. With 100 and 500: nothing given is 100, 0 becomes 1,
 * 2.7 becomes 2, 900 becomes 500. NaN turns into 0 first and so ends as 1.
 */
const within = (given: number | undefined, usual: number, most: number) =>
  Math.min(Math.max(Math.trunc(given ?? usual) || 0, 1), most)
