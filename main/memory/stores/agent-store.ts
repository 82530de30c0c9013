/*
 * Keeps a folder of files and an index of their sizes, etags and secrets in step, within a quota
 * for the total. writeFile goes from the store to the disk, reconcileDiskMutation from the disk to
 * the index, and both record a file through #put. For these two, bad names, conflicts and a full
 * store come back as values with ok false, while other failures, such as a disk error during a
 * write, are thrown. openAgentStore can first fill a new store with the files of another one.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { cp, readdir, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { writeFileAtomicSync } from '../../base/files/atomic-file.ts'
import { runInThread } from '../../base/thread.ts'
import { describeContent, describeFile, type StoreContent } from './store-content.ts'
import { type StoreFileRecord, StoreFullError, StoreIndex } from './store-index.ts'

export interface AgentStorePlace {
  readonly storeRoot: string
  /** 100 MiB if not given. */
  readonly quotaBytes?: number
  /** The folder of another store, whose files a new one begins with. */
  readonly beginsAs?: string
}

export type StoreWrite =
  | {
      readonly ok: true
      readonly relPath: string
      readonly absPath: string
      readonly sizeBytes: number
      /** Of all files, after this one. */
      readonly liveBytes: number
      readonly etag: string
      /**
       * The kind of secret found, or null. It doesn't stop the write, but it keeps the file out of
       * the upload.
       */
      readonly syncBlockedSecret: string | null
    }
  | StoreRefusal

export type StoreRefusal =
  | { readonly ok: false; readonly reason: 'invalid_path'; readonly message: string }
  | { readonly ok: false; readonly reason: 'etag_conflict'; readonly message: string; readonly currentEtag?: string }
  | {
      readonly ok: false
      readonly reason: 'quota_exceeded'
      readonly message: string
      readonly liveBytes: number
      readonly quotaBytes: number
    }

/** What may leave this computer, and what may not. */
export interface CloudSyncBatch {
  readonly uploadable: readonly (Omit<StoreFileRecord, 'syncBlockedSecret' | 'updatedAt'> & {
    readonly absPath: string
  })[]
  readonly blockedSecrets: readonly { readonly relPath: string; readonly secretKind: string }[]
}

const mebibyte = 2 ** 20
const usualQuota = 100 * mebibyte
/**
 * A smaller quota is raised to this: 10 becomes 1,024.
 */
const smallestQuota = 1024
/** Larger files are read in a thread: looking for secrets takes long. */
const largestReadHere = mebibyte / 4

const inThread = runInThread<typeof import('./store-content.ts')>(new URL('./store-content.ts', import.meta.url))

/**
 * A folder of ordinary files that agents keep between turns. They write them with their usual tools; the store learns of it
 * afterwards, and sees to it that all files together stay within its quota. Open it for one or two operations, then close it.
 */
export class AgentStore {
  readonly storeRoot: string
  readonly filesDir: string
  readonly quotaBytes: number
  readonly #index: StoreIndex

  constructor({ storeRoot, quotaBytes = usualQuota }: AgentStorePlace) {
    // Made absolute once, so that a later change of the working directory doesn't move the store.
    this.storeRoot = path.resolve(storeRoot)
    this.filesDir = path.join(this.storeRoot, 'files')
    this.quotaBytes = Math.max(smallestQuota, quotaBytes)
    mkdirSync(this.filesDir, { recursive: true, mode: 0o700 })
    // The index lies beside the files folder, not in it, so that agents listing their files don't
    // come across it.
    this.#index = new StoreIndex(path.join(this.storeRoot, '.sync', 'index.sqlite'), this.quotaBytes)
  }

  async close(): Promise<void> {
    this.#index.close()
  }

  async getLiveBytes(): Promise<number> {
    return this.#index.getLiveBytes()
  }

  async getFileRecord(relPath: string): Promise<StoreFileRecord | null> {
    // Unlike writeFile, this throws for an invalid name.
    return this.#index.getFile(normalizeStoreRelPath(relPath))
  }

