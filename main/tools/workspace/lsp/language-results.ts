/** What agents are told of code. Lines and columns begin with 1; paths are seen from the workspace if they lie in it. */

export interface Diagnostic {
  readonly file: string
  readonly line: number
  readonly col: number
  readonly severity: 'error' | 'warning'
  readonly code: string
  readonly message: string
}

export interface Definition {
  readonly filePath: string
  readonly uri: string
  readonly startLine: number
  readonly endLine: number
  readonly preview: string
}

export interface Reference {
  readonly filePath: string
  readonly line: number
  readonly character: number
  readonly isDefinition: boolean
  readonly preview: string
}

export interface CodeSymbol {
  readonly name: string
  readonly kind: string
  readonly filePath: string
  readonly startLine: number
  readonly endLine: number
}

export interface CodePosition {
  /** Also a `file://` address. */
  readonly filePath: string
  readonly line: number
  readonly character?: number
  /** Its name is enough, when it stands on the line or near it. */
  readonly symbol?: string
}

export interface DiagnosticsWish {
  /** Files and folders; without any, the whole workspace. */
  readonly paths?: readonly string[]
  /** `error` leaves out all others. */
  readonly severity?: Diagnostic['severity']
}

export interface ReferencesWish extends CodePosition {
  readonly includeDeclaration?: boolean
  readonly maxResults?: number
}

export interface SymbolsWish {
  readonly filePath?: string
  readonly query?: string
}

/** The totals count what was found, also when not all of it is given. */
export interface CodeAnswers {
  diagnostics: {
    readonly diagnostics: readonly Diagnostic[]
    readonly totalCount: number
    readonly truncated: boolean
  }
  definition: { readonly definitions: readonly Definition[] }
  references: { readonly references: readonly Reference[]; readonly totalCount: number; readonly truncated: boolean }
  symbols: { readonly symbols: readonly CodeSymbol[] }
}

export interface CodeWishes {
  diagnostics: DiagnosticsWish
  definition: CodePosition
  references: ReferencesWish
  symbols: SymbolsWish
}

export type CodeQuestion = keyof CodeWishes
