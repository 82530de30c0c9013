import path from 'node:path'
import type { ModelInstallState } from '#shared/contracts/local-model.ts'
import { askedOnce } from '../../base/files/one-look.ts'
import { statsOf } from '../../base/files/stats-of.ts'
import type { ModelVariant } from '../catalogue/model-variant.ts'
import type { SwarmHelper } from '../swarm/helper-process.ts'
import { HuggingFaceTokens, type TokenSlot } from './hugging-face-tokens.ts'
import { StoreTransfers } from './model-transfers.ts'
import { type Catalogue, ModelPlaces, type StoredFile, type StoredModel } from './stored-model.ts'
import { readVerifiedManifest } from './verified-manifest.ts'

export interface ModelStoreOptions {
  readonly homeDir: string
  readonly env: NodeJS.ProcessEnv
  /** Where the person's Hugging Face token is kept. */
  readonly hfToken?: TokenSlot
  readonly getHfFirst?: () => boolean
  /** For downloads by the helper, in bytes a second. Default: none. */
  readonly getLimit?: () => number
  readonly swarmHelper?: SwarmHelper | null
  /** Whoever shares a file must let go of it before it is deleted. */
  readonly beforeDelete?: (paths: readonly string[]) => Promise<unknown>
  readonly catalogue?: Catalogue
  readonly retryDelayMs?: number
}

/** How far a variant or companion is on this computer. */
export interface StoredStatus {
  readonly state: ModelInstallState
  readonly installed: boolean
  readonly downloadedBytes: number
  readonly verifyPct: number
  readonly error: string | null
  /** Once the files were checked; in lower-case hexadecimal. */
  readonly sha256?: string
  /** What an imported file was called where it came from. */
  readonly sourceName?: string
}

const DRAFTER = 'duzeze-mtp'

/**
 * The models on this computer. Every answer is read from the files at that moment, so that what people or other programs put
 * there counts at once.
 */
export class QuorlixModelStore {
  readonly rootDir: string
  readonly transfers: StoreTransfers
  readonly #places: ModelPlaces

  constructor({ homeDir, env, catalogue, ...options }: ModelStoreOptions) {
    this.rootDir = path.join(homeDir, '.vantrel', 'models')
    this.#places = new ModelPlaces(this.rootDir, catalogue)
    this.transfers = new StoreTransfers(this.#places, {
      maxRetries: 3,
      progressIntervalMs: 250,
      retryDelayMs: options.retryDelayMs ?? 1000,
      tokens: new HuggingFaceTokens({ slot: options.hfToken, env, homeDir }),
      helper: options.swarmHelper ?? null,
      getHfFirst: () => options.getHfFirst?.() || /^(1|true)$/.test(env.VANTREL_HF_FIRST ?? ''),
      getLimit: options.getLimit ?? (() => -1),
      beforeDelete: options.beforeDelete,
      cacheDir: serverCacheDir(env, homeDir),
    })
  }

  get companionPath(): string {
    return this.#places.companion(DRAFTER).files[0]!.path
  }

  /** Fails for one that the catalogue doesn't have. */
  getVariant(id: string): ModelVariant {
    return this.#places.getVariant(id)
  }

  weightsPath({ id }: { readonly id: string }): string {
    return this.#places.variant(id).files[0]!.path
  }

  hasCompanionFile(): boolean {
    return sizeOf(this.companionPath) > 0
  }

  isInstalled(id: string): boolean {
    return isThere(this.#places.variant(id), this.#places)
  }

  getStatus(id: string): StoredStatus {
    const model = this.#places.variant(id)
    return this.#statusOf(model, isThere(model, this.#places))
  }

  /** One that works without a check counts as here. */
  getCompanionStatus(id: string): StoredStatus {
    const model = this.#places.companion(id)
    return this.#statusOf(model, sizeOf(model.files[0]!.path) > 0)
  }

  /** Files that were checked, or whose size says that they are whole. */
  listVerifiedFilePaths(): readonly string[] {
    const whole = this.#places.all.filter((model) => readVerifiedManifest(model) !== null || isRecognised(model))
    return [...new Set(whole.flatMap(({ files }) => files.map((file) => file.path)))]
  }

  /** Files that only belong to this person: what they have imported, and what its publisher gives to known people. */
  listPrivateFilePaths(): readonly string[] {
    const own = this.#places.all.filter(({ variant }) => variant?.isCustom || variant?.requiresHFToken)
    return own.flatMap(({ files }) => files.map((file) => file.path))
  }

  #statusOf(model: StoredModel, installed: boolean): StoredStatus {
    const { phase, verifyPct, error } = this.transfers.stateOf(model.id)
    const manifest = readVerifiedManifest(model)
    return {
      state: phase ?? (installed ? 'ready' : error ? 'error' : 'not_installed'),
      installed,
      error,
      downloadedBytes: manifest?.bytes ?? (installed ? model.expectedBytes : heldBytes(model)),
      verifyPct: phase ? verifyPct : installed ? 100 : 0,
      ...(manifest && { sha256: manifest.sha256, sourceName: manifest.source_name }),
    }
  }
}

/** An overlay needs its model, too. */
function isThere(model: StoredModel, places: ModelPlaces): boolean {
  const base = places.baseOf(model)
  return (readVerifiedManifest(model) !== null || isRecognised(model)) && (base === null || isThere(base, places))
}

/** Files that somebody else has put into a shared folder: nobody has checked them, but their size is right. */
const isRecognised = ({ files, isShared, manifestPath }: StoredModel) =>
  isShared && sizeOf(manifestPath) === 0 && files.every(isWhole)

const isWhole = ({ expectedBytes, path }: StoredFile) => expectedBytes > 0 && sizeOf(path) === expectedBytes

const heldBytes = ({ files }: StoredModel) =>
  files.reduce((sum, file) => sum + (isWhole(file) ? file.expectedBytes : sizeOf(file.partPath)), 0)

/** 0 for what is no file. */
const sizeOf = askedOnce((file: string): number => {
  const found = statsOf(file)
  return found?.isFile() ? found.size : 0
})

function serverCacheDir(env: NodeJS.ProcessEnv, homeDir: string): string {
  const { QWEN4_REPACK_CACHE_DIR, QWEN4_PREFIX_CACHE_DIR, QWEN4_CACHE_DIR } = env
  const chosen = [QWEN4_REPACK_CACHE_DIR, QWEN4_PREFIX_CACHE_DIR, QWEN4_CACHE_DIR].find((folder) => folder?.trim())
  return chosen?.trim() ?? path.join(homeDir, '.vantrel/cache/quorlix')
}
