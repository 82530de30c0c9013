/*
 * Lists the files below one folder whose paths fit a glob. The folder has to pass `openPath` and
 * prove to be a directory before the pattern is brought into a form relative to it and handed to
 * `ripgrep`. What is found there gets the folder put in front again, as the caller wrote it:
 * "a.ts" found in "src" is shown as "src/a.ts".
 */
import { stat } from 'node:fs/promises'
import { isAbsolute, join, relative } from 'node:path'
import { Effect, Schema } from 'effect'
import type { ToolContext, ToolDefinition } from '../contract/plugin.ts'
import { type FileAccess, openPath, withFile } from './file-access.ts'
import { refusal } from './refusal.ts'
import { slashed } from './resolve-links.ts'
import { ripgrep } from './ripgrep.ts'
import { shownName } from './search-lines.ts'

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
    const wanted = isAbsolute(pattern) ? relative(cwd, pattern) : pattern
    // Only a whole ".." at the start counts: "../a" is refused, "..a/b" is not. An absolute
    // pattern outside the folder has just become such a path.
    if (/^\.\.([/\\]|$)/.test(wanted)) {
      return yield* refusal(`"${pattern}" leads out of the folder that is searched. Name another one as path.`)
    }
    // Sorted by change time, newest first, so the limit cuts off the oldest.
    const { found, more } = yield* ripgrep({
      cwd,
      arguments: ['--files', '--sortr=modified'],
      finds: 'files',
      limit,
      only: wanted,
    })
    const files = found.map((file) => shownName(slashed(join(folder, file))))
    if (files.length === 0) return { content: `No files match "${pattern}".` }
    if (more) files.push(`(Only the newest ${limit}. Narrow the pattern to see others.)`)
    return { content: files.join('\n'), metadata: { truncated: more } }
  }),
})