  async checkQuotaForWrite(relPath: string, size: number) {
    const known = this.#index.getFile(normalizeStoreRelPath(relPath))
    // A file that is replaced gives back its old size first: with 1,000 bytes in all, 600 of them
    // in this file, a new size of 700 makes 1,100. The answer reserves nothing, so a later write
    // can still meet a full store.
    const projectedBytes = Math.max(0, this.#index.getLiveBytes() - (known?.sizeBytes ?? 0) + size)
    return { allowed: projectedBytes <= this.quotaBytes, projectedBytes, quotaBytes: this.quotaBytes }
  }

  /** With a base, only if the file is still in that state; null: only if there is none. */
  async writeFile(file: {
    readonly relPath: string
    readonly content: string
    readonly baseEtag?: string | null
  }): Promise<StoreWrite> {
    const relPath = tryNormalize(file.relPath)
    // Anything but a string is the refusal itself, ready to be returned.
    if (typeof relPath !== 'string') return relPath
    const { content, baseEtag } = file
    // A file without a record counts as null, so a null base fits only a name that the index
    // doesn't know. An undefined base skips the comparison and overwrites whatever is there.
    const current = this.#index.getFile(relPath)?.etag ?? null
    if (baseEtag !== undefined && baseEtag !== current) {
      const message = `Concurrent edit conflict on personal store file '${relPath}': expected base_etag=${baseEtag}, found current etag=${current}. Re-read '${relPath}' and merge changes before writing.`
      return { ok: false, reason: 'etag_conflict', message, ...(current !== null && { currentEtag: current }) }
    }
    // The quota counts bytes, not characters: 'é' takes two.
    const bytes = Buffer.from(content)
    const refusal = `Refused: write to '${relPath}' (${grouped(bytes.length)} bytes) exceeds store quota (${grouped(this.quotaBytes)} bytes). Delete obsolete store files first.`
    // Handed on instead of being called here, so that the index runs it while recording the file.
    // If the disk refuses the write, no record remains.
    const write = () => writeFileAtomicSync(path.join(this.filesDir, relPath), bytes)
    return this.#put(relPath, describeContent(bytes), refusal, baseEtag, write)
  }

  /** Learns of a file that a tool has written, changed or deleted. A new one for which there is no room is removed. */
  async reconcileDiskMutation(absPath: string): Promise<Exclude<StoreWrite, { readonly reason: 'etag_conflict' }>> {
    // A path beside the files folder, such as the index, becomes '../.sync/index.sqlite' and is
    // refused before anything is touched.
    const relPath = tryNormalize(path.relative(this.filesDir, path.resolve(absPath)))
    if (typeof relPath !== 'string') return relPath
    const file = path.join(this.filesDir, relPath)
    const size = (await stat(file).catch(() => undefined))?.size
    // A file that is gone is no failure: its record is dropped, and the answer is a success with
    // size 0 and the etag of empty content.
    if (size === undefined) {
      this.#index.removeFile(relPath)
      return this.#written(relPath, describeContent(Buffer.alloc(0)))
    }
    const refusal = `Refused: store file '${relPath}' (${grouped(size)} bytes) exceeds ${this.quotaBytes / mebibyte} MiB store quota.`
    // The size is compared before the content is read, so a file that is far too large costs no
    // reading. #put can still refuse if the room has gone in the meantime.
    const { allowed } = await this.checkQuotaForWrite(relPath, size)
    const written = allowed ? this.#put(relPath, await readContent(file, size), refusal) : this.#full(refusal)
    // Only a file without a record is deleted. A known one that has outgrown the quota stays on
    // the disk with its old record: grown from 1,000 to 1,100 bytes under a quota of 1,024, it
    // still counts as 1,000.
    if (!written.ok && !this.#index.getFile(relPath)) this.#removeFromDisk(relPath, 'reconcile-quota-remove')
    return written
  }

  /** Whether the store knew it. */
  async deleteFile(relPath: string): Promise<boolean> {
    const name = normalizeStoreRelPath(relPath)
    // The answer comes from the index alone. If the disk then fails to delete the file, that is
    // logged, and the record is gone all the same.
    const wasKnown = this.#index.removeFile(name)
    this.#removeFromDisk(name, 'delete-file-remove')
    return wasKnown
  }

  async prepareCloudSyncBatch(): Promise<CloudSyncBatch> {
    const uploadable: CloudSyncBatch['uploadable'][number][] = []
    const blockedSecrets: CloudSyncBatch['blockedSecrets'][number][] = []
    // A secret that is already recorded blocks the file without another read; the others are read
    // again.
    for (const { syncBlockedSecret, updatedAt: _, ...record } of this.#index.listFiles()) {
      const absPath = path.join(this.filesDir, record.relPath)
      // It may have changed since.
      const secretKind = syncBlockedSecret ?? (await secretIn(absPath))
      if (secretKind === null) uploadable.push({ ...record, absPath })
      else blockedSecrets.push({ relPath: record.relPath, secretKind })
    }
    return { uploadable, blockedSecrets }
  }

  /** Marks the store as needed, for six hours if not said otherwise. */
  async acquirePin(holder: string, leaseMs?: number): Promise<void> {
    // The holder's name is what releasePin needs later to end the pin early.
    this.#index.acquirePin(holder, leaseMs)
  }

  async releasePin(holder: string): Promise<void> {
    this.#index.releasePin(holder)
  }

  async hasActivePin(now?: number): Promise<boolean> {
    return this.#index.hasActivePin(now)
  }

  /**
   * Turns only StoreFullError into a refusal. Whatever else goes wrong, also in the given write,
   * reaches the caller as an error.
   */
  #put(relPath: string, content: StoreContent, refusal: string, baseEtag?: string | null, write?: () => void) {
    try {
      this.#index.putFile(relPath, content, baseEtag, write)
      return this.#written(relPath, content)
    } catch (error) {
      if (error instanceof StoreFullError) return this.#full(refusal)
      throw error
    }
  }

  #written(relPath: string, { sizeBytes, etag, secret }: StoreContent) {
    const absPath = path.join(this.filesDir, relPath)
    // Read after the index has changed, so the total already includes this file, or no longer
    // includes a deleted one.
    const liveBytes = this.#index.getLiveBytes()
    return { ok: true as const, relPath, absPath, sizeBytes, liveBytes, etag, syncBlockedSecret: secret }
  }

