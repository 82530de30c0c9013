import { Effect, Schema } from 'effect'
import type { ToolContext, ToolDefinition } from '../contract/plugin.ts'
import type { EngineParts } from '../parts.ts'
import { type FileAccess, openPath, withFile } from './file-access.ts'
import { diffOf, peekText } from './file-diff.ts'
import { replaceFile } from './text-file.ts'

const Input = Schema.Struct({ path: Schema.String, content: Schema.String })

export const writeTool = (needs: FileAccess & Pick<EngineParts, 'files'>): ToolDefinition => ({
  name: 'write',
  description: 'Writes a whole file, with its folders. What it held before is replaced.',
  input: Input,
  execute: Effect.fnUntraced(function* ({ path: given, content }: typeof Input.Type, context: ToolContext) {
    const path = yield* openPath(needs, context, 'write', given)
    const change = withFile(given, () => {
      const before = peekText(path)
      replaceFile(path, content)
      return before
    })
    const before = yield* needs.files.around(context, [path], change)
    const bytesWritten = Buffer.byteLength(content)
    return {
      content: `Wrote ${bytesWritten} bytes to ${given}.`,
      metadata: { path, bytesWritten, diff: diffOf([{ path: given, before, after: content }]) },
    }
  }),
})
