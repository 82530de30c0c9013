import { closeSync, constants, fstatSync, openSync, readFileSync, readlinkSync, realpathSync } from 'node:fs'
import { open, readlink, realpath } from 'node:fs/promises'
import { isInside } from './paths.ts'

export interface FoundFileLimits {
  /** The folder that has brought the file along, mostly the project. Undefined for what may lie anywhere, such as `.git`. */
  readonly inside: string | undefined
  /** In bytes. Of a larger file nothing is read. */
  readonly most?: number
}

const usualMost = 1024 ** 2

/** Without waiting: nobody may ever write into a named pipe. Windows has neither pipes among its files nor this flag. */
const withoutWaiting = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)

/** Linux tells what is open, whatever stands in the file's place by now. */
const openedAs = (opened: number) => `/proc/self/fd/${opened}`

/**
 * Reads what nobody has asked for, such as a project's rules for agents: a stranger may have put a link to a key in its place.
 * So only a regular file counts that really lies in `inside`; of all else nothing is read.
 */
export async function readFoundFile(
  file: string,
  { inside, most = usualMost }: FoundFileLimits,
): Promise<Buffer | undefined> {
  try {
    await using opened = await open(file, withoutWaiting)
    const stats = await opened.stat()
    if (!stats.isFile() || stats.size > most) return
    const place = await readlink(openedAs(opened.fd)).catch(() => realpath(file))
    const isMeant = inside === undefined || isInside(await realpath(inside), place)
    return isMeant ? await opened.readFile() : undefined
  } catch {
    return
  }
}

/** The same for threads. */
export function readFoundFileSync(file: string, { inside, most = usualMost }: FoundFileLimits): Buffer | undefined {
  let opened: number | undefined
  try {
    opened = openSync(file, withoutWaiting)
    const stats = fstatSync(opened)
    if (!stats.isFile() || stats.size > most) return
    const isMeant = inside === undefined || isInside(realpathSync.native(inside), placeOf(opened, file))
    return isMeant ? readFileSync(opened) : undefined
  } catch {
    return
  } finally {
    if (opened !== undefined) closeSync(opened)
  }
}

function placeOf(opened: number, file: string): string {
  try {
    return readlinkSync(openedAs(opened))
  } catch {
    return realpathSync.native(file)
  }
}
