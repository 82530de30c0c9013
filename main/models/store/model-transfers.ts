/*
 * Fetches, imports, checks and deletes the files of models, and tells listeners what has changed.
 * Downloads, checks and imports go through `#run`, which keeps the current one in `#work` and
 * refuses a second. A download hashes copies that lie in place, fetches the missing files as part
 * files, hashes and renames those, and at last writes the manifest by which the next call knows
 * that nothing is left to do. Stopping aborts the signal in `#work` and waits until the run has
 * settled. How a run ended stays in `#paused` and `#errors`, where `stateOf` finds it.
 */
import { mkdir, readdir, rename, rm, rmdir } from 'node:fs/promises'
import path from 'node:path'
import type { LocalModelDownloadView } from '#shared/contracts/local-model.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { statsOf } from '../../base/files/stats-of.ts'
import { TypedEventEmitter } from '../../base/typed-emitter.ts'
import { type HfGgufPreflightResult, probeHuggingFaceGguf } from '../gguf/probe-url.ts'
import { freeDiskBytes } from '../hardware/free-disk-bytes.ts'
import { hashFileWithProgress } from './check-file.ts'
import { fullDisk, refuseFullDisk } from './disk-space.ts'
import { lengthOf } from './download-from-web.ts'
import { ModelDownloadError, ModelManifestError, ModelVerificationError } from './errors.ts'
import { type FetchSettings, fetchModelFileToPart } from './fetch-model-file.ts'
import type { FetchProgress } from './file-fetch.ts'
import type { HuggingFaceTokens } from './hugging-face-tokens.ts'
import { findImportSlot } from './import-slot.ts'
import { findRepackCacheFiles } from './repack-cache.ts'
import type { ModelPlaces, StoredFile, StoredModel } from './stored-model.ts'
import { readVerifiedManifest, type VerifiedModelManifest, writeVerifiedManifest } from './verified-manifest.ts'
import { verifyModelFile } from './verify-model-file.ts'

export interface TransferOptions extends FetchSettings {
  readonly tokens: HuggingFaceTokens
  /** Whoever shares a file must let go of it before it is deleted. */
  readonly beforeDelete?: (paths: readonly string[]) => Promise<unknown>
  readonly cacheDir: string
}

/**
 * Apart from `damaged` these carry nothing: a listener reads `progress` or `stateOf` again.
 */
type TransferEvents = {
  progress: []
  'status-change': []
  'companion-change': []
  /** A check has found a file that isn't what it should be. */
  damaged: [file: string]
}

export type ModelDownloadProgress = Omit<LocalModelDownloadView, 'active' | 'pct' | 'variantId' | 'phase'> & {
  readonly variantId: string
}

/** What happens to a model's files just now. */
interface Work {
  readonly model: StoredModel
  readonly kind: 'download' | 'check' | 'import'
  /**
   * Its signal goes to the fetch and to the hashing, so one abort ends whichever runs.
   */
  readonly stop: AbortController
  phase: 'downloading' | 'verifying'
  /** Why the person has ended it. */
  ending?: 'paused' | 'canceled'
  /**
   * Null at the start and after a change of phase, until new figures come.
   */
  progress: ModelDownloadProgress | null
  /** Settles when nothing touches the files any more, and never fails. */
  settled: Promise<unknown>
}

export interface DeleteOptions {
  readonly isTurnActive: () => boolean
  /** Called before a file goes. */
  readonly stopServer: () => Promise<unknown>
}

/** Brings the files of models here, checks them and takes them away. One thing at a time. */
export class StoreTransfers extends TypedEventEmitter<TransferEvents> {
  readonly #places: ModelPlaces
  readonly #options: TransferOptions
  /**
   * Ids of paused downloads. The mark lives in memory and is gone after a restart; the part files
   * aren't.
   */
  readonly #paused = new Set<string>()
  /**
   * The last failure of a model, until a new run, a cancel or a deletion clears it. Being stopped
   * is no failure and isn't noted here.
   */
  readonly #errors = new Map<string, string>()
  #work: Work | null = null

  constructor(places: ModelPlaces, options: TransferOptions) {
    super()
    this.#places = places
    this.#options = options
  }

  isBusy(): boolean {
    return this.#work !== null
  }

  get progress(): ModelDownloadProgress | null {
    return this.#work?.progress ?? null
  }

