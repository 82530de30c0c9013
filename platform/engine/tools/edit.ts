/*
 * Turns a call into the new text of one file, and works that text out anew whenever it is needed:
 * for the diff, if whoever is asked for permission looks at it, and again inside `change`, from
 * the file as it stands once permission is given. An empty `oldString` leads to `newFile`,
 * anything else to `editedFile`. Both give the old and the new text with a count, or throw a
 * refusal that becomes the tool's error.
 */
import { statSync } from 'node:fs'
import { Effect, Schema } from 'effect'
import type { ToolContext, ToolDefinition } from '../contract/plugin.ts'
import { applyEdit } from './apply-edit.ts'
import { type FileChanges, openPath, withFile } from './file-access.ts'
import { diffAfter, diffOf } from './file-diff.ts'
import { refusal } from './refusal.ts'
import { readText, replaceFile } from './text-file.ts'

const Input = Schema.Struct({
  path: Schema.String,
  oldString: Schema.String.annotate({
    description:
      'The text to replace, exactly as it stands in the file. It must occur only once. Empty: makes a new file.',
  }),
  newString: Schema.String,
  replaceAll: Schema.optional(Schema.Boolean.annotate({ description: 'Replace every occurrence.' })),
})
type Input = typeof Input.Type

export const editTool = (needs: FileChanges): ToolDefinition => ({
  name: 'edit',
  description: 'Replaces a text in a file. Read the file first.',
  input: Input,
  execute: Effect.fnUntraced(function* (input: Input, context: ToolContext) {
    const edit = (path: string) => (input.oldString === '' ? newFile(path, input) : editedFile(path, input))
    const changedBy = ({ before, text }: ReturnType<typeof edit>) => [{ path: input.path, before, after: text }]
    const path = yield* openPath(needs, context, 'edit', input.path, (path) => diffOf(changedBy(edit(path))))
    const change = () => {
      // Reading and replacing are synchronous, with no turn of the event loop between them, so no
      // other edit in this process can slip in and be lost.
      const edited = edit(path)
      return { ...edited, size: replaceFile(path, edited.text) }
    }
    const edited = yield* withFile(input.path, () => needs.files.around(context, [path], change))
    return {
      content: `Applied ${edited.count} edit(s) to ${input.path} (${edited.size} bytes).`,
      metadata: { path, appliedEdits: edited.count, diff: yield* diffAfter(changedBy(edited)) },
    }
  }),
})

function editedFile(path: string, { path: given, oldString, newString, replaceAll }: Input) {
  const before = readText(path)
  const edited = applyEdit(before, oldString, newString)
  const { count } = edited
  if (count === 0) {
    throw refusal(`oldString not found in ${given}. Read ${given} first to verify exact text and whitespace.`)
  }
  if (count > 1 && !replaceAll) {
    throw refusal(
      `oldString matched ${count} times in ${given}. Provide more surrounding context or set replaceAll: true.`,
    )
  }
  return { ...edited, before }
}

function newFile(path: string, { newString }: Input) {
  // A missing file gives undefined and an empty one 0, so both may be filled. A single byte is
  // enough for the refusal.
  if (statSync(path, { throwIfNoEntry: false })?.size) {
    throw refusal('oldString must be non-empty when editing an existing file.')
  }
  return { text: newString, count: 1, before: null }
}
