/*
 * Answers questions about `.vesk` code by matching text line by line, without a compiler.
 * `linesOf` turns a text into numbered lines and marks those that declare something; the searches
 * filter and reshape that stream. Lines are produced lazily, so a file is read only when the
 * search gets to it.
 */
import { pathToFileURL } from 'node:url'
import type { CodeSymbol, Definition, Reference } from './language-results.ts'
import { wordPattern } from './line-position.ts'
import { collectSources, displayPath, preview, trySource, veskExtensions } from './source-files.ts'

const filesSearched = 500
const filesSearchedForSymbols = 300

/**
 * Matches only at the start of a line: `pub fn run()` gives the kind `fn` and the name `run`.
 */
const declaration = /^\s*(?:pub\s+)?(proc|fn|struct|enum|const|type)\s+([A-Za-z_]\w*)\b/

interface Line {
  readonly file: string
  readonly line: number
  readonly text: string
  readonly declares?: { readonly kind: string; readonly name: string }
}

export const veskDefinitions = (root: string, name: string): Definition[] =>
  linesBelow(root, filesSearched)
    .filter(({ declares }) => declares?.name === name)
    .map(({ file, line, text }) => ({
      filePath: displayPath(root, file),
      uri: pathToFileURL(file).href,
      startLine: line,
      endLine: line,
      preview: preview(text),
    }))
    .toArray()

/** Every line that names it, with the first place there. */
export function veskReferences(root: string, name: string): Reference[] {
  const word = wordPattern(name)
  return linesBelow(root, filesSearched)
    .flatMap(({ declares, file, line, text }) => {
      // Counted from 0, or -1 when the line doesn't name it. Further uses in the same line add no
      // result.
      const index = text.search(word)
      const place = { filePath: displayPath(root, file), line, character: index + 1 }
      return index < 0 ? [] : [{ ...place, isDefinition: declares?.name === name, preview: preview(text) }]
    })
    .toArray()
}

export const veskOutline = (root: string, file: string, text: string, query: string): CodeSymbol[] =>
  symbolsIn(root, linesOf(file, text), query)

export const findVeskSymbols = (root: string, query: string): CodeSymbol[] =>
  symbolsIn(root, linesBelow(root, filesSearchedForSymbols), query)

/**
 * `query` must be in lower case, as only the declared name is converted.
 */
const symbolsIn = (root: string, lines: IteratorObject<Line>, query: string): CodeSymbol[] =>
  lines
    .flatMap(({ declares, file, line }) =>
      declares?.name.toLowerCase().includes(query)
        ? [{ ...declares, filePath: displayPath(root, file), startLine: line, endLine: line }]
        : [],
    )
    .toArray()

function* linesBelow(root: string, limit: number): Generator<Line> {
  // A file that can't be read counts as one empty line, which declares nothing, so the search goes
  // on.
  for (const file of collectSources(root, veskExtensions, limit)) yield* linesOf(file, trySource(file) ?? '')
}

function* linesOf(file: string, source: string): Generator<Line> {
  for (const [index, text] of source.split('\n').entries()) {
    // Without a match both stay undefined, and the spread below adds no `declares`.
    const [, kind, name] = declaration.exec(text) ?? []
    yield { file, text, line: index + 1, ...(kind && name && { declares: { kind, name } }) }
  }
}
