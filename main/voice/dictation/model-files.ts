/*
 * Tells which model files are on disk and fetches those that lack. A download goes through a
 * model's files one after another: each comes into a part file, is checked against its digest
 * where one is given, and only then gets its final name. The state is worked out from file sizes
 * on each request and not remembered. Downloads are shared per model, and one abort signal ends
 * them all at closing.
 */
import { mkdir, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import type { DictationModelId } from '#shared/contracts/status.ts'
import type { DictationDownload, DictationModelState } from '#shared/ipc/calls/voice.ts'
import { repositoryFileUrl } from '../../models/catalogue/hugging-face.ts'
import { hashFileWithProgress } from '../../models/store/check-file.ts'
import { downloadRangeToPartFile } from '../../models/store/download-from-web.ts'
import { ModelDownloadError, ModelVerificationError } from '../../models/store/errors.ts'
import { type TranscribeModel, type TranscribeModelFile, transcribeModels } from './transcribe-models.ts'

const patience = { maxRetries: 5, retryDelayMs: 2000, progressIntervalMs: 250 }

type OnProgress = (progress: DictationDownload) => void

/** The files of the models that write down speech. */
export class TranscribeModelFiles {
  readonly #folder: string
  readonly #models: readonly TranscribeModel[]
  /**
   * Holds a download only while it runs, so one that failed can be started again.
   */
  readonly #downloads = new Map<DictationModelId, Promise<void>>()
  /**
   * Aborted once and never renewed, so after close() this object can't fetch any more.
   */
  readonly #closed = new AbortController()
  /** How far the download that told last is, while it runs. */
  progress: DictationDownload | null = null

  constructor(folder: string, models: readonly TranscribeModel[] = transcribeModels) {
    this.#folder = folder
    this.#models = models
  }

  folderOf(id: DictationModelId): string {
    return path.join(this.#folder, this.#modelOf(id).folderName)
  }

  list(): Promise<readonly DictationModelState[]> {
    return Promise.all(this.#models.map((model) => this.#stateOf(model)))
  }

  async isInstalled(id: DictationModelId): Promise<boolean> {
    return (await this.#stateOf(this.#modelOf(id))).installed
  }

  /** Fetches what a model lacks. Whoever asks for one that is coming waits for the same download. */
  download(id: DictationModelId, onProgress: OnProgress): Promise<void> {
    // The later caller's onProgress isn't used. It gets the same promise, and with it the same
    // failure.
    const running = this.#downloads.get(id)
    if (running) return running
    const download = this.#fetchMissing(this.#modelOf(id), (progress) => {
      this.progress = progress
      onProgress(progress)
    }).finally(() => {
      // Runs after success and failure alike, and never before the map is filled below, since a
      // finally callback doesn't run at once.
      this.#downloads.delete(id)
      // Two models can be coming at the same time. The progress is cleared only if it tells of
      // this one.
      if (this.progress?.modelId === id) this.progress = null
    })
    this.#downloads.set(id, download)
    return download
  }

  /** Ends all downloads. What has come of a file stays for the next time. */
  async close(): Promise<void> {
    this.#closed.abort(new Error('The program ends.'))
    // Waits for the aborted downloads to wind down. Their rejections are swallowed here, so
    // closing doesn't fail because of them.
    await Promise.allSettled(this.#downloads.values())
  }

  #modelOf(id: DictationModelId): TranscribeModel {
    // An id that isn't in the list gives the first model. The type of the list given by default
    // promises at least one.
    return this.#models.find((model) => model.id === id) ?? this.#models[0]!
  }

  async #stateOf(model: TranscribeModel): Promise<DictationModelState> {
    const { id, name, shortLabel, paramsLabel, expectedBytes, files, folderName } = model
    const modelDir = path.join(this.#folder, folderName)
    // Keeps the order of `files`, which the index in `installed` below relies on. Missing files
    // count as 0 bytes.
    const sizes = await Promise.all(files.map((file) => sizeOf(path.join(modelDir, file.path))))
    return {
      id,
      name,
      shortLabel,
      paramsLabel,
      expectedBytes,
      modelDir,
      installed: files.every(({ optional }, index) => optional || sizes[index]! > 0),
      bytesOnDisk: sizes.reduce((sum, size) => sum + size, 0),
    }
  }

  async #fetchMissing(model: TranscribeModel, onProgress: OnProgress): Promise<void> {
    for (const file of model.files) {
      const size = await sizeOf(path.join(this.folderOf(model.id), file.path))
      // A file without an expected size is kept at any length above 0. The weights are kept only
      // at exactly their size, otherwise they are fetched again.
      if (size > 0 && (file.expectedBytes === undefined || file.expectedBytes === size)) continue
      try {
        await this.#fetch(model, file, onProgress)
      } catch (error) {
        const isUnpublished = error instanceof ModelDownloadError && error.status === 404
        // Only a 404 for an optional file is passed over, and that file is asked for again at the
        // next download. Anything else ends the whole download.
        if (!(file.optional && isUnpublished)) throw error
      }
    }
  }

  async #fetch(model: TranscribeModel, file: TranscribeModelFile, onProgress: OnProgress): Promise<void> {
    const { id: variantId } = model
    const target = path.join(this.folderOf(variantId), file.path)
    // Lies beside the target, so the rename at the end stays within one folder.
    const partPath = `${target}.part`
    // Small files give no size of their own and are measured against the whole model. For nano
    // that is 912,147,414 bytes, so its config.json hardly moves the percentage.
    const totalBytes = file.expectedBytes ?? model.expectedBytes
    const { signal } = this.#closed
    // File paths may have folders of their own, such as alignment_tokenizer/tokenizer.json.
    await mkdir(path.dirname(target), { recursive: true })
    await downloadRangeToPartFile(
      {
        variantId,
        file: {
          fileName: file.path,
          path: target,
          partPath,
          downloadURL: repositoryFileUrl(model.repository, file.path),
          expectedBytes: 0, // whatever is published; its digest tells whether it is right
          sha256: file.sha256 ?? '',
        },
        lastByte: null,
        token: null,
        signal,
        // For the nano weights 456,073,707 bytes give 50 percent. The cap at 100 matters when more
        // bytes come than were expected.
        onProgress: ({ downloadedBytes: bytesDownloaded }) =>
          onProgress({
            modelId: variantId,
            fileName: file.path,
            bytesDownloaded,
            totalBytes,
            percent: Math.min(100, Math.round((bytesDownloaded / totalBytes) * 100)),
          }),
      },
      patience,
    )
    // Checked under the part name. A file that fails never gets the name by which #stateOf would
    // count it as installed.
    if (file.sha256) await checkDigest(variantId, partPath, file.sha256, signal)
    await rename(partPath, target)
  }
}

async function checkDigest(variantId: string, filePath: string, expectedSha256: string, signal: AbortSignal) {
  const { sha256: actualSha256 } = await hashFileWithProgress(filePath, { signal, intervalMs: 1000, onProgress() {} })
  if (actualSha256 === expectedSha256) return
  // Otherwise the next try would go on from the wrong bytes.
  await rm(filePath, { force: true })
  // Turns config.json.part into config.json for the message. Folders before the name are dropped.
  const fileName = path.basename(filePath, '.part')
  const message = `SHA-256 mismatch for ${fileName}: expected ${expectedSha256}, got ${actualSha256}`
  throw new ModelVerificationError({ variantId, filePath, expectedSha256, actualSha256, message })
}

/** 0 for what is no file. */
const sizeOf = (file: string): Promise<number> =>
  stat(file).then(
    (found) => (found.isFile() ? found.size : 0),
    () => 0,
  )
