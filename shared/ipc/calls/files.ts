/** The beginning of a file, as text. */
export interface ReadFile {
  relPath: string
  absPath: string
  /** Empty for a binary file. */
  content: string
  /** The file goes on after the content. */
  truncated: boolean
  binary: boolean
  lineCount: number
  /** Of the whole file, in bytes. */
  size: number
}

export interface DirectoryEntry {
  readonly name: string
  /** Seen from the active folder, with "/" between the names. */
  readonly relPath: string
  readonly isDir: boolean
  /** In bytes; 0 for folders. */
  readonly size: number
}

/** A program in which people look at their files. */
export interface ExternalApp {
  readonly id: string
  readonly name: string
  readonly kind: 'editor' | 'terminal' | 'file-manager'
}

/** The files of the active folder. Paths are seen from there; "" is the folder itself. */
export interface FileCalls {
  ideListDir(folder: { relDir?: string }): { relDir: string; entries: readonly DirectoryEntry[] }
  /** Files whose path contains the query, in any case. */
  ideSearchFiles(said: { query?: string; limit?: number }): { files: readonly string[] }
  ideReadFile(file: { relPath: string }): ReadFile
  /** Replaces the content of a file that exists. */
  ideWriteFile(file: { relPath: string; content: string }): { relPath: string; size: number; lineCount: number }
  /** Shows it in the file manager. */
  ideRevealPath(file: { relPath?: string }): void
  ideDetectApps(): { apps: readonly ExternalApp[] }
  /** Without an id in the editor of the settings. */
  ideOpenInApp(said: { appId?: string; relPath?: string }): void
  /** Lets the person choose the working folder, and gives the one that is active afterwards. Both names do the same. */
  idePickFolder(): { cwd: string; branch: string }
  idePickDirectory(): { cwd: string; branch: string }
  /** Asks the person before it opens a folder that wasn't open before. */
  ideSwitchFolder(said: { path: string }): { cwd: string; canceled?: boolean }
}
