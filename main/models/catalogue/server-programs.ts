/*
 * Finds the server programs and the GPU kernels on the disk by trying a list of places in order
 * and taking the first that exists. A path from the environment comes first, then the app's
 * resources, the build folders of the repository and the folder in the person's home. Everything
 * about the computer comes in through places, apart from the look at the disk itself.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import type { SearchPlaces } from '../search-places.ts'

/** The program that serves Zuzurav 2 Mini; null when this computer doesn't have it. */
export function resolveZuzuravServeBinaryPath(places: SearchPlaces): string | null {
  const { env, homeDir, resourcesPath, repoRoot } = places
  const name = programName('quorlix-zuzurav-serve', places)
  // A path from the environment that doesn't exist is passed over without an error, and the search
  // goes on.
  return findFile([
    env.VX_QUORLIX_BIN?.trim(),
    resourcesPath && path.join(resourcesPath, 'quorlix', name),
    repoRoot && path.join(repoRoot, 'quorlix/build', name),
    path.join(homeDir, '.vantrel/bin', name),
  ])
}

/** The program that serves Qwen4, else the one that serves Zuzurav: either can tell what the hardware is. */
export function resolveQwen4ServeBinaryPath(places: SearchPlaces): string | null {
  const { env, homeDir, resourcesPath, repoRoot, platform, arch } = places
  const name = programName('quorlix-qwen4-serve', places)
  const system = `${platform}-${arch}`
  // On Linux with x64 the second folder tried in the resources is quorlix/linux-x64. The plain
  // folder wins when both have the program.
  const found = findFile([
    env.VX_QUORLIX_QWEN4_BIN?.trim(),
    ...(resourcesPath ? ['quorlix', `quorlix/${system}`].map((folder) => path.join(resourcesPath, folder, name)) : []),
    ...(repoRoot
      ? ['build', `build/stage-${system}`].map((folder) => path.join(repoRoot, 'quorlix', folder, name))
      : []),
    path.join(homeDir, '.vantrel/bin', name),
  ])
  // A path from here therefore doesn't prove that Qwen4 can be served.
  return found ?? resolveZuzuravServeBinaryPath(places)
}

/** What the Zuzurav server runs on the GPU. */
export function resolveZuzuravKernelsPath(binaryPath: string | null, places: SearchPlaces): string | null {
  const { env, homeDir, resourcesPath, repoRoot, platform } = places
  const isMac = platform === 'darwin'
  const names = isMac ? ['zuzurav-kernels.metal'] : ['zuzurav-kernels-cuda.ptxb', 'zuzurav-kernels-cuda.cu']
  const folders = [
    binaryPath && path.dirname(binaryPath),
    resourcesPath && path.join(resourcesPath, 'quorlix'),
    repoRoot && path.join(repoRoot, 'quorlix/build'),
    isMac && repoRoot && path.join(repoRoot, 'quorlix/metal'),
    path.join(homeDir, '.vantrel/bin'),
  ]
  // Names come before folders: a .ptxb file in the last folder is preferred to a .cu file beside
  // the program.
  return findFile([
    env.VX_QUORLIX_KERNELS?.trim(),
    ...names.flatMap((name) => folders.map((folder) => folder && path.join(folder, name))),
  ])
}

const programName = (name: string, { platform }: SearchPlaces) => (platform === 'win32' ? `${name}.exe` : name)

/**
 * Places that don't apply arrive as false, null, undefined or an empty string, and are skipped
 * before the disk is asked.
 */
const findFile = (candidates: readonly (string | false | null | undefined)[]): string | null =>
  candidates.find((file) => file && existsSync(file)) || null
