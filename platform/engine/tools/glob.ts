import { stat } from 'node:fs/promises'
import { isAbsolute, join, matchesGlob, relative } from 'node:path'
import { Effect, Schema } from 'effect'
import type { ToolContext, ToolDefinition } from '../contract/plugin.ts'
import { type FileAccess, openPath, withFile } from './file-access.ts'
import { refusal } from './refusal.ts'
import { ripgrep } from './ripgrep.ts'

const limit = 200

const Input = Schema.Struct({
  pattern: Schema.String.annotate({ description: 'For instance "*.json" at any depth, or "src/**/*.{ts,tsx}".' }),
  path: Schema.optional(
    Schema.String.annotate({ description: 'The folder to search; the working folder when left out.' }),
  ),
})

export const globTool = (needs: FileAccess): ToolDefinition => ({
  name: 'glob',
  description: `Finds files by name, the newest first, at most ${limit}. Ignored files are left out.`,
  options: { readOnly: true },
  input: Input,
  execute: Effect.fnUntraced(function* ({ pattern, path }: typeof Input.Type, context: ToolContext) {
    const folder = path || '.'
    const cwd = yield* openPath(needs, context, 'glob', folder)
    yield* withFile(folder, async () => {
      if (!(await stat(cwd)).isDirectory()) throw refusal(`${folder} is no folder.`)
    })
    const { lines, more } = yield* ripgrep({
      cwd,
      arguments: ['--files', '--sortr=modified'],
      limit,
      keep: matcher(isAbsolute(pattern) ? relative(cwd, pattern) : pattern),
    })
    const files = lines.map((file) => join(folder, file))
    if (files.length === 0) return { content: `No files match "${pattern}".` }
    if (more) files.push(`(Only the newest ${limit}. Narrow the pattern to see others.)`)
    return { content: files.join('\n'), metadata: { truncated: more } }
  }),
})

/** A pattern without a folder fits names at any depth. */
function matcher(pattern: string): (file: string) => boolean {
  const anywhere = pattern.includes('/') ? pattern.replace(/^\.\//, '') : `**/${pattern}`
  return (file) => matchesGlob(file, anywhere)
}
