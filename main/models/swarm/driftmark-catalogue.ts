/*
 * Turns questions about shared models into command lines for the swarm helper and its JSON answers
 * into typed results. Each public method first checks that there is a helper, then lets #run start
 * it, wait within a time limit and hand back the answer together with the exit code and error.
 * Readers at the end of the file shape that answer, and the methods fill gaps from what the caller
 * asked. A missing helper or answer comes back as a result with an error, while a run that takes
 * too long rejects. Nothing is kept between questions but the helper itself.
 */
import path from 'node:path'
import type {
  DriftmarkRepoInfo,
  DriftmarkSearchResult,
  InspectedTorrent,
  SwarmPublishReport,
} from '#shared/contracts/driftmark.ts'
import type { JsonRecord } from '#shared/json/fields.ts'
import {
  count,
  flag,
  list,
  maybeNumber,
  maybeRecord,
  maybeText,
  oneOf,
  recordReader,
  text,
} from '#shared/json/readers.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { HelperProcess, type SwarmHelper } from './helper-process.ts'
import { redactTrackerCredentials } from './redact-swarm.ts'

type Failure = { readonly ok: false; readonly error: string }

const NO_HELPER = 'Native vantrel-swarm helper binary is unavailable.'

/** Asks the catalogue of models that people share, and looks at torrent files. Each question is one short run of the helper. */
export class DriftmarkCatalogue {
  /**
   * Null when there is no helper; the public methods check this before they call #run.
   */
  readonly #helper: SwarmHelper | null

  constructor(helper: SwarmHelper | null) {
    this.#helper = helper
  }

