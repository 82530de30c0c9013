import { constants } from 'node:fs'
import { lstat, mkdir, open, readdir, readFile, readlink, realpath, rm, symlink } from 'node:fs/promises'
import path from 'node:path'
import { copyFileInUse } from '#platform/engine/index.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { writeFileAtomic } from '../../base/files/atomic-file.ts'
import { isInside } from '../workspace/paths.ts'
import { isHiddenFromGuest } from './hide-rules.ts'

/** By what a change is seen without reading. Programs that unpack or copy files set `mtime` back, but nobody sets `ctime`. */
const stampTimes = { here: 'mtimeMs', there: 'ctimeMs' } as const

/** How a file looked here and in the copy when both were last alike. */
type Alike = { readonly [side in keyof typeof stampTimes]: string }

export interface MaskedWorkspaceOptions {
  readonly workspaceRoot: string
  /** Gets the copy and a list of what it lacks. What an earlier copy has left there goes. */
  readonly stagingRoot: string
  readonly mountTag: string
  /** Told of files that were changed on both sides. */
  readonly warn: (message: string) => void
}

const copyName = 'workspace'
const missing = ''

/** A copy of a project without its secrets, for a virtual machine to work in. What is changed there comes back. */
export class MaskedWorkspaceMount {
  readonly mountPath: string
  /** From the project's root, in order. */
  hiddenPaths: readonly string[] = []
  readonly #options: MaskedWorkspaceOptions
  readonly #alike = new Map<string, Alike>()
  readonly #returned = new Set<string>()
  #running: Promise<unknown> = Promise.resolve()
  #next: Promise<readonly string[]> | undefined

  private constructor(options: MaskedWorkspaceOptions) {
    this.#options = options
    this.mountPath = path.join(options.stagingRoot, copyName)
  }

  static async prepare(options: MaskedWorkspaceOptions): Promise<MaskedWorkspaceMount> {
    const { mountTag, stagingRoot, workspaceRoot } = options
    const workspace = new MaskedWorkspaceMount(options)
    await rm(workspace.mountPath, { recursive: true, force: true })
    const hidden = await workspace.#stage('', await realpath(workspaceRoot))
    workspace.hiddenPaths = hidden.sort()
    const manifest = { version: 1, mountTag, workspaceRoot, hiddenRelativePaths: workspace.hiddenPaths }
    await writeFileAtomic(path.join(stagingRoot, 'hide.json'), JSON.stringify(manifest, null, 2))
    return workspace
  }

  /** All that ever came back, in order. */
  getCumulativeSyncedPaths(): readonly string[] {
    return [...this.#returned].sort()
  }

  /**
   * Brings back what the machine has changed. Where the person has changed the same file, theirs stays. Deleted files stay
   * too. Never runs twice at once; a run that hasn't begun serves whoever asks meanwhile.
   */
  syncBackToWorkspace(): Promise<readonly string[]> {
    this.#next ??= this.#running.then(() => {
      this.#next = undefined
      const work = this.#bringBackFolder('')
      this.#running = work.catch(() => {})
      return work
    })
    return this.#next
  }

  /** Gives what was left out. */
  async #stage(folder: string, realRoot: string): Promise<string[]> {
    const hidden: string[] = []
    await mkdir(this.#there(folder), { recursive: true })
    for (const entry of await readdir(this.#here(folder), { withFileTypes: true })) {
      const file = path.posix.join(folder, entry.name)
      if (entry.name === '.git') {
        const config = `${file}/config`
        hidden.push((await this.#stamp('here', config)) ? config : file)
      } else if (isHiddenFromGuest(file)) hidden.push(file)
      else if (entry.isDirectory()) hidden.push(...(await this.#stage(file, realRoot)))
      else if (entry.isSymbolicLink()) hidden.push(...(await this.#stageLink(file, realRoot)))
      else if (entry.isFile()) {
        const here = await this.#stamp('here', file)
        await copyFileInUse(this.#here(file), this.#there(file))
        this.#alike.set(file, { here, there: await this.#stamp('there', file) })
      }
    }
    return hidden
  }

  /** A link that leads out of the project, or to a secret, would do so in the machine as well. */
  async #stageLink(file: string, realRoot: string): Promise<string[]> {
    try {
      const target = await realpath(this.#here(file))
      if (!isInside(realRoot, target) || isHiddenFromGuest(path.relative(realRoot, target))) return [file]
      await symlink(await readlink(this.#here(file)), this.#there(file))
      return []
    } catch {
      return [file]
    }
  }

  async #bringBackFolder(folder: string): Promise<readonly string[]> {
    const returned: string[] = []
    for (const entry of await readdir(this.#there(folder), { withFileTypes: true })) {
      const file = path.posix.join(folder, entry.name)
      if (entry.name === '.git' || isHiddenFromGuest(file)) continue
      try {
        if (entry.isDirectory() && (await this.#makeFolder(file))) returned.push(...(await this.#bringBackFolder(file)))
        else if (entry.isFile() && (await this.#bringBackFile(file))) returned.push(file)
      } catch (error) {
        this.#options.warn(`${file} couldn't be copied back from the virtual machine: ${messageOf(error)}`)
      }
    }
    for (const file of returned) this.#returned.add(file)
    return returned.sort()
  }

  /** False when something else has its name here, as a link that leads elsewhere. */
  async #makeFolder(folder: string): Promise<boolean> {
    const target = await statsOf(this.#here(folder))
    if (!target) await mkdir(this.#here(folder))
    return !target || target.isDirectory()
  }

  async #bringBackFile(file: string): Promise<boolean> {
    const there = await this.#stamp('there', file)
    const before = this.#alike.get(file)
    if (there === before?.there) return false
    const here = await this.#stamp('here', file)
    const { content, mode } = await readWithoutLinks(this.#there(file))
    const isUntouched = here === (before?.here ?? missing)
    if (!isUntouched && !(await this.#holds(file, content))) {
      this.#options.warn(`${file} was changed here and in the virtual machine. The one here stays.`)
      this.#alike.set(file, { here: before?.here ?? missing, there }) // said once for each change
      return false
    }
    if (isUntouched) await writeFileAtomic(this.#here(file), content, { mode })
    this.#alike.set(file, { here: await this.#stamp('here', file), there })
    return isUntouched
  }

  async #holds(file: string, content: Buffer): Promise<boolean> {
    const target = await statsOf(this.#here(file))
    return target?.isFile() === true && content.equals(await readFile(this.#here(file)))
  }

  async #stamp(side: keyof Alike, file: string): Promise<string> {
    const stats = await statsOf(side === 'here' ? this.#here(file) : this.#there(file))
    return stats ? `${stats.size} ${stats[stampTimes[side]]}` : missing
  }

  #here(file: string): string {
    return path.join(this.#options.workspaceRoot, file)
  }

  #there(file: string): string {
    return path.join(this.mountPath, file)
  }
}

/** Of the link itself, if it is one. What can't be reached counts as missing. */
const statsOf = (file: string) => lstat(file).catch(() => undefined)

/** The machine may put a link in the place of a file at any time. */
async function readWithoutLinks(file: string): Promise<{ readonly content: Buffer; readonly mode: number }> {
  const handle = await open(file, constants.O_RDONLY | constants.O_NOFOLLOW)
  try {
    return { content: await handle.readFile(), mode: (await handle.stat()).mode & 0o777 }
  } finally {
    await handle.close()
  }
}
