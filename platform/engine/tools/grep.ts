import { stat } from 'node:fs/promises'
import { Effect, Schema } from 'effect'
import type { ToolContext, ToolDefinition } from '../contract/plugin.ts'
import { type FileAccess, openPath, withFile } from './file-access.ts'
import { ripgrep } from './ripgrep.ts'

const limit = 200
/** In characters; the rest of a longer line is left out. */
const longestLine = 500

const Input = Schema.Struct({
  pattern: Schema.String.annotate({ description: 'A regular expression.' }),
  path: Schema.optional(
    Schema.String.annotate({ description: 'The file or folder to search; the working folder when left out.' }),
  ),
  include: Schema.optional(
    Schema.String.annotate({ description: 'Only files that fit this glob, for instance "*.ts".' }),
  ),
})

export const grepTool = (needs: FileAccess): ToolDefinition => ({
  name: 'grep',
  description: `Searches in files. Gives path:line:text, at most ${limit}. Ignored files are left out.`,
  options: { readOnly: true },
  input: Input,
  execute: Effect.fnUntraced(function* ({ pattern, path, include }: typeof Input.Type, context: ToolContext) {
    const place = path || '.'
    const opened = yield* openPath(needs, context, 'grep', place)
    yield* withFile(place, () => stat(opened))
    const { lines, more } = yield* ripgrep({
      cwd: context.location.directory,
      arguments: [
        '--line-number',
        '--with-filename',
        '--no-heading',
        '--color=never',
        '--engine=auto',
        `--max-columns=${longestLine}`,
        '--max-columns-preview',
        ...(include ? [`--glob=${include}`] : []),
        '--regexp',
        pattern,
        '--',
        place,
      ],
      limit,
    })
    if (lines.length === 0) return { content: 'No matches found.' }
    const found = lines.map((line) => line.replace(/^\.\//, '')).sort(byFile)
    if (more) found.push(`(Only ${limit} of the matches. Narrow the search to see others.)`)
    return { content: found.join('\n'), metadata: { truncated: more } }
  }),
})

/** The search looks into several files at once, so their order is a matter of chance. */
const byFile = (a: string, b: string) => fileOf(a).localeCompare(fileOf(b))
const fileOf = (line: string) => line.slice(0, line.search(/:\d+:/))
