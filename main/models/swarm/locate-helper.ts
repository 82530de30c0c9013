/*
 * Looks for the helper in a fixed order and takes the first place that holds a regular file: the
 * path from the environment, the app's resources, then the home folder when there is a repoRoot.
 */
import path from 'node:path'
import { statsOf } from '../../base/files/stats-of.ts'
import type { SearchPlaces } from '../search-places.ts'
import type { SwarmHelper } from './helper-process.ts'

/** The program that fetches files from others and shares them. Null without one, and when `VANTREL_SWARM_DISABLE` is 1. */
export function locateSwarmBinary(places: SearchPlaces): SwarmHelper | null {
  const { arch, env, homeDir, platform, repoRoot, resourcesPath } = places
  if (env.VANTREL_SWARM_DISABLE === '1') return null
  const name = platform === 'win32' ? 'vantrel-swarm.exe' : 'vantrel-swarm'
  const candidates = [
    env.VANTREL_SWARM_BIN?.trim(),
    ...(resourcesPath
      ? ['quorlix', `quorlix/${platform}-${arch}`].map((folder) => path.join(resourcesPath, folder, name))
      : []),
    ...(repoRoot ? [path.join(homeDir, '.vantrel/bin', name)] : []),
  ]
  // A candidate that is empty, missing or a folder is passed over, so a wrong VANTREL_SWARM_BIN
  // falls back to the next place.
  const binaryPath = candidates.find((file) => file && statsOf(file)?.isFile())
  return binaryPath ? { binaryPath, env } : null
}
