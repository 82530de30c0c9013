/*
 * Answers from the disk whether the files of a catalogue model, or of a companion beside it, are
 * present, and where they belong. An id is looked up in the catalogue, its folder is derived under
 * the root, the files there are measured by size, and the outcome becomes a status. No outcome is
 * kept, so each question sees the folder as it is at that moment. An id that the catalogue doesn't
 * know throws.
 */
import { statSync } from 'node:fs'
import path from 'node:path'
import { findModelCompanion, findModelVariant, resolveOverlayBaseVariant } from '../../models/catalogue/catalogue.ts'
import type { ModelFile, ModelVariant } from '../../models/catalogue/model-variant.ts'
import type { FileStatus, WeightStore } from './weight-store.ts'

const drafterId = 'duzeze-mtp'

/** Tells which files of the catalogue lie in the model folder. Who wants one puts it there. */
export class ModelFolder implements WeightStore {
  readonly rootDir: string
  readonly companionPath: string

  constructor(rootDir: string) {
    this.rootDir = rootDir
    // Must follow the line above, since the path is built from rootDir. It also makes the
    // constructor throw when the catalogue has no such companion.
    this.companionPath = this.#companionPath(drafterId)
  }

  getVariant(id: string): ModelVariant {
    const variant = findModelVariant(id)
    if (!variant) throw new Error(`Unknown Quorlix model variant: "${id}"`)
    return variant
  }

  weightsPath({ id }: { readonly id: string }): string {
    const variant = this.getVariant(id)
    return path.join(this.#folderOf(variant), variant.fileName)
  }

  isInstalled(id: string): boolean {
    const variant = this.getVariant(id)
    const base = resolveOverlayBaseVariant(variant)
    // An overlay is of no use without its base, so both must be whole. When the variant is its own
    // base, the second check is skipped, as it would measure the same files again.
    return this.#hasFiles(variant) && (base === variant || this.#hasFiles(base))
  }

  hasCompanionFile(): boolean {
    return this.getCompanionStatus(drafterId).installed
  }

  getStatus(id: string): FileStatus {
    return statusOf(this.isInstalled(id), this.getVariant(id))
  }

  getCompanionStatus(id: string): FileStatus {
    return statusOf(isWhole(this.#companionPath(id), this.#companion(id)), this.#companion(id))
  }

  #hasFiles(variant: ModelVariant): boolean {
    const folder = this.#folderOf(variant)
    // One short or missing shard makes the whole variant count as absent. A variant without shards
    // is checked as a single file.
    return (variant.shards ?? [variant]).every((file) => isWhole(path.join(folder, file.fileName), file))
  }

  #folderOf({ id, installDirName = id }: { readonly id: string; readonly installDirName?: string }) {
    return path.join(this.rootDir, installDirName)
  }

  #companion(id: string) {
    const companion = findModelCompanion(id)
    if (!companion) throw new Error(`Unknown Quorlix companion file: "${id}"`)
    return companion
  }

  /** Beside the model that it belongs to. */
  #companionPath(id: string) {
    const { baseVariantId, fileName, installDirName } = this.#companion(id)
    // The base model's id is passed as the id, so its folder is the default; an installDirName of
    // the companion takes precedence.
    return path.join(this.#folderOf({ id: baseVariantId, installDirName }), fileName)
  }
}

/** A file that is still being copied is smaller. Of a file that people bring themselves no size is known. */
function isWhole(file: string, { expectedBytes }: Pick<ModelFile, 'expectedBytes'>): boolean {
  const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0
  // A missing file counts as size 0 and fails. With expectedBytes 1000, a file of 600 bytes fails
  // and one of 1000 passes; with expectedBytes 0, a file of 600 passes. Contents aren't compared.
  return size > 0 && (expectedBytes === 0 || size === expectedBytes)
}

/**
 * Knows no partial progress: a half-copied file shows 0 bytes, not its present size.
 */
const statusOf = (installed: boolean, { expectedBytes }: Pick<ModelFile, 'expectedBytes'>): FileStatus => ({
  state: installed ? 'ready' : 'not_installed',
  installed,
  downloadedBytes: installed ? expectedBytes : 0,
  verifyPct: installed ? 100 : 0,
  error: null,
})
