/*
 * Keeps the result of a check on disk, so that a model needn't be hashed again to know that it is
 * whole. Writing takes size and time of the files and stores them with their digests. Reading
 * compares these notes with the files as they are now and with the catalogue's digests, and gives
 * null when something doesn't fit. It hashes nothing itself.
 */
import { readFileSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { writeFileAtomic } from '../../base/files/atomic-file.ts'
import { askedOnce } from '../../base/files/one-look.ts'
import { statsOf } from '../../base/files/stats-of.ts'
import { inspectGgufFile } from '../gguf/inspect-file.ts'
import type { StoredFile, StoredModel } from './stored-model.ts'

/** Stands beside files that were checked. It holds as long as nobody touches them. Times are whole seconds. */
export interface VerifiedModelManifest {
  readonly bytes: number
  readonly gguf_meta?: GgufManifestMeta
  /** How often a token runs through the layers. */
  readonly loops: number
  readonly model_id: string
  /** Of a model in parts these are the first one's. */
  readonly mtime: number
  readonly sha256: string
  readonly shards?: readonly CheckedFile[]
  /** What an imported file was called where it came from. */
  readonly source_name?: string
  readonly verified: true
  readonly verified_at: number
  readonly weights: string
}

interface CheckedFile {
  readonly fileName: string
  readonly bytes: number
  readonly sha256: string
  readonly mtime: number
}

interface GgufManifestMeta {
  readonly architecture: string | null
  readonly quantization: string | null
  readonly block_count: number | null
  readonly context_length: number | null
  readonly template_sha256: string | null
}

/** Null when the files are missing, have changed since, or never were checked. */
export function readVerifiedManifest(model: StoredModel): VerifiedModelManifest | null {
  const older = path.join(model.folder, 'manifest.json')
  // The older name can hold the manifest of another model in the same folder, so `model_id`
  // decides. The first manifest that names this model settles it, even when it no longer holds.
  // The set keeps one path from being read twice.
  for (const file of new Set([model.manifestPath, ...(model.variant ? [older] : [])])) {
    const found = readRecord(file)
    if (found?.model_id === model.id) return trusted(found, model)
  }
  return null
}

const readRecord = askedOnce((file: string) => {
  try {
    return recordOf(JSON.parse(readFileSync(file, 'utf8')))
  } catch (error) {
    // A missing manifest is normal and stays silent. One that can't be read or parsed is logged,
    // and then counts as missing, too.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') logNonFatalError('sidecars/storeIo', error, file)
  }
})

function trusted(found: Record<string, unknown>, model: StoredModel): VerifiedModelManifest | null {
  const { files, id } = model
  // A single file has its facts at the top of the manifest, so the manifest itself serves as its
  // one entry.
  const shards = files.length > 1 ? listOf(found.shards, recordOf) : [{ ...found, fileName: found.weights }]
  const checked = files.map((file, index) => trustedFile(shards[index], file))
  // The number of entries must fit as well, or a surplus one would go unseen.
  if (found.verified !== true || shards.length !== files.length || !checked.every((file) => file !== null)) return null
  const bytes = checked.reduce((sum, file) => sum + file.bytes, 0)
  if (bytes !== found.bytes || found.weights !== files[0]!.fileName) return null
  // The result is built from values that were checked. `loops` and `verified_at` have fallbacks,
  // so a manifest without them still holds.
  const { mtime, sha256 } = checked[0]!
  return {
    bytes,
    mtime,
    sha256,
    model_id: id,
    verified: true,
    weights: files[0]!.fileName,
    ...(recordOf(found.gguf_meta) && { gguf_meta: readMeta(found.gguf_meta) }),
    loops: numberOf(found.loops) ?? loopsOf(model),
    ...(checked.length > 1 && { shards: checked }),
    ...(textOf(found.source_name) && { source_name: textOf(found.source_name) }),
    verified_at: numberOf(found.verified_at) ?? mtime,
  }
}

function trustedFile(told: Record<string, unknown> | undefined, file: StoredFile): CheckedFile | null {
  const { fileName, bytes, mtime } = told ?? {}
  const sha256 = textOf(told?.sha256)?.toLowerCase()
  // Where the catalogue has a digest, the noted one must equal it, so a new digest there makes an
  // old manifest void. Where it has none, the noted one is taken as it is.
  const isExpected = sha256 && (!file.sha256 || file.sha256.toLowerCase() === sha256)
  if (fileName !== file.fileName || !isExpected) return null
  const found = statsOf(file.path)
  // The file's time is cut to seconds as it was when noted: 5900 ms gives 5. Comparing
  // milliseconds would never fit.
  if (!found || found.size !== bytes || secondsOf(found.mtimeMs) !== mtime) return null
  return { fileName: file.fileName, bytes: found.size, sha256, mtime: secondsOf(found.mtimeMs) }
}

function readMeta(value: unknown): GgufManifestMeta {
  const meta = recordOf(value)
  return {
    architecture: textOf(meta?.architecture) ?? null,
    quantization: textOf(meta?.quantization) ?? null,
    block_count: numberOf(meta?.block_count) ?? null,
    context_length: numberOf(meta?.context_length) ?? null,
    template_sha256: textOf(meta?.template_sha256) ?? null,
  }
}

/** Notes that the files were checked and have these digests. The name of an imported file stays as long as the file does. */
export async function writeVerifiedManifest(
  model: StoredModel,
  digests: readonly string[],
  sourceName = keptSourceName(model, digests),
): Promise<VerifiedModelManifest> {
  const { files, id, manifestPath, variant } = model
  const checked = await Promise.all(
    files.map(async ({ fileName, path }, index): Promise<CheckedFile> => {
      // The files must lie at their final paths by now; a missing one makes this fail before
      // anything is written. Digests stand in the order of `files`.
      const { size, mtimeMs } = await stat(path)
      return { fileName, bytes: size, sha256: digests[index]!.toLowerCase(), mtime: secondsOf(mtimeMs) }
    }),
  )
  const { fileName, mtime, sha256 } = checked[0]!
  // A companion gets no `gguf_meta`. Of a model in parts the first file is read.
  const meta = variant && (await metaOf(files[0]!.path))
  // Other programs read the file by eye and by line: the order stays.
  const manifest: VerifiedModelManifest = {
    bytes: checked.reduce((sum, file) => sum + file.bytes, 0),
    ...(meta && { gguf_meta: meta }),
    loops: loopsOf(model),
    model_id: id,
    mtime,
    sha256,
    ...(checked.length > 1 && { shards: checked }),
    ...(sourceName && { source_name: sourceName }),
    verified: true,
    verified_at: secondsOf(Date.now()),
    weights: fileName,
  }
  await writeFileAtomic(manifestPath, `${JSON.stringify(manifest)}\n`)
  return manifest
}

function keptSourceName({ manifestPath }: StoredModel, [sha256]: readonly string[]): string | undefined {
  // The record is read without comparing it with the file. After a mere touch the manifest no
  // longer holds, but an equal digest shows that the bytes are the same, and the name may stay.
  const before = readRecord(manifestPath)
  return before?.sha256 === sha256?.toLowerCase() ? textOf(before?.source_name) : undefined
}

async function metaOf(file: string): Promise<GgufManifestMeta | undefined> {
  const result = await inspectGgufFile(file)
  // These facts are an extra: without them the manifest is written all the same.
  if (!result.ok) return
  const { architecture, blockCount, maxContextLength, quantizationLabel, templateSignals } = result.inspection
  return {
    architecture,
    quantization: quantizationLabel,
    block_count: blockCount,
    context_length: maxContextLength,
    template_sha256: templateSignals.sha256,
  }
}

/**
 * Also fills in when a manifest is read that has no `loops`.
 */
const loopsOf = ({ family }: StoredModel) => (family === 'qwen4-35b-a3b' ? 1 : 3)
const secondsOf = (ms: number) => Math.floor(ms / 1000)
