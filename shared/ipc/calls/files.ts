/** The beginning of a file, as text. */
export interface ReadFile {
  relPath: string
  absPath: string
  /** Empty for a binary file. */
  content: string
  truncated: boolean
  binary: boolean
  lineCount: number
  size: number
}

/** The files of the active folder. */
export interface FileCalls {
  ideReadFile(file: { relPath: string }): ReadFile
  /** Lets the person choose the working folder, and gives the one that is active afterwards. Both names do the same. */
  idePickFolder(): { cwd: string; branch: string }
  idePickDirectory(): { cwd: string; branch: string }
}