  /** What is known of a model besides its files. */
  stateOf(id: string) {
    const work = this.#work?.model.id === id ? this.#work : null
    return {
      phase: work?.phase ?? (this.#paused.has(id) ? ('paused' as const) : null),
      verifyPct: work?.progress?.verifyPct ?? 0,
      error: this.#errors.get(id) ?? null,
    }
  }

  // Bringing files here

  async download(id: string): Promise<VerifiedModelManifest> {
    const model = this.#places.variant(id)
    // The first file's address speaks for all parts.
    if (model.variant?.isCustom || !model.files[0]!.downloadURL) {
      const message = `Variant "${id}" is not downloadable; import a local GGUF file instead.`
      throw new ModelManifestError({ variantId: id, message })
    }
    const base = this.#places.baseOf(model)
    // The base comes first and as a run of its own: when the overlay then fails, the base has its
    // manifest and needn't be fetched again.
    if (base) await this.#download(base)
    return this.#download(model)
  }

  downloadCompanion(id: string): Promise<VerifiedModelManifest> {
    return this.#download(this.#places.companion(id))
  }

  async #download(model: StoredModel): Promise<VerifiedModelManifest> {
    // A manifest that holds ends it here, before `#run`, so asking for a complete model works even
    // while other work goes on.
    const known = readVerifiedManifest(model)
    if (known) return known
    return this.#run(model, 'download', async (work) => {
      await mkdir(model.folder, { recursive: true })
      const there = await this.#checkThere(work)
      this.#enter(work, 'downloading')
      // Space is counted after the check, because copies that passed it need none.
      await this.#ensureSpace(model, there)
      let offset = 0
      for (const [index, file] of model.files.entries()) {
        // The offset also grows past files that were here: with parts of 4 and 6 GB and the first
        // in place, the second begins to count at 4 GB.
        if (there[index] === null) await this.#fetch(work, index, offset)
        offset += file.expectedBytes
      }
      this.#enter(work, 'verifying')
      const digests: string[] = []
      // Files from `#checkThere` bring their digest along and aren't read twice.
      for (const [index, digest] of there.entries()) digests.push(digest ?? (await this.#checkNew(work, index)))
      // Renaming waits until the digests have passed. If one part is bad, none of the new ones
      // takes its final place.
      for (const [index, file] of model.files.entries()) {
        if (there[index] === null) await rename(file.partPath, file.path)
      }
      return writeVerifiedManifest(model, digests)
    })
  }

