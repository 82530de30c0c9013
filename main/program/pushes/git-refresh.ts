import type { GitStatusSnapshot } from '#shared/contracts/git.ts'
import { readGitStatus } from '../../exec/workspace/git-status.ts'

export interface GitRefreshOptions {
  /** Doesn't take the answer of a read that is under way: the caller has just changed something. */
  readonly fresh?: boolean
  /** An answer that is no older will do. */
  readonly minIntervalMs?: number
}

/** Reads the git state of the active folder, one read at a time, and tells `onRead` of each. */
export class GitRefresh {
  last: GitStatusSnapshot | null = null
  readonly #activeFolder: () => string
  readonly #onRead: (snapshot: GitStatusSnapshot) => void
  #lastAt = 0
  #running: Promise<GitStatusSnapshot> | null = null
  /** Begins when the running one has ended. */
  #next: Promise<GitStatusSnapshot> | null = null

  constructor(activeFolder: () => string, onRead: (snapshot: GitStatusSnapshot) => void) {
    this.#activeFolder = activeFolder
    this.#onRead = onRead
  }

  refresh({ fresh = false, minIntervalMs = 0 }: GitRefreshOptions = {}): Promise<GitStatusSnapshot> {
    if (this.#next) return this.#next
    if (this.#running) return fresh ? this.#afterwards(this.#running) : this.#running
    if (!fresh && this.last && Date.now() - this.#lastAt < minIntervalMs) return Promise.resolve(this.last)
    return this.#begin()
  }

  #afterwards(running: Promise<unknown>): Promise<GitStatusSnapshot> {
    const begin = () => {
      this.#next = null
      return this.#begin()
    }
    this.#next = running.then(begin, begin)
    return this.#next
  }

  #begin(): Promise<GitStatusSnapshot> {
    this.#running = this.#read().finally(() => {
      this.#running = null
    })
    return this.#running
  }

  async #read(): Promise<GitStatusSnapshot> {
    const folder = this.#activeFolder()
    const snapshot = await readGitStatus(folder)
    // Another folder was opened meanwhile.
    if (folder !== this.#activeFolder()) return this.#read()
    this.last = snapshot
    this.#lastAt = Date.now()
    this.#onRead(snapshot)
    return snapshot
  }
}
