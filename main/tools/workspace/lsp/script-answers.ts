/*
 * Turns what a TypeScript language service finds into plain results with displayed paths and
 * places counted from 1. Diagnostics are filtered, sorted and cut here, while definitions,
 * references and symbols go through `sourceOf`, which looks the file up in the service's current
 * program and converts offsets to lines. A result in a file that the program doesn't hold is left
 * out. Nothing is kept between calls.
 */
import { pathToFileURL } from 'node:url'
import ts from 'typescript6'
import type { CodeSymbol, Definition, Diagnostic, Reference } from './language-results.ts'
import { displayPath, preview } from './source-files.ts'

const mostDiagnosticsOfFile = 15
const mostOutlined = 120
const mostFound = 80

type Service = ts.LanguageService

/** Errors first, and only the first of a file that has many. */
export function scriptDiagnostics(
  service: Service,
  file: string,
  root: string,
  severity?: Diagnostic['severity'],
): readonly Diagnostic[] {
  const found = [...service.getSyntacticDiagnostics(file), ...service.getSemanticDiagnostics(file)]
  return found
    .flatMap(({ category, code, file: source, messageText, start = 0 }): Diagnostic[] => {
      // Suggestions and messages have no entry in `severities` and drop out here. Asking for
      // `error` leaves out warnings too.
      const kind = severities[category]
      if (!kind || (severity === 'error' && kind !== 'error')) return []
      const { line, character } = source?.getLineAndCharacterOfPosition(start) ?? { line: 0, character: 0 }
      const message = ts.flattenDiagnosticMessageText(messageText, ' ').replace(/\s+/g, ' ')
      const place = { file: displayPath(root, file), line: line + 1, col: character + 1 }
      return [{ ...place, severity: kind, code: `TS${code}`, message }]
    })
    .sort(worstFirst)
    .slice(0, mostDiagnosticsOfFile)
}

const severities: { readonly [Category in ts.DiagnosticCategory]?: Diagnostic['severity'] } = {
  [ts.DiagnosticCategory.Error]: 'error',
  [ts.DiagnosticCategory.Warning]: 'warning',
}

export const worstFirst = (a: Diagnostic, b: Diagnostic) =>
  Number(a.severity === 'warning') - Number(b.severity === 'warning') ||
  a.file.localeCompare(b.file) ||
  a.line - b.line ||
  a.col - b.col

export function scriptDefinitions(service: Service, file: string, offset: number, root: string): Definition[] {
  // The lines cover the whole declaration where the service gives a `contextSpan`, otherwise just
  // the name. The preview is always the line on which the name stands.
  return (service.getDefinitionAtPosition(file, offset) ?? []).flatMap(({ fileName, textSpan, contextSpan }) => {
    const source = sourceOf(service, fileName)
    if (!source) return []
    return [
      {
        filePath: displayPath(root, fileName),
        uri: pathToFileURL(fileName).href,
        ...source.linesOf(contextSpan ?? textSpan),
        preview: source.preview(textSpan.start),
      },
    ]
  })
}

export function scriptReferences(service: Service, file: string, offset: number, root: string): Reference[] {
  // Several definitions can lead to the same spot. The first to reach it is kept, and the map
  // preserves the order of discovery.
  const found = new Map<string, Reference>()
  for (const { definition, references } of service.findReferences(file, offset) ?? []) {
    for (const { fileName, textSpan } of references) {
      const source = sourceOf(service, fileName)
      if (!source) continue
      const place = { filePath: displayPath(root, fileName), ...source.lineAt(textSpan.start) }
      const key = JSON.stringify(place)
      if (found.has(key)) continue
      // An import is a use, though the service takes it for the definition of what the importing file calls so.
      const isDefinition =
        definition.kind !== ts.ScriptElementKind.alias &&
        fileName === definition.fileName &&
        textSpan.start === definition.textSpan.start
      found.set(key, { ...place, isDefinition, preview: source.preview(textSpan.start) })
    }
  }
  return [...found.values()]
}

/** What a file declares, each before what stands in it. */
export function scriptOutline(service: Service, file: string, root: string, query: string): CodeSymbol[] {
  const source = sourceOf(service, file)
  const symbols: CodeSymbol[] = []
  const walk = ({ childItems = [], kind, spans, text }: ts.NavigationTree) => {
    const [span] = spans
    // Only `text` is put in lower case, so `query` must arrive that way. Children are walked even
    // when their parent doesn't match.
    if (source && span && text !== '<global>' && text.toLowerCase().includes(query)) {
      symbols.push({ name: text, kind, filePath: displayPath(root, file), ...source.linesOf(span) })
    }
    for (const item of childItems) walk(item)
  }
  walk(service.getNavigationTree(file))
  return symbols.slice(0, mostOutlined)
}

export function findScriptSymbols(service: Service, root: string, query: string): CodeSymbol[] {
  // The service itself stops at `mostFound` matches. No file name is given, so the whole project
  // is searched, and `true` leaves out declaration files.
  return service.getNavigateToItems(query, mostFound, undefined, true).flatMap(({ fileName, kind, name, textSpan }) => {
    const source = sourceOf(service, fileName)
    return source ? [{ name, kind, filePath: displayPath(root, fileName), ...source.linesOf(textSpan) }] : []
  })
}

/** A file as the service knows it, whose places are lines of it. */
function sourceOf(service: Service, file: string) {
  const source = service.getProgram()?.getSourceFile(file)
  if (!source) return undefined
  // The compiler counts lines and characters from 0, the results from 1.
  const lineAt = (offset: number) => {
    const { line, character } = source.getLineAndCharacterOfPosition(offset)
    return { line: line + 1, character: character + 1 }
  }
  return {
    lineAt,
    preview(offset: number) {
      const { line } = source.getLineAndCharacterOfPosition(offset)
      const [start, end] = source.getLineStarts().slice(line, line + 2)
      return preview(source.text.slice(start, end))
    },
    linesOf: ({ start, length }: ts.TextSpan) => ({
      startLine: lineAt(start).line,
      endLine: lineAt(start + length).line,
    }),
  }
}