  /** Digests of files that are here already, and null for those that have to come: a copy from elsewhere needn't come again. */
  async #checkThere(work: Work): Promise<(string | null)[]> {
    const { files } = work.model
    const digests: (string | null)[] = files.map(() => null)
    for (const [index, file] of files.entries()) {
      // The length is a cheap test before a large file is hashed. With an expected size of 0 there
      // is nothing to compare, and the file is fetched.
      if (file.expectedBytes === 0 || (await lengthOf(file.path)) !== file.expectedBytes) continue
      this.#enter(work, 'verifying')
      digests[index] = await this.#check(work, index, file.path).catch((error) => {
        // A stop also lands here and must be thrown on, or the download would continue as if the
        // copy were merely bad. After other errors null has the file fetched, and the rename
        // replaces the old copy.
        work.stop.signal.throwIfAborted()
        logNonFatalError('sidecars/store', error, file.path)
        return null
      })
    }
    return digests
  }

  /**
   * Counts what is still to come plus the headroom: with 10 GB expected, 4 GB in the part file and
   * 2 GB of headroom it asks for 8 GB. A part file longer than expected counts as 0, so it doesn't
   * lower the need of the others.
   */
  async #ensureSpace({ diskHeadroomBytes, files, id, name }: StoredModel, there: readonly (string | null)[]) {
    const missing = await Promise.all(
      files.map(async ({ expectedBytes, partPath }, index) =>
        there[index] === null ? Math.max(0, expectedBytes - (await lengthOf(partPath))) : 0,
      ),
    )
    const needed = missing.reduce((sum, bytes) => sum + bytes, diskHeadroomBytes)
    await refuseFullDisk(this.#places.rootDir, { id, name }, needed)
  }

  async #fetch(work: Work, index: number, offset: number): Promise<void> {
    const { model, stop } = work
    const { expectedBytes } = model
    // Turns the figures of one file into those of the model. With 1000 bytes in all, an offset of
    // 400, 100 fetched and 50 a second, 500 are left and the estimate is 10 seconds. Without a
    // size or a speed there is none.
    const onProgress = ({ downloadedBytes, bytesPerSec, ...ways }: FetchProgress) => {
      const done = offset + downloadedBytes
      const left = Math.max(0, expectedBytes - done)
      const etaSeconds = expectedBytes > 0 && bytesPerSec > 0 ? Math.ceil(left / bytesPerSec) : null
      this.#tell(work, { downloadedBytes: done, bytesPerSec, etaSeconds, verifyPct: 0, ...ways })
    }
    await fetchModelFileToPart({ model, index, signal: stop.signal, onProgress }, this.#options)
  }

  /**
   * Without a variant the file decides which one it becomes. `mayTake` hears that, and the name of a model
   * that was imported there before, which then goes. Null when it is to stay.
   */
  async importCustomModel(
    source: string,
    customVariantId?: string,
    mayTake: (variantId: string, replaced: string | undefined) => Promise<boolean> = async () => true,
  ): Promise<VerifiedModelManifest | null> {
    // Slot and consent are settled before `#run` takes the lock, so waiting for `mayTake` doesn't
    // hold up other work. `#run` can still refuse afterwards.
    const model = this.#places.variant(await findImportSlot(this.#places, source, customVariantId))
    const before = readVerifiedManifest(model)
    if (!(await mayTake(model.id, before?.source_name ?? before?.weights))) return null
    return this.#run(model, 'import', async (work) => {
      const [file] = model.files as readonly [StoredFile]
      const needed = (await lengthOf(source)) + model.diskHeadroomBytes
      await refuseFullDisk(model.folder, { id: model.id, name: path.basename(source) }, needed)
      await mkdir(model.folder, { recursive: true })
      try {
        // One pass both copies the source to the part file and hashes it. Until the rename, a
        // model imported before stays as it was.
        const { sha256 } = await hashFileWithProgress(
          source,
          this.#checking(work, 0, await lengthOf(source), file.partPath),
        )
        await rename(file.partPath, file.path)
        return await writeVerifiedManifest(model, [sha256], path.basename(source))
      } catch (error) {
        // An import begins from nothing each time, so half a copy is of no use. A stop comes
        // through here, too.
        await rm(file.partPath, { force: true })
        throw error
      }
    })
  }

  // Stopping

  /** What has come stays for the next download. A check or an import can't rest, and goes on. */
  async pause(): Promise<void> {
    if (this.#work?.kind === 'download') await this.#stop('paused')
  }

  /** For the end of the program: gives up what can't go on later. */
  close(): Promise<void> {
    return this.#stop(this.#work?.kind === 'download' ? 'paused' : 'canceled')
  }

  /** What has come goes, also of a download that doesn't run now. Without an id: of the one that does. */
  async cancel(id = this.#work?.model.id): Promise<void> {
    // Taken before `#stop`, since `#work` is null afterwards. Work on another model goes on, and
    // just this one's leftovers are removed.
    const work = this.#work?.model.id === id ? this.#work : null
    if (work) await this.#stop('canceled')
    const model = this.#places.all.find((known) => known.id === id)
    // For a check, stopping is enough: part files may come from an earlier download, and stay.
    if (!model || work?.kind === 'check') return
    this.#paused.delete(model.id)
    this.#errors.delete(model.id)
    await Promise.all(model.files.flatMap(leftoversOf).map((file) => rm(file, { force: true })))
    this.#hasChanged(model)
  }

  async #stop(ending: NonNullable<Work['ending']>): Promise<void> {
    const work = this.#work
    if (!work) return
    // The ending is set before the abort, for `#run` reads it to tell a stop from a failure. After
    // `settled` the caller may touch the files.
    work.ending = ending
    work.stop.abort()
    await work.settled
  }

  // Checking

  async verifyVariant(id: string): Promise<VerifiedModelManifest> {
    const model = this.#places.variant(id)
    const base = this.#places.baseOf(model)
    // A base whose manifest holds isn't hashed again; the model that was asked for is.
    if (base && !readVerifiedManifest(base)) await this.#verify(base, `Base checkpoint "${base.id}"`)
    return this.#verify(model)
  }

  verifyCompanion(id: string): Promise<VerifiedModelManifest> {
    return this.#verify(this.#places.companion(id))
  }

  /** `name` is what people read of a model that isn't there. */
  async #verify(model: StoredModel, name?: string): Promise<VerifiedModelManifest> {
    // Looked at before `#run`, so a missing file neither takes the lock nor leaves an entry in
    // `#errors`.
    for (const { fileName, path } of model.files) {
      const found = statsOf(path)
      if (found?.isFile() && found.size > 0) continue
      const file = `${kindOfFile(model)} "${fileName}"`
      const message = found ? `${file} is missing or empty.` : `${name ?? file} is not downloaded yet.`
      throw new ModelVerificationError({ variantId: model.id, filePath: path, message })
    }
    return this.#run(model, 'check', async (work) => {
      try {
        const digests: string[] = []
        for (const [index, file] of model.files.entries()) digests.push(await this.#check(work, index, file.path))
        // Comparing must come before writing: the new manifest replaces the digests that
        // `refuseDamaged` compares with.
        refuseDamaged(model, digests)
        return await writeVerifiedManifest(model, digests)
      } catch (error) {
        if (error instanceof ModelVerificationError && error.filePath) this.emit('damaged', error.filePath)
        throw error
      }
    })
  }

  /** One bar runs over all files. */
  async #check(work: Work, index: number, file: string): Promise<string> {
    // The bar begins where the files before this one end. Without an expected size the file's own
    // length is the whole.
    const { expectedBytes, files } = work.model
    const offset = files.slice(0, index).reduce((sum, before) => sum + before.expectedBytes, 0)
    return verifyModelFile(
      work.model,
      index,
      file,
      this.#checking(work, offset, expectedBytes || (await lengthOf(file))),
    )
  }

  /** What came and isn't right is deleted, so that the next download doesn't build on it. */
  #checkNew(work: Work, index: number): Promise<string> {
    const { partPath } = work.model.files[index]!
    // Other errors leave the part file, so that the next download can go on from it.
    return this.#check(work, index, partPath).catch(async (error) => {
      if (error instanceof ModelVerificationError) await rm(partPath, { force: true })
      throw error
    })
  }

  /**
   * With an offset of 4, 3 bytes read and 10 in all it tells 70 percent. The cap at 100 is for
   * files longer than expected; a total of 0 counts as done instead of being divided by.
   */
  #checking(work: Work, offset: number, totalBytes: number, copyTo?: string) {
    return {
      copyTo,
      signal: work.stop.signal,
      intervalMs: this.#options.progressIntervalMs,
      onProgress: (bytes: number) => {
        const downloadedBytes = offset + bytes
        const verifyPct = totalBytes > 0 ? Math.min(100, Math.round((downloadedBytes / totalBytes) * 100)) : 100
        this.#tell(work, { downloadedBytes, totalBytes, bytesPerSec: 0, etaSeconds: null, verifyPct })
      },
    }
  }

  // Taking files away

  async deleteVariant(id: string, options: DeleteOptions): Promise<void> {
    const model = this.#places.variant(id)
    if (options.isTurnActive()) throw new Error('Cannot delete local model while an inference turn is active.')
    // The caches are looked up before `#delete` runs: their names can depend on the digest in the
    // manifest, which goes with the files.
    await this.#delete(model, options, await findRepackCacheFiles(model, this.#options.cacheDir))
  }

  async deleteCompanion(id: string, options: DeleteOptions): Promise<void> {
    const model = this.#places.companion(id)
    if (options.isTurnActive()) throw new Error(`Cannot remove ${model.name} while an inference turn is active.`)
    await this.#delete(model, options)
  }

  async #delete(model: StoredModel, { stopServer }: DeleteOptions, caches: readonly string[] = []) {
    const { files, folder, id, manifestPath } = model
    const busy = this.#work?.model
    // A base can't go while its overlay is being worked on, either. Work on an unrelated model
    // doesn't hinder.
    if (busy && (busy.id === id || this.#places.baseOf(busy)?.id === id)) {
      throw new Error(`Cannot delete "${id}" while a download or verification is in progress.`)
    }
    // Those who hold the files let go first. If one of these calls fails, nothing has been deleted
    // yet.
    await stopServer()
    await this.#options.beforeDelete?.(files.map((file) => file.path))
    const all = [...files.flatMap((file) => [file.path, ...leftoversOf(file)]), ...caches, manifestPath]
    await Promise.all(all.map((file) => rm(file, { force: true })))
    // Whatever else lies in the folder keeps it. A folder that can't be read is left alone.
    const others = await readdir(folder).catch(() => null)
    if (others?.length === 0) await rmdir(folder)
    this.#paused.delete(id)
    this.#errors.delete(id)
    this.#hasChanged(model)
  }

  // Hugging Face

  async preflightHuggingFaceUrl(
    url: string,
    options: { readonly supportedArchitectures: readonly string[] },
  ): Promise<HfGgufPreflightResult> {
    const freeBytes = await freeDiskBytes(this.#places.rootDir)
    return probeHuggingFaceGguf(url, { ...options, hfToken: this.#options.tokens.token, freeDiskBytes: freeBytes })
  }

  setHFToken(token: string): void {
    this.#options.tokens.save(token)
  }

  clearHFToken(): void {
    this.#options.tokens.clear()
  }

  get hasHFToken(): boolean {
    return this.hfToken !== null
  }

  get hfToken(): string | null {
    return this.#options.tokens.token
  }

  // How work runs

  async #run<Result>(model: StoredModel, kind: Work['kind'], act: (work: Work) => Promise<Result>): Promise<Result> {
    // There is no await between this look and setting `#work`, so of two callers at the same time
    // one is refused.
    if (this.#work) throw new ModelDownloadError({ variantId: model.id, message: busyText(kind, model, this.#work) })
    const { promise: settled, resolve: settle } = Promise.withResolvers<void>()
    const phase = kind === 'download' ? 'downloading' : 'verifying'
    const work: Work = { model, kind, phase, settled, stop: new AbortController(), progress: null }
    this.#work = work
    this.#paused.delete(model.id)
    this.#errors.delete(model.id)
    try {
      this.#hasChanged(model)
      return await act(work)
    } catch (cause) {
      // It may have come to its end just before.
      if (work.ending) {
        // Marked here and not in `#stop`: a download that was just finished returns normally and
        // must not appear as paused.
        if (work.ending === 'paused') this.#paused.add(model.id)
        const message = `Download ${work.ending} for "${model.id}".`
        throw new ModelDownloadError({ variantId: model.id, message, cause })
      }
      // Something else can fill the disk after the space was checked, so writing may still fail
      // for want of it.
      const error = (cause as NodeJS.ErrnoException).code === 'ENOSPC' ? fullDisk(model) : cause
      this.#errors.set(model.id, messageOf(error))
      throw error
    } finally {
      // The order counts: whoever waits for `settled` finds the lock free, and listeners to the
      // last event see the final state.
      this.#work = null
      settle()
      this.#hasChanged(model)
    }
  }

  #enter(work: Work, phase: Work['phase']) {
    // A download starts out as 'downloading', so entering that phase does nothing unless a copy
    // was checked first.
    if (work.phase === phase) return
    work.phase = phase
    work.progress = null
    this.#hasChanged(work.model)
  }

  #tell(
    work: Work,
    progress: Omit<ModelDownloadProgress, 'variantId' | 'totalBytes'> & { readonly totalBytes?: number },
  ) {
    const { expectedBytes, id } = work.model
    // A `totalBytes` that is handed in wins over the model's own, which matters where that is 0.
    work.progress = { totalBytes: expectedBytes, ...progress, variantId: id }
    this.emit('progress')
  }

  #hasChanged({ variant }: StoredModel) {
    this.emit(variant ? 'status-change' : 'companion-change')
  }
}

