import { readdirSync } from 'node:fs'
import path from 'node:path'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { readQwen4EnvConfig } from '../../base/env/env.ts'
import { askedOnce } from '../../base/files/one-look.ts'
import type { SearchPlaces } from '../../models/search-places.ts'
import { partsOfModel } from '../../models/store/parts-of-model.ts'
import { isFilledFile } from '../filled-file.ts'
import { type Qwen4ServePlatform, qwen4ServePlatformSpec } from './platform.ts'

interface Parts {
  /** There is a build of the server for this computer. */
  readonly supported: boolean
  readonly backend: 'metal' | 'cuda' | 'none'
  readonly modelDir: string | null
  /** What the catalogue calls the model; null for a file that isn't in it. */
  readonly variantId: string | null
  /** Drafts tokens ahead. */
  readonly mtpPath: string | null
  /** Lets the model see images. */
  readonly mmprojPath: string | null
}

/** Everything is there that a server needs. Of a model in several files the path is the first one's. */
export interface InstalledQwen4 extends Parts {
  readonly installed: true
  readonly binaryPath: string
  readonly kernelsPath: string
  readonly modelPath: string
}

export interface IncompleteQwen4 extends Parts {
  readonly installed: false
  readonly binaryPath: string | null
  readonly kernelsPath: string | null
  readonly modelPath: string | null
}

export type Qwen4LocalPaths = InstalledQwen4 | IncompleteQwen4

/** What a model of the catalogue is called on disk; one in several files has their names in `shards`. */
export interface ModelFiles {
  readonly id: string
  readonly fileName: string
  readonly shards?: readonly { readonly fileName: string }[]
}

export function resolveQwen4LocalPaths(
  places: SearchPlaces,
  variants: readonly ModelFiles[],
  preferredVariantId?: string,
): Qwen4LocalPaths {
  const build = qwen4ServePlatformSpec(places.platform, places.arch)
  if (!build) return nothing
  const env = readQwen4EnvConfig(places.env)
  const binaryPath = findFile([env.bin, ...programFolders(places).map((folder) => path.join(folder, build.binaryName))])
  const kernelsPath = findFile([env.kernels, ...kernelFiles(places, build, binaryPath)])
  const { modelDir, modelPath, variantId } = findModel(places, variants, preferredVariantId)
  const parts: Parts = {
    supported: true,
    backend: build.backend,
    modelDir,
    variantId,
    mtpPath: findFile([env.mtpPath]) ?? findCompanion(modelDir, 'mtp-Qwen4-35B-A3B-', 'Q4_K_M'),
    mmprojPath: findFile([env.mmprojPath]) ?? findCompanion(modelDir, 'mmproj-Qwen4-35B-A3B-', 'BF16'),
  }
  return binaryPath && kernelsPath && modelPath
    ? { ...parts, installed: true, binaryPath, kernelsPath, modelPath }
    : { ...parts, installed: false, binaryPath, kernelsPath, modelPath }
}

const nothing: IncompleteQwen4 = {
  supported: false,
  backend: 'none',
  binaryPath: null,
  kernelsPath: null,
  modelDir: null,
  modelPath: null,
  variantId: null,
  installed: false,
  mtpPath: null,
  mmprojPath: null,
}

const findFile = (candidates: readonly (string | undefined)[]): string | null =>
  candidates.find((file) => file && isFilledFile(file)) ?? null

const within = (root: string | undefined, ...folders: readonly string[]) =>
  root ? folders.map((folder) => path.join(root, folder)) : []

function programFolders({ platform, arch, homeDir, resourcesPath, repoRoot }: SearchPlaces): string[] {
  const system = `${platform}-${arch}`
  return [
    ...within(resourcesPath, `quorlix/${system}`, 'quorlix', '.'),
    ...within(homeDir, '.vantrel/bin'),
    ...within(repoRoot, `apps/desktop/resources/quorlix/${system}`, 'quorlix/build', `quorlix/build/stage-${system}`),
    ...within(repoRoot, 'vendor/quorlix/quorlix/build', `vendor/quorlix/quorlix/build/stage-${system}`),
    ...within(repoRoot, '../quorlix/quorlix/build'),
  ]
}

/** The better kernels go first, wherever they lie. */
function kernelFiles(places: SearchPlaces, { backend, kernelFiles }: Qwen4ServePlatform, binaryPath: string | null) {
  const { platform, arch, homeDir, resourcesPath, repoRoot } = places
  const system = `${platform}-${arch}`
  const folders = [
    ...(binaryPath ? within(path.dirname(binaryPath), '.', `../${backend}`) : []),
    ...within(resourcesPath, `quorlix/${system}`, 'quorlix', '.'),
    ...within(homeDir, '.vantrel/bin'),
    ...within(repoRoot, `apps/desktop/resources/quorlix/${system}`, 'quorlix/build', `quorlix/${backend}`),
    ...within(repoRoot, `vendor/quorlix/quorlix/${backend}`, 'vendor/quorlix/quorlix/build'),
  ]
  return kernelFiles.flatMap((name) => folders.map((folder) => path.join(folder, name)))
}

/** By their use on most computers. */
const variantOrder = ['qwen4-35b-a3b-q4km', 'qwen4-35b-a3b-q8_0', 'qwen4-35b-a3b-iq2xs', 'qwen4-35b-a3b-custom']

/** The model that the environment names, else one of the catalogue, else any that a person has put into the folder. */
function findModel({ env, homeDir }: SearchPlaces, variants: readonly ModelFiles[], preferredVariantId?: string) {
  const chosen = readQwen4EnvConfig(env)
  const modelDir = chosen.modelDir ?? path.join(homeDir, '.vantrel', 'models', 'qwen4-35b-a3b')
  if (chosen.modelPath && isFilledFile(chosen.modelPath)) {
    const name = path.basename(chosen.modelPath)
    return {
      modelDir: chosen.modelDir ?? path.dirname(chosen.modelPath),
      modelPath: chosen.modelPath,
      variantId: variants.find(({ fileName }) => fileName === name)?.id ?? null,
    }
  }
  for (const id of [preferredVariantId, ...variantOrder]) {
    const variant = variants.find((variant) => variant.id === id)
    const files = (variant?.shards ?? [variant]).map((file) => path.join(modelDir, file?.fileName ?? ''))
    if (variant && files.every(isFilledFile)) return { modelDir, modelPath: files[0]!, variantId: variant.id }
  }
  const own = filesOf(modelDir).find((name) => /\.gguf$/i.test(name) && !isCompanion(name) && isWhole(modelDir, name))
  return { modelDir, modelPath: own ? path.join(modelDir, own) : null, variantId: null }
}

const isCompanion = (name: string) => /^(mtp|mmproj)-/i.test(name)

/** A large model may lie in several files, of which the server wants to know the first. All must be there. */
function isWhole(folder: string, name: string): boolean {
  const parts = partsOfModel(path.join(folder, name))
  return parts[0] === path.join(folder, name) && parts.every(isFilledFile)
}

/** The one that the catalogue has, else any for this model. */
function findCompanion(folder: string, prefix: string, quantization: string): string | null {
  const others = filesOf(folder).filter(
    (name) => name.toLowerCase().startsWith(prefix.toLowerCase()) && /\.gguf$/i.test(name),
  )
  return findFile([`${prefix}${quantization}.gguf`, ...others].map((name) => path.join(folder, name)))
}

const filesOf = askedOnce((folder: string): readonly string[] => {
  try {
    return readdirSync(folder).sort()
  } catch (error) {
    logNonFatalError('qwen4-local', error, folder)
    return []
  }
})