  #full(message: string) {
    const [liveBytes, quotaBytes] = [this.#index.getLiveBytes(), this.quotaBytes]
    return { ok: false as const, reason: 'quota_exceeded' as const, message, liveBytes, quotaBytes }
  }

  #removeFromDisk(relPath: string, context: string): void {
    try {
      // With force a missing file is no error. Other failures are only logged, so they don't
      // replace the caller's own result.
      rmSync(path.join(this.filesDir, relPath), { force: true })
    } catch (error) {
      logNonFatalError('agentStores', error, context)
    }
  }
}

export async function openAgentStore(place: AgentStorePlace): Promise<AgentStore> {
  const { beginsAs, storeRoot } = place
  // Copies only if nothing stands at the place yet, so a store that has gone its own way isn't
  // overwritten when it is opened again.
  if (beginsAs && !existsSync(storeRoot) && existsSync(path.join(beginsAs, 'files'))) await copyStore(beginsAs, place)
  return new AgentStore(place)
}

/** Made beside its place: a store is there as a whole, or not at all. */
async function copyStore(from: string, { storeRoot, quotaBytes }: AgentStorePlace): Promise<void> {
  // A sibling of the final place, so that the rename stays within one file system. The random part
  // keeps two copies begun at the same time apart.
  const begun = `${storeRoot}.new-${randomUUID()}`
  try {
    const copy = new AgentStore({ storeRoot: begun, quotaBytes })
    try {
      // Only the files are taken over, not the other store's index. The loop below builds a new
      // one by reporting each regular file, under the new store's quota: a file without room is
      // removed from the copy.
      await cp(path.join(from, 'files'), copy.filesDir, { recursive: true, verbatimSymlinks: true })
      const entries = await readdir(copy.filesDir, { recursive: true, withFileTypes: true })
      for (const entry of entries.filter((entry) => entry.isFile())) {
        await copy.reconcileDiskMutation(path.join(entry.parentPath, entry.name))
      }
    } finally {
      // Closed before the rename, so that the index database isn't open while its folder moves.
      await copy.close()
    }
    // Fails if another call has already put a filled store there. The copy is then removed, the
    // error is dropped, and openAgentStore opens the store that it finds.
    await rename(begun, storeRoot)
  } catch (error) {
    await rm(begun, { recursive: true, force: true })
    // Another conversation was quicker.
    if (!existsSync(storeRoot)) throw error
  }
}

/** The name of a file in a store. Fails for one that leads out of it, or to the store's own notes. */
function normalizeStoreRelPath(given: string): string {
  // '\notes\a' becomes '/notes/a' and then 'notes/a', so both kinds of slashes lead to the same
  // record.
  const relPath = given.replaceAll('\\', '/').replace(/^\/+/, '').trim()
  if (!relPath || relPath.includes('\0')) throw new Error(`Invalid store relative path: ${JSON.stringify(given)}`)
  // The empty segment covers 'a//b' and 'a/'. The name .sync is refused at any depth, so
  // 'x/.sync/y' fails as well.
  if (relPath.split('/').some((segment) => ['', '.', '..', '.sync'].includes(segment))) {
    throw new Error(`Store relative path escapes or targets reserved segment: ${given}`)
  }
  return relPath
}

function tryNormalize(given: string) {
  try {
    return normalizeStoreRelPath(given)
  } catch (error) {
    return { ok: false as const, reason: 'invalid_path' as const, message: messageOf(error) }
  }
}

/**
 * 262,144 bytes are still read here, one more goes to the thread.
 */
const readContent = async (file: string, size: number): Promise<StoreContent> =>
  size > largestReadHere ? inThread('describeFile', [file]) : describeFile(file)

async function secretIn(file: string): Promise<string | null> {
  if (!existsSync(file)) return null
  try {
    return (await readContent(file, (await stat(file)).size)).secret
  } catch (error) {
    logNonFatalError('agentStores', error, 'prepare-cloud-sync-read')
    // This counts as a kind of secret, so a file that couldn't be looked at is held back from the
    // upload.
    return 'unreadable_file'
  }
}

/**
 * Made once, as building a formatter costs far more than using it. It writes 2000 as '2,000',
 * whatever the computer's language.
 */
const groups = new Intl.NumberFormat('en-US')
const grouped = (size: number) => groups.format(size)
