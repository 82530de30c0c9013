import { readdir, realpath } from 'node:fs/promises'
import path from 'node:path'
import { decodeToRead, slashed } from '#platform/engine/index.ts'
import { readFoundFile } from '../../../exec/workspace/found-file.ts'
import { hashOf } from '../../../harness/core/tracked-files.ts'
import { fileInside } from '../file-inside.ts'
import { type BriefingChunk, longestFullText } from './chunk-fidelity.ts'

export interface PromptTarget {
  readonly chunk: BriefingChunk
  readonly file: BriefedFile
}

export interface BriefedFile {
  readonly absPath: string
  /** As it was when it was read. */
  readonly diskHash: string
}

/** Who needs the others looks for them. */
const searchLimitMs = 400

const mostTargets = 8
const longestPath = 400
const mostLines = 80
const mostFolders = 64
const largestFile = 2 * 1024 * 1024
const longestBeginning = 800
const outlineLimits = { lines: 16, chars: 120 }
const skippedFolders = ['node_modules', 'dist', 'vendor']

/** Files that a prompt names and the folder holds: short ones whole, of others what they declare. */
export async function findPromptTargets(folder: string, prompt: string): Promise<readonly PromptTarget[]> {
  const late = AbortSignal.timeout(searchLimitMs)
  const found: (PromptTarget | undefined)[] = []
  const search = async () => {
    const root = await realpath(folder)
    const read = async (named: string, index: number) => {
      found[index] = await readTarget(root, named, late).catch(() => undefined)
    }
    await Promise.all(extractPromptPaths(prompt).map(read))
  }
  const isOver = new Promise((resolve) => late.addEventListener('abort', resolve))
  await Promise.race([search().catch(() => {}), isOver]) // the folder may be gone
  const targets = found.filter((target) => target !== undefined)
  return [...new Map(targets.map((target) => [target.file.absPath, target])).values()]
}

export function extractPromptPaths(prompt: string): readonly string[] {
  const text = prompt.replace(/https?:\/\/\S+/gi, ' ')
  // People also paste data, which is one very long word.
  const words = (text.match(pathLetters) ?? []).filter(({ length }) => length <= longestPath)
  const names = words.flatMap((word) => word.match(paths) ?? [])
  return [...new Set(names)].slice(0, mostTargets)
}

/** Accents belong to names. Other scripts don't: "設定はsrc/sum.jsを" has no blanks around one. */
const letters = String.raw`[\w\p{Script=Latin}\u0300-\u036f.-]`
const pathLetters = new RegExp(`(?:${letters}|/)+`, 'gu')
const paths = new RegExp(`/?(?:${letters}+/)*${letters}+\\.[A-Za-z0-9]{1,8}(?!\\w)`, 'gu')

async function readTarget(root: string, named: string, late: AbortSignal): Promise<PromptTarget | undefined> {
  const file = (await fileInside(root, named)) ?? (await searchFile(root, named, late))
  const content = file && (await readFoundFile(file, { inside: root, most: largestFile }))
  if (!content) return
  const text = decodeToRead(content)
  if (text.includes('\0')) return // no text
  const label = slashed(path.relative(root, file))
  const lines = text.split(/\r?\n/).length
  const whole = `File ${label} (${lines} lines, exact content):\n${text}`
  const isExact = lines <= mostLines && whole.length <= longestFullText
  const rawText = isExact
    ? whole
    : `File ${label} (${lines} lines) symbol outline:\n${buildSymbolOutline(text) || text.slice(0, longestBeginning)}`
  return { file: { absPath: file, diskHash: hashOf(content) }, chunk: { kind: 'target_file', label, rawText, isExact } }
}

/** Looks for a file that was named without its folder, the nearest first. */
async function searchFile(root: string, name: string, late: AbortSignal): Promise<string | undefined> {
  if (name.includes('/')) return
  const look = name.normalize()
  const folders = [root]
  for (const folder of folders) {
    if (late.aborted) return
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
    if (entries.some((entry) => entry.isFile() && entry.name.normalize() === look))
      return fileInside(root, path.join(folder, name))
    for (const entry of entries) {
      const isSearched = entry.isDirectory() && !entry.name.startsWith('.') && !skippedFolders.includes(entry.name)
      // A list that grows while it is walked through.
      if (isSearched && folders.length < mostFolders) folders.push(path.join(folder, entry.name))
    }
  }
}

const declaration = /^\s*(export\s+)?(async\s+)?(function|class|interface|type|const|def|struct)\s+\w|^\w+\s*::\s*\(/

/** The lines that declare something, with their numbers. */
export function buildSymbolOutline(text: string): string {
  const declared = text.split(/\r?\n/).flatMap((line, index) => {
    return declaration.test(line) ? [`L${index + 1}: ${line.trim().slice(0, outlineLimits.chars)}`] : []
  })
  return declared.slice(0, outlineLimits.lines).join('\n')
}
