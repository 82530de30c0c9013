import { lstat, open, readFile, stat } from 'node:fs/promises'
import { resolveWorkspacePath } from './workspace-path.ts'

export interface WorkspaceFile {
  readonly ok: boolean
  readonly relPath: string
  readonly absPath: string
  /** Empty for a binary file. */
  readonly content: string
  /** The file goes on after the content. */
  readonly truncated: boolean
  readonly binary: boolean
  readonly lineCount: number
  /** Of the whole file, in bytes. */
  readonly size: number
  readonly error?: string
}

const longestContent = 262_144
const largestSmallText = 131_072
/** Where a zero byte tells that a file isn't text. */
const examinedBytes = 4096

/** The beginning of a file in the working folder, as text. */
export async function readWorkspaceFile(folder: string, relPath: string): Promise<WorkspaceFile> {
  const nothing = { absPath: '', content: '', truncated: false, binary: false, lineCount: 0, size: 0 }
  const found = await resolveWorkspacePath(folder, relPath)
  if (!found?.relPath) return { ok: false, relPath, ...nothing, error: 'File outside workspace or not found.' }
  try {
    const stats = await stat(found.absPath)
    if (!stats.isFile()) return { ok: false, ...nothing, ...found, error: 'Path is not a regular file.' }
    const { size } = stats
    const bytes = await readBeginning(found.absPath, Math.min(size, longestContent))
    if (bytes.subarray(0, examinedBytes).includes(0)) return { ok: true, ...nothing, ...found, binary: true, size }
    const truncated = size > longestContent
    // A character that was cut in two is left out.
    const content = new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes, { stream: truncated })
    return { ok: true, ...nothing, ...found, content, truncated, lineCount: countLines(content), size }
  } catch (error) {
    return { ok: false, ...nothing, ...found, error: (error as Error).message }
  }
}

async function readBeginning(file: string, length: number): Promise<Uint8Array> {
  await using handle = await open(file)
  const { buffer, bytesRead } = await handle.read(new Uint8Array(length), 0, length, 0)
  return buffer.subarray(0, bytesRead)
}

/** The text of a small file; undefined for large and binary ones, and for what is no file. Links aren't followed. */
export async function readSmallText(file: string): Promise<string | undefined> {
  const stats = await lstat(file)
  if (!stats.isFile() || stats.size > largestSmallText) return
  const text = await readFile(file, 'utf8')
  return text.includes('\0') ? undefined : text
}

/** As editors count: what follows the last line feed is a line too. */
const countLines = (text: string): number => (text ? text.split('\n').length : 0)

/** The lines of a text as a diff has them: nothing follows the last line feed. */
export const linesOf = (text: string): string[] => (text ? text.replace(/\n$/, '').split('\n') : [])
