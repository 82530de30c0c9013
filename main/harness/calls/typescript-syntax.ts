/** For a thread: the compiler takes long to load, and a long file long to read. */

/** Gives the first error of a text that can't be TypeScript, as a model reads it; nothing about types. */
export async function findTypeScriptError(fileName: string, text: string): Promise<string | undefined> {
  const { default: ts } = await import('typescript6')
  const { ESNext } = ts.ScriptTarget
  const jsx = fileName.toLowerCase().endsWith('.tsx') ? ts.JsxEmit.ReactJSX : ts.JsxEmit.Preserve
  const compilerOptions = { target: ESNext, module: ts.ModuleKind.ESNext, jsx }
  const { diagnostics = [] } = ts.transpileModule(text, { fileName, reportDiagnostics: true, compilerOptions })
  const error = diagnostics.find(({ category }) => category === ts.DiagnosticCategory.Error)
  if (!error) return
  const { line, character } = error.file?.getLineAndCharacterOfPosition(error.start ?? 0) ?? {}
  const place = line === undefined || character === undefined ? '' : ` line ${line + 1}:${character + 1}`
  return `${place} (TS${error.code}: ${ts.flattenDiagnosticMessageText(error.messageText, ' ')})`
}
