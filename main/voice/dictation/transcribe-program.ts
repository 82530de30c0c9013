/*
 * Finds the transcription program and the kernel file it needs. Platform and architecture decide
 * the backend, which in turn decides the kernel's name. The folders are then tried in a fixed
 * order, and the first that holds both files gives both paths, so the two never come from
 * different folders.
 */
import { accessSync, constants, existsSync, statSync } from 'node:fs'
import path from 'node:path'
import type { DictationState } from '#shared/ipc/calls/voice.ts'
import type { SearchPlaces } from '../../models/search-places.ts'

export const transcribeProgram = 'quorlix-transcribe-serve'

export interface TranscribePaths {
  readonly backend: DictationState['backend']
  /** Both are null when the computer doesn't have them, side by side. */
  readonly binaryPath: string | null
  readonly kernelPath: string | null
}

/** Where the program that writes down speech lies, with what it runs on the GPU. */
export function resolveTranscribePaths(places: SearchPlaces): TranscribePaths {
  const { arch, env, homeDir, platform, repoRoot, resourcesPath } = places
  const backend = backendOf(places)
  const binary = platform === 'win32' ? `${transcribeProgram}.exe` : transcribeProgram
  // Computers with backend 'none' get the CUDA name too. Callers therefore have to look at
  // `backend` and not only at the paths.
  const kernel = backend === 'metal' ? 'cohere-asr-kernels.metal' : 'cohere-asr-kernels-cuda.cu'
  const system = `${platform}-${arch}`
  const quorlix = env.QUORLIX_DIR?.trim()
  // Earlier folders win: the one named in the environment comes first and the home folder last.
  // Unset or blank entries are falsy and get skipped.
  const folders = [
    env.VX_QUORLIX_TRANSCRIBE_DIR?.trim(),
    resourcesPath && path.join(resourcesPath, 'quorlix', system),
    repoRoot && path.join(repoRoot, 'resources/quorlix', system),
    repoRoot && path.join(repoRoot, 'quorlix/build', `stage-${system}`),
    repoRoot && path.join(repoRoot, 'quorlix/build'),
    quorlix && path.join(quorlix, 'quorlix/build'),
    path.join(homeDir, '.vantrel/bin'),
  ]
  // A folder with the program but no kernel is passed over, and the search goes on.
  const folder = folders.find(
    (folder) => folder && isProgram(path.join(folder, binary)) && existsSync(path.join(folder, kernel)),
  )
  if (!folder) return { backend, binaryPath: null, kernelPath: null }
  return { backend, binaryPath: path.join(folder, binary), kernelPath: path.join(folder, kernel) }
}

function backendOf({ arch, platform }: SearchPlaces): TranscribePaths['backend'] {
  const system = `${platform}-${arch}`
  if (system === 'darwin-arm64') return 'metal'
  // Linux on x64 gives 'cuda', while an Intel Mac or Windows on ARM gives 'none'.
  return ['linux-x64', 'linux-arm64', 'win32-x64'].includes(system) ? 'cuda' : 'none'
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK) // on Windows: whether it can be read
    // A folder can pass the access check as well, so it has to be ruled out here.
    return statSync(file).isFile()
  } catch {
    return false
  }
}