/** Whoever saves a file anew means it. Where it looks untouched, other bytes than before are a fault of the disk. */
function refuseDamaged(model: StoredModel, digests: readonly string[]) {
  // A file that was saved anew has another time or size, so its manifest no longer holds and there
  // is nothing to compare.
  const noted = readVerifiedManifest(model)
  if (!noted) return
  // A model in one file has no `shards`; its digest stands at the top.
  const checked = noted.shards ?? [{ fileName: noted.source_name ?? noted.weights, sha256: noted.sha256 }]
  for (const [index, { fileName, sha256: expectedSha256 }] of checked.entries()) {
    const actualSha256 = digests[index]
    if (actualSha256 === expectedSha256) continue
    const message = `${fileName} is damaged: it isn't what it was. Import or download it again.`
    const filePath = model.files[index]!.path
    throw new ModelVerificationError({ variantId: model.id, filePath, expectedSha256, actualSha256, message })
  }
}

function kindOfFile({ files, variant }: StoredModel): string {
  if (!variant) return 'Companion file'
  return files.length > 1 ? 'Model shard' : 'Model weights file'
}

/**
 * A refused download names the model that is being worked on; the other two say what was asked
 * for.
 */
function busyText(kind: Work['kind'], { name, variant }: StoredModel, { model }: Work): string {
  if (kind === 'download') return `A download is already in progress for "${model.id}".`
  const wish = kind === 'import' ? 'import a custom model' : `verify ${variant ? 'local model' : name}`
  return `Cannot ${wish} while another download or verification is active.`
}

/** The helper keeps pieces that came early beside the part file. */
const leftoversOf = ({ partPath }: StoredFile) => [partPath, `${partPath}.state.json`]
