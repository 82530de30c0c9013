import { lstat, readFile } from 'node:fs/promises'
import path from 'node:path'
import { decodeToRead } from '#platform/engine/index.ts'
import { listGitDirtyPaths } from '../../base/git/git.ts'
import { summaryHeadings } from '../core/checkpoint.ts'
import type { TrackedFile } from '../core/harness-session.ts'
import { charactersIn } from '../core/tokens.ts'
import { isInReach } from '../core/tracked-files.ts'

const mostDirtyPaths = 32
const mostFiles = 5
const largestFile = 512 * 1024
/** In tokens. */
const [largestTotal, largestShare] = [50_000, 5000]
/** In bytes. */
const [largestSection, smallestSection, smallestRoom] = [24_000, 240, 48]

/** Facts of agents have a road of their own to the model. */
const memoryFile = /(^|\/)\.git\/|(^|\/)\.vantrel\/memory\/|MEMORY\.md$|\/events\.jsonl$/
const noTextFile = /\.(png|jpe?g|gif|webp|bmp|ico|pdf|zip|tar|gz|wasm|o|a|so|dylib|gguf|bin|mp3|mp4|mov|woff2?|ttf)$/i

export interface WorkingSetRequest {
  readonly cwd: string
  readonly trackedFiles: readonly TrackedFile[]
  readonly contextWindowTokens: number
  /** Without it the window decides. */
  readonly maxBytes?: number
  /** From the folder; they had changed before the agent began. */
  readonly initialDirtyPaths?: ReadonlySet<string>
}

interface Candidate extends Pick<TrackedFile, 'relPath' | 'absPath' | 'edited' | 'editCount' | 'recencySeq'> {
  readonly isDirty: boolean
}
interface ChosenFile extends Candidate {
  readonly text: string
  /** That it may take. */
  readonly tokens: number
}

/**
 * The files that the agent is most likely at work on, as they are now. After a compaction it needn't read them again.
 */
export async function restoreWorkingSet(
  request: WorkingSetRequest,
): Promise<{ readonly section: string; readonly restoredFiles: number }> {
  const { contextWindowTokens, cwd } = request
  const tokens = contextWindowTokens > 0 ? Math.min(Math.floor(contextWindowTokens / 4), largestTotal) : largestTotal
  const room = request.maxBytes ?? Math.min(largestSection, Math.max(2048, 3 * tokens + 512))
  if (!cwd || room < smallestSection) return { section: '', restoredFiles: 0 }

  const budget = Math.min(tokens, Math.max(64, Math.floor((room * 7) / 24)))
  const blocks: string[] = []
  let section = opening
  for (const file of await chooseFiles(await candidates(request), budget)) {
    const block = renderFile(file, room - Buffer.byteLength(section))
    if (!block) break
    blocks.push(block)
    section += block
  }
  return blocks.length > 0 ? { section, restoredFiles: blocks.length } : { section: '', restoredFiles: 0 }
}

const opening = `${summaryHeadings.workingSet}
Fresh on-disk contents of your highest-priority active files (dirty/edited ranked first). Use these directly instead of re-reading unchanged files:`

/** What the agent has touched, and what somebody has changed since it began. The most needful first. */
async function candidates({ cwd, initialDirtyPaths, trackedFiles }: WorkingSetRequest): Promise<readonly Candidate[]> {
  const dirty = new Set(await listGitDirtyPaths(cwd, mostDirtyPaths))
  const tracked = trackedFiles.map((file) => ({
    ...file,
    isDirty: dirty.has(file.relPath) && (file.edited || !initialDirtyPaths?.has(file.relPath)),
  }))
  const known = new Set(trackedFiles.map(({ relPath }) => relPath))
  const others = [...dirty]
    .filter((relPath) => !known.has(relPath) && !initialDirtyPaths?.has(relPath))
    .map((relPath) => ({
      relPath,
      absPath: path.resolve(cwd, relPath),
      edited: false,
      editCount: 0,
      recencySeq: 0,
      isDirty: true,
    }))
  return [...tracked, ...others]
    .filter(({ relPath }) => relPath !== '' && !memoryFile.test(relPath) && !noTextFile.test(relPath))
    .sort((a, b) => weight(b) - weight(a))
}

const weight = ({ edited, editCount, isDirty, recencySeq }: Candidate) =>
  (isDirty ? 100_000 : 0) + (edited ? 50_000 : 0) + 100 * Math.min(editCount, 100) + Math.min(recencySeq, 9999)

async function chooseFiles(files: readonly Candidate[], budget: number): Promise<readonly ChosenFile[]> {
  const share = Math.min(Math.floor(budget / mostFiles), largestShare)
  const chosen: ChosenFile[] = []
  for (const file of files) {
    if (chosen.length >= mostFiles) break
    const text = await readTextFile(file.absPath)
    if (text) chosen.push({ ...file, text, tokens: Math.min(Math.ceil(Buffer.byteLength(text) / 3), share) })
  }
  return chosen
}

/** "" for what is no text, too large or gone. A link might lead to where the agent may not read. */
async function readTextFile(file: string): Promise<string> {
  if (!(await isInReach(file))) return ''
  try {
    const stats = await lstat(file)
    if (!stats.isFile() || stats.size > largestFile) return ''
    const text = decodeToRead(await readFile(file))
    return text.includes('\0') ? '' : text
  } catch {
    return ''
  }
}

const cutMark = '... [truncated to per-file post-compact budget; use read with offset/limit for remaining lines]'

/** "" when there is no room for it. */
function renderFile({ edited, editCount, isDirty, relPath, text, tokens }: ChosenFile, room: number): string {
  const tags = [isDirty && 'dirty', edited && (editCount > 1 ? `edited x${editCount}` : 'edited')].filter(Boolean)
  const heading = `\n\n## File: ${relPath} [${tags.join(', ') || 'active'}, ~${tokens} tok]`
  const fence = fenceFor(text)
  const roomForText = room - Buffer.byteLength(heading) - 2 * fence.length - cutMark.length - 4
  if (roomForText < smallestRoom) return ''
  const shown = wholeLines(text, charactersIn(text, Math.min(3 * tokens, roomForText)))
  const lines = [heading, fence, shown.replace(/\n$/, ''), ...(shown.length < text.length ? [cutMark] : []), fence]
  return lines.join('\n')
}

/** Longer than any in the text, which would end it too early. */
const fenceFor = (text: string) =>
  (text.match(/`{3,}/g) ?? []).reduce((fence, run) => (run.length < fence.length ? fence : `${run}\``), '```')

/** The beginning of a text, up to the end of a line unless that would cost much of it. */
function wholeLines(text: string, length: number): string {
  if (text.length <= length) return text
  const end = text.lastIndexOf('\n', length - 1) + 1
  return text.slice(0, end > length * 0.75 ? end : length).toWellFormed()
}