  async searchDriftmark({ query, offline = false, syncIndex = false }: Search): Promise<DriftmarkSearchResult> {
    // Base for both failing answers, so callers always get a query and a list, even if it is
    // empty.
    const nothing = { ok: false, query, offlineEntries: 0, results: [] }
    if (!this.#helper) return { ...nothing, onlineOutcome: 'unavailable', error: NO_HELPER }
    // Runs before the search and has its own 15 seconds, so a search with a sync may take up to
    // 35.
    if (syncIndex) {
      // The old index still does.
      await this.#run(['index', '--sync'], 15_000).catch((error) => logNonFatalError('sidecars/swarmOperations', error))
    }
    // An empty query is left out, not passed on as an empty argument.
    const args = ['search', ...(query ? [query] : []), ...(offline ? ['--offline'] : [])]
    const { answer, error } = await this.#run(args, 20_000)
    if (!answer) {
      return {
        ...nothing,
        onlineOutcome: 'unreachable',
        error: error || 'Driftmark search returned no structured output.',
      }
    }
    const told = readSearch(answer)
    // A hit without a repository id couldn't be asked about further, so it is dropped. The query
    // falls back to the one that was asked.
    return { ...told, query: told.query || query, results: told.results.filter(({ repoId }) => repoId) }
  }

  async getDriftmarkRepoInfo(repoId: string): Promise<DriftmarkRepoInfo> {
    // Reading a record with just the id gives a result with its other fields at the readers'
    // defaults.
    if (!this.#helper) return { ...readRepo({ repoId }), error: NO_HELPER }
    const { answer, error } = await this.#run(['search', '--repo', repoId], 20_000)
    if (!answer) return { ...readRepo({ repoId }), error: error || 'Repository metadata unavailable on Driftmark.' }
    const info = readRepo(answer)
    const files = info.files.filter(({ path }) => path)
    const known = { ...info, files, repoId: info.repoId || repoId }
    // An unlisted repository keeps whatever the helper told of it and gets an error added.
    return known.ok ? known : { ...known, error: error || 'Repository not listed on Driftmark.' }
  }

  async inspectTorrentFile(
    torrentPath: string,
  ): Promise<InspectedTorrent | (Failure & { readonly torrentPath: string })> {
    if (!this.#helper) return { ok: false, torrentPath, error: NO_HELPER }
    const { answer, error } = await this.#run(['inspect-torrent', torrentPath], 15_000)
    // Nothing but a literal true counts, so a missing answer and one without ok both end here.
    if (answer?.ok !== true) {
      return { ok: false, torrentPath, error: error || 'Invalid or unreadable .torrent file.' }
    }
    const torrent = readTorrent(answer)
    return { ...torrent, torrentPath, name: torrent.name || path.basename(torrentPath) }
  }

  /** Without a real submission nothing leaves this computer. */
  async submitToDriftmark(publication: Publication, driftmarkKey: string | null): Promise<SwarmPublishReport> {
    // What is left in details are the optional texts, which become options by their own names
    // below.
    const { repoId: repo, filePaths, direct, dryRun, ...details } = publication
    // Built from the request, so a failed report still says which repository was meant and whether
    // it was a dry run.
    const failed = { ...readReport({ repo, dryRun }), ok: false, listingStatus: 'failed' }
    if (!this.#helper) return { ...failed, error: NO_HELPER }
    // Texts that are absent or empty add nothing; a license of mit adds --license and mit as two
    // arguments.
    const named = (['quant', 'revision', 'license'] as const).flatMap((name) =>
      details[name] ? [`--${name}`, details[name]] : [],
    )
    const flags = [...(direct ? ['--direct'] : []), ...(dryRun ? ['--dry-run'] : [])]
    const args = ['submit', '--repo', repo, ...filePaths, ...named, ...flags]
    // The one question that hands over a key. It also gets the longest limit, two minutes.
    const { answer, code, error } = await this.#run(args, 120_000, driftmarkKey)
    if (answer?.ok !== true) return { ...failed, error: error || `vantrel-swarm submit failed (exit ${code})` }
    const report = readReport(answer)
    return { ...report, repo: report.repo || repo }
  }

  /**
   * Callers must have checked the helper, since it is used here without a test. The key travels
   * among the secrets and not in the arguments.
   */
  async #run(args: readonly string[], withinMs: number, driftmarkKey: string | null = null) {
    let answer: JsonRecord | undefined
    const run = new HelperProcess(this.#helper!, [...args, '--json'], {
      secrets: { DRIFTMARK_KEY: driftmarkKey },
      // Each record replaces the one before, so the last one the helper writes is the answer.
      onRecord: (record) => {
        answer = record
      },
    })
    // This promise can only reject, so it never wins the race with a result.
    const late = Promise.withResolvers<never>()
    const timer = setTimeout(() => {
      // Rejected before the stop, so the caller hears of the timeout and not of a run that was
      // ended early.
      late.reject(new Error(`vantrel-swarm ${args[0]} timed out after ${withinMs}ms`))
      void run.stop(0)
    }, withinMs)
    try {
      const { code, error } = await Promise.race([run.ended, late.promise])
      // The answer is read after the race, when the records up to the end of the run have replaced
      // one another.
      return { answer, code, error }
    } finally {
      // Otherwise the timer would outlive a finished run, keep the process awake and stop a run
      // that is already over.
      clearTimeout(timer)
    }
  }
}

interface Search {
  readonly query: string
  readonly offline?: boolean
  readonly syncIndex?: boolean
}

export interface Publication {
  readonly repoId: string
  readonly filePaths: readonly string[]
  readonly quant?: string
  readonly revision?: string
  readonly license?: string
  readonly direct?: boolean
  /**
   * Required, unlike the other switches, so each caller has to decide whether the submission is
   * real.
   */
  readonly dryRun: boolean
}

/**
 * Magnet links can carry tracker addresses with credentials in them, so they are redacted while
 * being read, before any caller sees them.
 */
const magnet = (value: unknown) => redactTrackerCredentials(text()(value))
const texts = { btih: text(), btmh: text() }

/**
 * The error is left out of the type because it comes from the run and not from this record.
 */
const readSearch = recordReader<Omit<DriftmarkSearchResult, 'error'>>({
  ok: flag(true),
  query: text(),
  onlineOutcome: text('ok'),
  offlineEntries: count,
  results: list(
    maybeRecord(
      recordReader<DriftmarkSearchResult['results'][number]>({
        ...texts,
        repoId: text(),
        sizeLabel: text(),
        seeders: count,
        magnet,
        webseed: text(),
        commit: text(),
        source: oneOf(['driftmark', 'offline_index', 'both'], 'driftmark'),
      }),
    ),
  ),
})

const readRepo = recordReader<Omit<DriftmarkRepoInfo, 'error'>>({
  ok: flag(),
  repoId: text(),
  revision: text(),
  btih: text(),
  magnet,
  webseed: text(),
  torrent: text(),
  seeders: count,
  leechers: count,
  files: list(maybeRecord(recordReader<DriftmarkRepoInfo['files'][number]>({ path: text(), sha256: text() }))),
})

/**
 * The path isn't read from the answer; the caller's own is put in afterwards.
 */
const readTorrent = recordReader<Omit<InspectedTorrent, 'torrentPath'>>({
  ...texts,
  ok: flag(),
  name: text(),
  edition: oneOf(['v2', 'hybrid', 'v1'], 'v2'),
  pieceLength: count,
  totalBytes: count,
  hasPieceLayers: flag(),
  files: list(
    maybeRecord(recordReader<InspectedTorrent['files'][number]>({ path: text(), bytes: count, piecesRoot: text() })),
  ),
})

/**
 * Also used on a record with just the repository and dryRun, to give a failed report its full
 * shape.
 */
const readReport = recordReader<Omit<SwarmPublishReport, 'error'>>({
  ...texts,
  ok: flag(),
  dryRun: flag(),
  submitted: flag(),
  listingStatus: text('ok'),
  repo: text(),
  revision: maybeText,
  license: maybeText,
  httpStatus: maybeNumber,
  challengedBlocks: maybeNumber,
  blockProofParts: maybeNumber,
  torrentPath: text(),
  torrentBytes: count,
  totalBytes: count,
  pieceLength: count,
  files: list(
    maybeRecord(
      recordReader<SwarmPublishReport['files'][number]>({
        path: text(),
        bytes: count,
        sha256: text(),
        piecesRoot: text(),
        leaf0Sha256: text(),
        merkleProofDepth: count,
        merkleProofVerified: flag(),
      }),
    ),
  ),
})
