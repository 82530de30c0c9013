import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { readSmall } from './edit-integrity.ts'

/** Comments and short texts in quotes, where words are no names. To look for the end of any text would take too long. */
const prose =
  /\/\*[\s\S]*?(?:\*\/|$(?![\s\S]))|^[ \t]*\*[^\n]*|(?:\/\/|#[ !])[^\n]*|'(?:[^'\\\n]|\\.){0,300}'|"(?:[^"\\\n]|\\.){0,300}"/gm

const checkedExtensions = ['.py', '.vesk', '.ts', '.tsx', '.js', '.mjs', '.rs', '.go']
/** Besides hidden folders. */
const skippedFolders = ['node_modules', 'build', 'target', 'dist', 'DerivedData', '__pycache__']
const largestFile = 32 * 1024
const mostFiles = 40
const mostHits = 5
const deepest = 6
const mostSymbols = 8
const mostChangedSymbols = 4

/** Too common to say anything. */
const commonWords: ReadonlySet<string> = new Set(
  `return import from class async await const export struct string float false true None True False self this while break continue raise except finally yield assert print super value error result index count length default other function interface public private static typedef kwargs args dict list tuple bool Optional readonly number boolean undefined null void type`.split(
    ' ',
  ),
)

/** Names other files that use what an edit has changed, as a note for the agent. Files that it has edited don't count. */
export async function scanConsumerImpact(
  folder: string,
  named: string,
  texts: { readonly old: string; readonly new: string },
  editedAbsPaths: ReadonlySet<string>,
): Promise<string | undefined> {
  const extension = path.extname(named).toLowerCase()
  if (!checkedExtensions.includes(extension) || isTestFileName(named)) return
  const edited = path.resolve(folder, named)
  const [before, after] = [texts.old, texts.new].map((text) => text.replace(prose, ' '))
  const symbols = extractEditedSymbols(before!, after!, (await readSmall(edited, largestFile)) ?? '')
  if (symbols.length === 0) return

  const hits: string[] = []
  for (const file of await listFilesByExtension(folder, extension)) {
    if (hits.length === mostHits) break
    if (file === edited || editedAbsPaths.has(file) || isTestFileName(file)) continue
    const text = await readSmall(file, largestFile)
    const symbol = text && symbols.find((name) => includesWholeWord(text, name))
    if (symbol) hits.push(`${path.relative(folder, file).replaceAll('\\', '/')} (${symbol})`)
  }
  if (hits.length === 0) return
  return `[Consumer Impact (DepSync): edited symbol(s) also referenced in untouched file(s): ${hits.join(', ')}. Inspect every consumer path (transformers, handlers, serializers, alternate callers) before finishing — do not rely on pre-edit assumptions.]`
}

/** Names that only one of the two texts has, or declares; then those that the file declares at the start of a line. */
export function extractEditedSymbols(oldText: string, newText: string, fileText: string): readonly string[] {
  const symbols = new Set<string>()
  const offer = (name: string, most: number) => {
    if (symbols.size < most && !commonWords.has(name)) symbols.add(name)
  }
  for (const [text, other] of [
    [newText, oldText],
    [oldText, newText],
  ] as const) {
    for (const { 0: name, index } of text.matchAll(/\b[A-Za-z_]\w{3,47}\b/g)) {
      if (symbols.size >= mostChangedSymbols) break
      const isDeclared = /\b(def|class|fn|function|interface|type)\s+$/.test(text.slice(Math.max(0, index - 12), index))
      if (isDeclared || !includesWholeWord(other, name)) offer(name, mostChangedSymbols)
    }
  }
  const declared = /^(?:export )?(?:class|def|fn|function|interface|type)\s+([A-Za-z_]\w{3,47})\b/gm
  for (const [, name = ''] of fileText.matchAll(declared)) offer(name, mostSymbols)
  return [...symbols]
}

/** Neither a letter, a digit nor "_" stands beside the word. */
const includesWholeWord = (text: string, word: string): boolean => new RegExp(`\\b${word}\\b`).test(text)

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
