import path from 'node:path'
import type { SearchPlaces } from '../../models/search-places.ts'
import { isFilledFile } from '../filled-file.ts'

/** The parts of the local Ergo server; null stands for one that isn't there. */
export interface ErgoLocalPaths {
  /** The server runs on Apple Silicon only. */
  readonly supported: boolean
  readonly binaryPath: string | null
  readonly kernelsPath: string | null
  readonly modelDir: string | null
  /** All three are there. */
  readonly installed: boolean
  /** The model's folder also holds what drafts tokens ahead. */
  readonly duzezePresent: boolean
}

export function resolveErgoLocalPaths(places: SearchPlaces): ErgoLocalPaths {
  const supported = places.platform === 'darwin' && places.arch === 'arm64'
  const { binaryPath, kernelsPath } = (supported && findProgram(places)) || { binaryPath: null, kernelsPath: null }
  const modelDir = supported ? findModel(places) : null
  return {
    supported,
    binaryPath,
    kernelsPath,
    modelDir,
    installed: binaryPath !== null && modelDir !== null,
    duzezePresent: modelDir !== null && isFilledFile(path.join(modelDir, 'duzeze.qpack')),
  }
}

/** Below the checkout that the program runs from. */
const buildFolders = [
  'apps/desktop/resources/quorlix/darwin-arm64',
  'vendor/quorlix/quorlix/build/ergo',
  'vendor/quorlix/quorlix/build/stage-darwin-arm64',
  'quorlix/build-ergo',
  'quorlix/build/stage-darwin-arm64',
  'vesk/web/build/tools/ergo-metal',
]

/** Program and kernels belong together, so both come from one folder. */
function findProgram({ env, homeDir, resourcesPath, repoRoot }: SearchPlaces) {
  const chosen = env.VX_QUORLIX_ERGO_METAL_BIN?.trim()
  const kernels = env.VX_QUORLIX_ERGO_KERNELS?.trim()
  const folders = [
    ...(resourcesPath ? ['quorlix/darwin-arm64', 'quorlix', '.'].map((place) => path.join(resourcesPath, place)) : []),
    path.join(homeDir, '.vantrel', 'bin'),
    ...(repoRoot ? buildFolders.map((place) => path.join(repoRoot, place)) : []),
  ]
  const programs = [...(chosen ? [chosen] : []), ...folders.map((folder) => path.join(folder, 'quorlix-ergo-metal'))]
  return programs
    .map((binaryPath) => ({
      binaryPath,
      kernelsPath: kernels || path.join(path.dirname(binaryPath), 'ergo-kernels.metal'),
    }))
    .find(({ binaryPath, kernelsPath }) => isFilledFile(binaryPath) && isFilledFile(kernelsPath))
}

function findModel({ env, homeDir }: SearchPlaces): string | null {
  const chosen = env.VX_QUORLIX_ERGO_MODEL_DIR?.trim()
  const names = ['ergo-e32-maya-s', 'ergo-32l-e48-maya-s']
  const folders = chosen ? [chosen] : names.map((name) => path.join(homeDir, '.vantrel', 'models', name))
  const isModel = (folder: string) =>
    ['shard-00.qpack', 'qz_card.json'].every((file) => isFilledFile(path.join(folder, file)))
  return folders.find(isModel) ?? null
}
