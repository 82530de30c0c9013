/*
 * Writes a whole file in two passes over the same draft. The first shows the diff while permission
 * is asked; the second, in `change`, reads the file anew, checks the draft against what was shown
 * and replaces the file.
 */
import { Effect, Schema } from 'effect'
import type { ToolContext, ToolDefinition } from '../contract/plugin.ts'
import { lineEndOf } from './apply-edit.ts'
import { type FileChanges, openPath, withFile } from './file-access.ts'
import { diffAfter, diffOf, peekText, ShownFiles } from './file-diff.ts'
import { readText, replaceFile } from './text-file.ts'

const Input = Schema.Struct({ path: Schema.String, content: Schema.String })

export const writeTool = (needs: FileChanges): ToolDefinition => ({
  name: 'write',
  description: 'Writes a whole file, with its folders. What it held before is replaced.',
  input: Input,
  execute: Effect.fnUntraced(function* ({ path: given, content }: typeof Input.Type, context: ToolContext) {
    // An empty, absent or unreadable file has no style to keep, so the content is taken as it is.
    const draft = (path: string) => {
      const before = peekText(path)
      return { path: given, before, after: before ? inStyleOf(before, content) : content }
    }
    const shown = new ShownFiles()
    const path = yield* openPath(needs, context, 'write', given, (path) => {
      const changed = draft(path)
      shown.note(path, changed)
      return diffOf([changed])
    })
    // Synchronous throughout, so no other code of this thread runs between reading and replacing.
    // `readText` is called only for its refusal.
    const change = () => {
      const changed = draft(path)
      shown.check(path, changed)
      // The model has read this sign in the place of bytes that are no letters.
      if (changed.before === undefined && content.includes('\uFFFD')) readText(path)
      // Counts encoded bytes, which may be more than the characters given.
      return { changed, bytesWritten: replaceFile(path, changed.after) }
    }
    const { bytesWritten, changed } = yield* withFile(given, () => needs.files.around(context, [path], change))
    return {
      content: `Wrote ${bytesWritten} bytes to ${given}.`,
      metadata: { path, bytesWritten, diff: yield* diffAfter([changed]) },
    }
  }),
})

/** Line ends and byte-order mark aren't shown to a model that reads a file, so it can't mean to change them. */
function inStyleOf(before: string, text: string): string {
  const mark = before.startsWith('\uFEFF') && !text.startsWith('\uFEFF') ? '\uFEFF' : ''
  // For a CRLF file "a\nb" becomes "a\r\nb". A text that has any "\r" already is left alone, or
  // its "\r\n" would become "\r\r\n".
  return mark + (lineEndOf(before) === '\r\n' && !text.includes('\r') ? text.replaceAll('\n', '\r\n') : text)
}
