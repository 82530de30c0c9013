/** What a turn has really done, to hold its last words against. */
export interface TurnReceipts {
  /** A command ran that changed no files: it counts as a look whether things work. */
  ranTest: boolean
  lastTestOk: boolean
  editedAfterTest: boolean
  /** Of the last edit that failed and wasn't repaired, or "". */
  failedEditPath: string
  gitCommitted: boolean
  gitPushed: boolean
  gitCommitFailed: boolean
  gitPushFailed: boolean
}

export const freshReceipts = (): TurnReceipts => ({
  ranTest: false,
  lastTestOk: false,
  editedAfterTest: false,
  failedEditPath: '',
  gitCommitted: false,
  gitPushed: false,
  gitCommitFailed: false,
  gitPushFailed: false,
})
