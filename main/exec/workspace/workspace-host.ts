import type { GitStatusSnapshot } from '#shared/contracts/git.ts'

/** The folder that agents and pages work in, as the program shows it. */
export interface WorkspaceHost {
  readonly activeCwd: string
  /** False when it is no folder, or when the shown turn still works in the old one. */
  applyWorkingDirectory(folder: string): boolean
  /** Lets the person choose a folder. */
  pickWorkingDirectory(): Promise<boolean>
  readonly windowBus: {
    readonly lastGitSnapshot: GitStatusSnapshot | null
    /** `fresh`: for those who have just changed something. */
    refreshGitStatusAndPush(options?: { fresh?: boolean }): Promise<GitStatusSnapshot>
  }
}
