import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { slashed } from '#platform/engine/index.ts'
import { readSmall } from './edit-integrity.ts'

const checkedExtensions = ['.py', '.vesk', '.ts', '.tsx', '.js', '.mjs', '.rs', '.go']
/** Besides hidden folders. */
const skippedFolders = ['node_modules', 'build', 'target', 'dist', 'DerivedData', '__pycache__']
const largestFile = 32 * 1024
const mostFiles = 40
const mostHits = 5
const deepest = 6
const mostSymbols = 8

/** Too common to say anything. */
const commonWords: ReadonlySet<string> = new Set(
  `return import from class async await const export struct string float false true None True False self this while break continue raise except finally yield assert print super value error result index count length default other function interface public private static typedef kwargs args dict list tuple bool Optional readonly number boolean undefined null void type`.split(
    ' ',
  ),
)

/**
 * Names other files that use what an edit has renamed, taken away or declared anew, as a note for the agent. Files that it
 * has edited don't count.
 */
export async function scanConsumerImpact(
  folder: string,
  named: readonly string[],
  diff: string,
  editedAbsPaths: ReadonlySet<string>,
): Promise<string | undefined> {
  const sources = named.filter((file) => !isTestFileName(file)).map((file) => path.extname(file).toLowerCase())
  const extensions = checkedExtensions.filter((extension) => sources.includes(extension))
  const symbols = extensions.length > 0 ? extractEditedSymbols(diff) : []
  if (symbols.length === 0) return

  const hits: string[] = []
  const files = await Promise.all(extensions.map((extension) => listFilesByExtension(folder, extension)))
  for (const file of files.flat()) {
    if (hits.length === mostHits) break
    if (editedAbsPaths.has(file) || isTestFileName(file)) continue
    const text = await readSmall(file, largestFile)
    const symbol = text && symbols.find((name) => includesWholeWord(text, name))
    if (symbol) hits.push(`${slashed(path.relative(folder, file))} (${symbol})`)
  }
  if (hits.length === 0) return
  return `[Consumer Impact (DepSync): edited symbol(s) also referenced in untouched file(s): ${hits.join(', ')}. Inspect every consumer path (transformers, handlers, serializers, alternate callers) before finishing — do not rely on pre-edit assumptions.]`
}

/** Stands at the beginning of a line; elsewhere such words are prose. */
const declaration =
  /^(?:(?:export|default|declare|abstract|async|unsafe|pub(?:\(\w+\))?) )*(?:class|def|fn|func(?: \([^)]*\))?|function|interface|type) ([\p{L}_][\p{L}\p{M}\w]{3,47})(?![\p{L}\p{M}\w])/u
const body = / ?\{(?:.*\})?$/
const hasMore = /^\\ \d+ more lines/m

/** Names whose declarations a diff takes away. One that only moves to another place, or is indented anew, stays the same. */
export function extractEditedSymbols(diff: string): readonly string[] {
  // What is missing may have it again.
  if (hasMore.test(diff)) return []
  const linesWith = (sign: string) =>
    diff
      .split('\n')
      .filter((line) => line.startsWith(sign))
      .map((line) => line.slice(1).replace(/\s+/g, ' ').trim().replace(body, ''))
  const added = new Set(linesWith('+'))
  const names = linesWith('-').flatMap((line) => (added.has(line) ? [] : (declaration.exec(line)?.[1] ?? [])))
  return [...new Set(names)].filter((name) => !commonWords.has(name)).slice(0, mostSymbols)
}

/** Neither a letter, a digit nor "_" stands beside the word, in whatever script. */
const includesWholeWord = (text: string, word: string): boolean =>
  new RegExp(`(?<![\\p{L}\\p{M}\\w])${word}(?![\\p{L}\\p{M}\\w])`, 'u').test(text)

const isTestFileName = (file: string): boolean =>
  /^test_|_test\.|\.test\.|\.spec\./.test(path.basename(file).toLowerCase())

async function listFilesByExtension(root: string, extension: string): Promise<readonly string[]> {
  const files: string[] = []
  const folders = [{ folder: root, depth: 0 }]
  for (let next = folders.pop(); next && files.length < mostFiles; next = folders.pop()) {
    const { folder, depth } = next
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
    for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
      const place = path.join(folder, entry.name)
      const isHidden = entry.name.startsWith('.') || skippedFolders.includes(entry.name)
      if (entry.isDirectory() && !isHidden && depth < deepest) folders.push({ folder: place, depth: depth + 1 })
      if (entry.isFile() && path.extname(entry.name).toLowerCase() === extension) files.push(place)
    }
  }
  return files.slice(0, mostFiles)
}
