import { lstat, open, readFile, stat } from 'node:fs/promises'
import { decode, isBinary } from '#platform/engine/tools/text-encoding.ts'
import { replaceFile } from '#platform/engine/tools/text-file.ts'
import type { ReadFile } from '#shared/ipc/calls/files.ts'
import { resolveWorkspacePath } from './workspace-path.ts'

export interface WorkspaceFile extends Readonly<ReadFile> {
  readonly ok: boolean
  readonly error?: string
}

const longestContent = 262_144
const largestSaved = 2_097_152
const largestSmallText = 131_072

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
    if (isBinary(bytes)) return { ok: true, ...nothing, ...found, binary: true, size }
    const truncated = size > longestContent
    // A character that was cut in two is left out.
    const content = decode(bytes, { stream: truncated })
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

export interface SavedFile {
  readonly ok: boolean
  readonly relPath: string
  readonly size: number
  readonly lineCount: number
  readonly error?: string
}

/** Replaces the text of a file that exists, and nothing else of it. */
export async function writeWorkspaceFile(folder: string, relPath: string, content: string): Promise<SavedFile> {
  const refuse = (error: string) => ({ ok: false, relPath: found?.relPath || relPath, size: 0, lineCount: 0, error })
  const found = await resolveWorkspacePath(folder, relPath)
  if (!found?.relPath) return refuse('File outside workspace or not found.')
  try {
    const stats = await stat(found.absPath)
    if (!stats.isFile()) return refuse('Path is not a regular file.')
    if (Buffer.byteLength(content) > largestSaved) return refuse('File exceeds 2 MB save limit.')
    const size = replaceFile(found.absPath, content)
    return { ok: true, relPath: found.relPath, size, lineCount: countLines(content) }
  } catch (error) {
    return refuse((error as Error).message)
  }
}

/** The text of a small file; undefined for large and binary ones, and for what is no file. Links aren't followed. */
export async function readSmallText(file: string): Promise<string | undefined> {
  const stats = await lstat(file)
  if (!stats.isFile() || stats.size > largestSmallText) return
  const bytes = await readFile(file)
  return isBinary(bytes) ? undefined : decode(bytes)
}

/** As editors count: what follows the last line feed is a line too. */
const countLines = (text: string): number => (text ? text.split('\n').length : 0)

/** The lines of a text as a diff has them: nothing follows the last line feed. */
export const linesOf = (text: string): string[] => (text ? text.replace(/\n$/, '').split('\n') : [])
