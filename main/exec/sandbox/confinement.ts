import { checkToolPathConfinement } from '../workspace/path-confinement.ts'
import { scrubPlantedGitArtifacts, snapshotBareGitState } from './planted-git-files.ts'
import { diffShellWriteTargets, snapshotShellWriteTargets } from './shell-write-targets.ts'

/** What the agents' harness asks about files: what may be touched, and what a command has changed. */
export const confinement = {
  checkToolPathConfinement,
  snapshotShellWriteTargets,
  diffShellWriteTargets,
  snapshotBareGitState,
  scrubPlantedGitArtifacts,
}
