import { lstat, mkdir, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { engineNames } from '../contract/common.ts'
import type { ResultPart } from '../contract/records.ts'
import { clockStepMs } from '../revert/found-file.ts'
import { copyFileInUse } from '../tools/copy-file-in-use.ts'

/** In characters. Whoever says where something lies is short. */
const longestNotice = 10_000
/** In bytes. */
const largestFile = 100 * 1024 * 1024
const ownerOnly = 0o700

/** Texts in quotes, which may hold blanks, and all that could be a name without them. */
const names = /(?<quote>["'`])(?<quoted>[^"'`\n]+)\k<quote>|[^\s"'`()<>[\]{}|*?,;]+/g

interface SavedFiles {
  /** Local servers run here, and keep their sign-ins here, too. So agents may not look. */
  readonly serverFolder: string
  /** When the call began. */
  readonly since: number
  /** Agents may look here. */
  readonly copies: string
}

/** "Saved as ./shop.png": copies what a call has written beside its server and names in its result, and tells where to. */
export async function copySavedFiles(
  content: readonly ResultPart[],
  { copies, serverFolder, since }: SavedFiles,
): Promise<readonly ResultPart[]> {
  const text = content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n')
  if (text.length > longestNotice) return []
  const named = [...text.matchAll(names)].map(([name, , quoted]) => quoted ?? name.replace(/[.:]+$/, ''))
  const folder = await realpath(serverFolder)
  const notes: ResultPart[] = []
  for (const name of new Set(named.filter((name) => /[./\\]/.test(name)))) {
    const way = await savedFile(name, folder, since - clockStepMs).catch(() => undefined)
    if (way === undefined) continue
    const copy = join(copies, way)
    await mkdir(dirname(copy), { recursive: true, mode: ownerOnly })
    await copyFileInUse(join(folder, way), copy)
    notes.push({ type: 'text', text: `[${name} can be read at ${copy}]` })
  }
  return notes
}

/** Where in the folder the file lies that it names, if that was written since then. Never by way of a link. */
async function savedFile(name: string, folder: string, since: number): Promise<string | undefined> {
  const place = resolve(folder, name.startsWith('file:') ? fileURLToPath(name) : name)
  const file = join(await realpath(dirname(place)), basename(place))
  const way = relative(folder, file)
  const isOpen = way.toLowerCase() !== engineNames.configFile && !way.startsWith('..') && !isAbsolute(way)
  const stats = isOpen ? await lstat(file) : undefined
  return stats?.isFile() && stats.size <= largestFile && stats.ctimeMs >= since ? way : undefined
}
