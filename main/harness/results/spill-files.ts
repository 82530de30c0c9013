import { mkdir, readdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import type { HarnessFolders } from '../folders.ts'

const usualQuota = 50 * 1024 * 1024
const smallestQuota = 4096
/** Made free beyond what is needed, so that not every call has to delete something. */
const headroom = 1024 * 1024
const longestSlug = 20

const spillName = /^out-(\d+)(?:-[a-z0-9.-]+)?\.txt$/i

/** The highest number given out in each folder, so that calls at the same time get different ones. */
const lastNumbers = new Map<string, number>()
const mostFolders = 1024

/** A new name in a folder, like `out-0007-shell.txt`. Makes the folder. */
export async function nextSpillFile(folder: string, tool: string): Promise<string> {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const used = (await readdir(folder)).map((name) => Number(spillName.exec(name)?.[1] ?? 0))
  const number = Math.max(lastNumbers.get(folder) ?? 0, ...used) + 1
  lastNumbers.delete(folder)
  lastNumbers.set(folder, number)
  const [oldest = ''] = lastNumbers.keys()
  if (lastNumbers.size > mostFolders) lastNumbers.delete(oldest)
  const slug = slugOf(tool)
  return path.join(folder, `out-${String(number).padStart(4, '0')}${slug && `-${slug}`}.txt`)
}

/** Without what tells servers and numbers: `mcp.github.search_issues_12345678` is `search-issues`. */
function slugOf(tool: string): string {
  const name = tool.trim().split('.').at(-1) ?? ''
  const plain = name
    .toLowerCase()
    .replace(/\d{5,}/g, '')
    .replace(/[^a-z0-9]+/g, '-')
  return plain.replace(/^-/, '').slice(0, longestSlug).replace(/-$/, '')
}

/** How much of an output is kept at all. */
export const spillQuota = (quotaBytes = usualQuota): number => Math.max(smallestQuota, quotaBytes)

/** Deletes the oldest outputs of all sessions until a new one of this size fits beside the rest. */
export async function makeRoomForSpill(folders: HarnessFolders, size: number, quota: number): Promise<void> {
  const files = await listSpillFiles(folders)
  let total = files.reduce((sum, file) => sum + file.size, 0)
  if (total + size <= quota) return
  const wanted = Math.max(0, quota - Math.min(headroom, Math.floor(quota / 4)) - size)
  for (const { file, size } of files) {
    if (total <= wanted) return
    await rm(file, { force: true })
    total -= size
  }
}

interface SpillFile {
  readonly file: string
  readonly size: number
  readonly mtimeMs: number
}

/** The oldest first. */
async function listSpillFiles({ ofSession, sessionsRoot }: HarnessFolders): Promise<readonly SpillFile[]> {
  const sessions = await readdir(sessionsRoot).catch(() => [])
  const lists = await Promise.all(
    sessions.map(async (session) => {
      const folder = ofSession(session).toolOutputs
      const names = (await readdir(folder).catch(() => [])).filter((name) => spillName.test(name))
      return Promise.all(names.map((name) => describe(path.join(folder, name))))
    }),
  )
  return lists.flat(2).sort((a, b) => a.mtimeMs - b.mtimeMs || (a.file < b.file ? -1 : 1))
}

async function describe(file: string): Promise<SpillFile | []> {
  try {
    const { mtimeMs, size } = await stat(file)
    return { file, size, mtimeMs }
  } catch {
    return [] // gone meanwhile
  }
}
