import { stat } from 'node:fs/promises'
import path from 'node:path'
import { runInThread } from '../../base/thread.ts'
import { ModelPlaces } from './stored-model.ts'
import { readVerifiedManifest } from './verified-manifest.ts'

const hashing = runInThread<typeof import('../../base/files/file-hash.ts')>(
  new URL('../../base/files/file-hash.ts', import.meta.url),
)

/** The SHA-256 of model files. One that the store hasn't checked is read once, which takes minutes. */
export class ModelDigests {
  readonly #places: ModelPlaces
  readonly #known = new Map<string, { readonly touched: string; readonly sha256: Promise<string | null> }>()

  constructor(homeDir: string) {
    this.#places = new ModelPlaces(path.join(homeDir, '.vantrel', 'models'))
  }

  /** Null when the file can't be read. */
  async digestOf(file: string): Promise<string | null> {
    const stored = this.#places.all.find(({ files }) => files[0]?.path === file)
    const checked = stored && readVerifiedManifest(stored)?.sha256
    if (checked) return checked
    const found = await stat(file).catch(() => null)
    if (!found) return null
    const touched = `${found.size} ${found.mtimeMs}`
    const known = this.#known.get(file)
    if (known?.touched === touched) return known.sha256
    const sha256 = hashing('sha256File', [file])
    this.#known.set(file, { touched, sha256 })
    return sha256
  }
}
