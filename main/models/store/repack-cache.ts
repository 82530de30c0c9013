/*
 * Finds the cache files that belong to a model, and deletes none itself. A file counts when its
 * name starts with a digest of the model, or, for variants with `repackPreset`, when its name has
 * the right form and its first bytes fit.
 */
import { open, readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import type { StoredModel } from './stored-model.ts'
import { readVerifiedManifest } from './verified-manifest.ts'

/** The first bytes of such a file. */
const MAGIC = 'Q4RP'

/** What the Qwen4 server has packed anew from a model, to start faster. It is named after the model's digest. */
export async function findRepackCacheFiles(model: StoredModel, cacheDir: string): Promise<readonly string[]> {
  const { family, files, variant } = model
  if (family !== 'qwen4-35b-a3b') return []
  // Short digests drop out: a bare `repack-` as prefix would match the caches of other models.
  const digests = [files[0]!.sha256, readVerifiedManifest(model)?.sha256 ?? ''].filter(({ length }) => length >= 12)
  const prefixes = digests.map((digest) => `repack-${digest.slice(0, 16).toLowerCase()}`)
  const names = await readdir(cacheDir).catch(() => [])
  const found = names.filter((name) => /^repack-.*\.bin$/i.test(name)).sort()
  const ofModel = await Promise.all(
    found.map(async (name) => {
      const file = path.join(cacheDir, name)
      const isNamed = prefixes.some((prefix) => name.toLowerCase().startsWith(prefix))
      // A name of 16 hex digits alone proves little, so the first bytes are read as well.
      const mayBe = isNamed || (variant?.repackPreset === true && /^repack-[0-9a-f]{16}\.bin$/.test(name))
      return mayBe && (await isFilled(file)) && (isNamed || (await hasMagic(file))) ? file : null
    }),
  )
  return ofModel.filter((file) => file !== null)
}

const isFilled = (file: string) =>
  stat(file).then(
    ({ size }) => size > 0,
    () => false,
  )

async function hasMagic(file: string): Promise<boolean> {
  const handle = await open(file)
  // A file of under 4 bytes leaves zeros in the buffer and doesn't match.
  const { buffer } = await handle.read(Buffer.alloc(4), 0, 4, 0).finally(() => handle.close())
  return buffer.toString('latin1') === MAGIC
}
