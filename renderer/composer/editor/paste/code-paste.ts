import { recordOf, trimmedTextOf } from '#shared/json/fields.ts'

/** What a code editor says of the text that it put on the clipboard. */
export interface EditorPasteMeta {
  /** The language. */
  readonly mode: string
  readonly isProse: boolean
}

/** The clipboard type under which it stands. */
export const EDITOR_PASTE_TYPE = 'vscode-editor-data'

export const proseLanguageModes: readonly string[] = [
  ...['markdown', 'mdx', 'plaintext', 'latex', 'tex', 'restructuredtext'],
  ...['git-commit', 'scminput'],
]

export function parseEditorPasteMeta(raw: string): EditorPasteMeta | null {
  try {
    const mode = trimmedTextOf(recordOf(JSON.parse(raw))?.mode)?.toLowerCase()
    return mode ? { mode, isProse: proseLanguageModes.includes(mode) } : null
  } catch {
    return null
  }
}

/** The text of the line on both sides of what is replaced. */
export interface PastePlace {
  readonly before: string
  readonly after: string
  readonly inCode: boolean
}

/** Whether a piece of code that is pasted into a sentence gets backticks. */
export function shouldWrapPasteAsInlineCode(text: string, meta: EditorPasteMeta | null, place: PastePlace): boolean {
  const { before, after, inCode } = place
  if (!meta || meta.isProse || inCode) return false
  if (!text.trim() || /[\r\n`]/.test(text)) return false
  if (!before.trim() && !after.trim()) return false
  const isInsideBackticks = before.split('`').length % 2 === 0
  const isInsideWord = /[\p{L}\p{N}_./\\-]$/u.test(before) || /^[\p{L}\p{N}_./\\-]/u.test(after)
  return !isInsideBackticks && !isInsideWord
}
