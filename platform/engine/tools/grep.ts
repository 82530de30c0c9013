import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import { Effect, Schema } from 'effect'
import type { MatchesFoundEvent, ToolContext, ToolDefinition } from '../contract/plugin.ts'
import type { EngineParts } from '../parts.ts'
import { type FileAccess, openPath, withFile } from './file-access.ts'
import { refusal } from './refusal.ts'
import { ripgrep, type Search } from './ripgrep.ts'
import { fileOf, shownName } from './search-lines.ts'
import { oldCodesOf } from './text-encoding.ts'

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

export interface SearchNeeds extends FileAccess {
  readonly hooks: Pick<EngineParts['hooks'], 'run'>
}

export const grepTool = (needs: SearchNeeds): ToolDefinition => ({
  name: 'grep',
  description: `Searches in files. Gives path:line:text, at most ${limit}. Ignored files are left out.`,
  options: { readOnly: true },
  input: Input,
  execute: Effect.fnUntraced(function* ({ pattern, path, include }: typeof Input.Type, context: ToolContext) {
    const place = path || '.'
    const opened = yield* openPath(needs, context, 'grep', place)
    yield* withFile(place, async () => {
      const stats = await stat(opened)
      if (!stats.isFile() && !stats.isDirectory()) throw refusal(`${place} is no regular file.`)
    })
    const cwd = context.location.directory
    const searched = existsSync(resolve(cwd, place)) ? place : opened
    const wanted = include ? filesLike(include) : undefined
    const { found, more } = yield* ripgrep({
      cwd,
      arguments: [
        '--line-number',
        '--with-filename',
        '--no-heading',
        '--color=never',
        '--engine=auto',
        `--max-columns=${longestLine}`,
        '--max-columns-preview',
        ...(/\\n|\n/.test(pattern) ? ['--multiline'] : []),
        ...(wanted?.arguments ?? []),
        '--regexp',
        inEverySpelling(pattern),
        '--',
        searched,
      ],
      finds: 'matches',
      limit,
      only: wanted?.only,
    })
    if (found.length === 0) return { content: 'No matches found.' }
    const placeOf = (match: string) => resolve(cwd, fileOf(match))
    const { agent, id, messageID, sessionID } = context
    const event: MatchesFoundEvent = {
      agent,
      id,
      messageID,
      sessionID,
      searched: resolve(cwd, searched),
      files: [...new Set(found.map(placeOf))],
    }
    yield* needs.hooks.run('matches.found', event).pipe(Effect.mapError(({ message }) => refusal(message)))
    const open = new Set(event.files)
    const shown = found.filter((match) => open.has(placeOf(match)))
    const lines = shown.toSorted(byFile).map(lineOf)
    if (more) lines.push(`(Only ${shown.length} of the matches. Narrow the search to see others.)`)
    if (event.note) lines.push(event.note)
    return { content: lines.join('\n'), metadata: { truncated: more } }
  }),
})

/**
 * A Mac may have written "ä" as two characters, and an old program as other bytes. A pattern stays as it is where a letter
 * may be part of a set, or where the search needs an engine that knows no bytes.
 */
function inEverySpelling(pattern: string): string {
  if (/\[|\(\?|\\[^\WbBdDsSwWnrt]/.test(pattern)) return pattern
  return pattern.replace(/[^\0-\x7F]/gu, (letter, index: number) => {
    const hasNeighbour =
      /[\p{L}\d ]$/u.test(pattern.slice(0, index)) || /^[\p{L}\d ]/u.test(pattern.slice(index + letter.length))
    // Bytes from 80 to BF also stand within letters of today, so alone they would find those.
    const codes = oldCodesOf(letter).filter((code) => hasNeighbour || !/[\x80-\xBF]/.test(code))
    const bytes = codes.map((code) => `(?-u:${Buffer.from(code, 'latin1').toString('hex').replace(/../g, '\\x$&')})`)
    return `(?:${[...new Set([letter, letter.normalize('NFD'), ...bytes])].join('|')})`
  })
}

/** Leaves only files that fit a glob. Given to ripgrep as a glob, it would bring ignored files back. */
function filesLike(include: string): Pick<Search, 'arguments' | 'only'> {
  if (include.startsWith('!')) return { arguments: ['NFC', 'NFD'].map((form) => `--glob=${include.normalize(form)}`) }
  // Types know only names, letter by letter, but spare the reading of all other files.
  const name = /\[|\{[^}]*\/|[^ -~]/.test(include) ? '*' : basename(include)
  return {
    arguments: [`--type-add=included:${name}`, '--type=included'],
    only: include,
  }
}

function lineOf(match: string): string {
  const name = fileOf(match)
  return `${shownName(name.replace(/^\.\//, ''))}:${match.slice(name.length + 1)}`
}

/** The search looks into several files at once, so their order is a matter of chance. */
const byFile = (a: string, b: string) => fileOf(a).localeCompare(fileOf(b))
