import path from 'node:path'
import { changesByCode } from './code-changes.ts'
import { databaseEffects } from './database-effects.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { namesKeys } from './key-places.ts'
import { operandsOf, type ProgramCall } from './program-call.ts'

/** Programs that run code, also such as stands in their arguments. */
export const runsCode = (program: string): boolean =>
  /^(?:python[\d.]*|node|deno|bun|tsx|perl|ruby|php|[gm]?awk|lua|osascript|rscript)$/.test(program)

const sending = /\.(?:post|put|patch|post_form|upload_file|sendmail)\s*\(|["'`](?:POST|PUT|PATCH)["'`]/
const addressElsewhere = /\b\w+:\/\/(?!localhost\b|127\.|0\.0\.0\.0|\[::1\])[\w[]/

/** What such a program plainly does beyond its folder. Its code could hide that. */
export function effectsOfCode(call: ProgramCall): readonly JudgedEffect[] {
  const { args, input = '' } = call
  const code = [...args, input].join('\n')
  const [script = '-'] = operandsOf(args)
  return [
    ...effectsOfScript(script, args),
    ...(namesKeys(code) ? [{ effect: 'private' } as const] : []),
    ...(sending.test(code) && addressElsewhere.test(code) ? [{ effect: 'leaves' } as const] : []),
    ...commandsIn(code).flatMap((line) => call.running(line)),
    ...changesByCode(call, code),
    ...changesOfDatabases(call, code),
  ]
}

const mostNamed = 20
/** By the ending of the file, or the address of the server. */
const databaseFile = /["'`](?:\w+:\/{3})?([^"'`\n]+\.(?:db3?|sqlite3?|duckdb)|:memory:)["'`]/g
const databaseServer =
  /["'`]((?:postgres|mysql|mariadb|mongodb|redis)[\w+]*:\/\/[^"'`\n]+)|\b(?:dbname|database)\W{1,4}([\w-]+)/g
const opensDatabase = /\b(?:connect|createConnection|createPool|create_engine|Database|Pool|Client|Redis)\s*\(|sqlite/

/** Code tells a database the same as the programs that come with it. */
function changesOfDatabases(call: ProgramCall, code: string): readonly JudgedEffect[] {
  if (!opensDatabase.test(code)) return []
  const files = [...code.matchAll(databaseFile).take(mostNamed)].map(([, file = '']) => file)
  const servers = [...code.matchAll(databaseServer).take(mostNamed)].map(([, address, name = '']) => address ?? name)
  return files.length > 0
    ? files.flatMap((file) => databaseEffects({ ...call, name: 'sqlite3', args: [file], input: code }))
    : databaseEffects({ ...call, name: 'psql', args: servers, input: code })
}

const starting =
  /\b(?:system|popen|subprocess\.\w+|(?:exec|spawn)(?:File)?Sync|spawn|execFile|passthru|shell_exec)\s*\(?|(?<![.\w])(?:run|exec|Popen)\(|\|\s*(?=")/g
const nextText = /[\s,[]*[bfr]?(["'`])((?:\\.|(?!\1)[^\\\n])*)\1/y
const mostCommands = 50

/** Command lines that code gives to the shell, and programs that it starts with their arguments. */
function commandsIn(code: string): readonly string[] {
  return [...code.matchAll(starting).take(mostCommands)].flatMap(({ 0: all, index }) => {
    const words: string[] = []
    nextText.lastIndex = index + all.length
    for (let text = nextText.exec(code); text && words.length < mostCommands; text = nextText.exec(code))
      // What the code fills in, nobody knows.
      words.push(text[2]!.replace(/\\(["'`])/g, '$1').replace(/[$#]?\{[^{}]*\}/g, '$1'))
    return words.length > 0 ? words.join(' ') : []
  })
}

const sendingNames = /^(publish|deploy|release|push|upload)(?:\.\w+)?$/

/** What a script is called for: `./deploy.sh`. Else it hides what it does. */
export function effectsOfScript(file: string, args: readonly string[]): readonly JudgedEffect[] {
  const [, order] = sendingNames.exec(path.posix.basename(file)) ?? []
  if (!order || args.some((arg) => /^(?:-n|-h|--help|--check|--dry-?run)$/.test(arg))) return []
  return [{ effect: 'leaves', ...(order !== 'push' && { verb: order as 'deploy' }) }]
}
