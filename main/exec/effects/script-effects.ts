import path from 'node:path'
import { changesByCode } from './code-changes.ts'
import { type Argument, type CodeCall, callsIn } from './code-texts.ts'
import { gap } from './code-values.ts'
import { databaseEffects, emptiesTables } from './database-effects.ts'
import { withFoundAs } from './fillings.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { namesKeys } from './key-places.ts'
import { isOwnAddress, operandsOf, type ProgramCall } from './program-call.ts'

/** Programs that run code, also such as stands in their arguments. */
export const runsCode = (program: string): boolean =>
  /^(?:python[\d.]*|node|deno|bun|tsx|perl|ruby|php|[gm]?awk|lua|osascript|rscript)$/.test(program)

/** What such a program plainly does beyond its folder. Its code could hide that. */
export function effectsOfCode(call: ProgramCall): readonly JudgedEffect[] {
  const { args, input = '' } = call
  const code = withFoundAs([...args, input].join('\n'), gap)
  const operands = operandsOf(args)
  const calls = callsIn(
    code,
    operands.filter((arg) => !/[(\n]/.test(arg)),
  )
  if (!calls) return [{ effect: 'unclear' }]
  const words = new Set(code.split(/\W+/))
  const isKeyNamed = call.secretVariables.some((name) => words.has(name))
  return [
    ...effectsOfScript(operands[0] ?? '-', args),
    ...(namesKeys(code) ? [{ effect: 'private' } as const] : []),
    ...(calls.some((each) => sends(each, code) || (isKeyNamed && asksElsewhere(each)))
      ? [{ effect: 'leaves' } as const]
      : []),
    ...commandsIn(calls).flatMap((line) => call.running(line)),
    ...changesByCode(call, calls),
    ...changesOfDatabases(call, code, calls),
  ]
}

const textsOf = (args: readonly Argument[]): readonly string[] => args.flatMap(({ values }) => values.flat())

const isAddress = (text: string) => /^\w+:\/\//.test(text)
const addressElsewhere = /\b\w+:\/\/(?!localhost\b|127\.|0\.0\.0\.0|\[::1\])[\w[]/
/** Where the code also names a key of the environment, that is there for the server. */
const asksElsewhere = ({ args }: CodeCall): boolean =>
  textsOf(args).some((text) => text.startsWith('http') && isAddress(text) && addressElsewhere.test(text))

const sendingCall =
  /\.(?:post|put|patch|post_form|upload_file|sendmail|send_message)$|\b(?:requests|httpx|axios)\.delete$/
const sendingMethod = /^(?:POST|PUT|PATCH|DELETE)$/
const hasSendingMethod = ({ name, values }: Argument) =>
  name === 'method' && values.some((value) => sendingMethod.test(String(value).toUpperCase()))
/** They send what they get besides the address. */
const request = /(?:^|\.)(?:urlopen|Request)$/
/** Whoever signs in at a server does something there. */
const server = /(?:^|\.)(?:SMTP(?:_SSL)?|createTransport|FTP(?:_TLS)?|SSHClient)$/

function sends({ args, name }: CodeCall, code: string): boolean {
  const texts = textsOf(args)
  if (server.test(name)) return !texts.some(isOwnAddress)
  // PHP
  if (name === 'mail' && args.length > 2) return true
  // Others may be a part of what is sent.
  const [addresses] = args.map(addressesIn).filter((found) => found.length > 0)
  const isSending =
    sendingCall.test(name) ||
    (addresses && name.endsWith('.delete')) ||
    texts.some((text) => sendingMethod.test(text)) ||
    args.some(hasSendingMethod) ||
    (request.test(name) &&
      code.includes('urllib') &&
      args.some((arg, index) => (arg.name ? arg.name === 'data' : index === 1)))
  return Boolean(isSending) && (addresses ?? [code]).some((text) => addressElsewhere.test(text))
}

/** Also `request({ hostname: 'a.test' })`. */
const addressesIn = ({ name = '', values }: Argument): readonly string[] =>
  /^host(?:name)?$/.test(name) ? values.flat().map((host) => `http://${host}`) : values.flat().filter(isAddress)

/** By the ending of the file. */
const databaseFile = /^(?:\w+:\/{3})?(.+\.(?:db3?|sqlite3?|duckdb)|:memory:)$/
const opensDatabase =
  /(?:^|\.)(?:connect|createConnection|createPool|create_engine|Database(?:Sync)?|Pool|Client|MongoClient|Redis|from_url)$/
const tellsDatabase = /(?:^|\.)(?:execute\w*|query|raw|sql)$/
const statement = /^\s*(?:select|with|insert|update|delete|drop|truncate|alter|create|merge|replace|copy|pragma)\s/i

/** Code tells a database the same as the programs that come with it. */
function changesOfDatabases(call: ProgramCall, code: string, calls: readonly CodeCall[]): readonly JudgedEffect[] {
  const opening = calls.filter(({ name }) => opensDatabase.test(name)).flatMap(({ args }) => args)
  if (!calls.some(({ name }) => opensDatabase.test(name))) {
    // Another part of the project has opened it.
    const told = calls.filter(({ name }) => tellsDatabase.test(name)).flatMap(({ args }) => textsOf(args))
    return told.some(emptiesTables) && !call.isForTests ? [{ effect: 'loses', isInDatabase: true }] : []
  }
  const statements = calls.flatMap(({ args }) => textsOf(args)).filter((text) => statement.test(text))
  const input = statements.length > 0 ? statements.join(';\n') : code
  const files = textsOf(opening).flatMap((text) => databaseFile.exec(text)?.[1] ?? [])
  if (files.length > 0)
    return files.flatMap((file) => databaseEffects({ ...call, name: 'sqlite3', args: [file], input }))
  // Without statements, it may be any other server.
  const isTold = statements.length > 0 || /mongo|redis/i.test(code)
  const args = opening.flatMap((arg) =>
    textsOf([arg]).map((text) => (arg.name === 'host' && isTold ? `host=${text}` : text)),
  )
  return databaseEffects({ ...call, name: 'psql', args, input })
}

const starting =
  /(?:^|\.)(?:system|popen\w*|(?:exec|spawn)(?:File)?Sync|spawn|execFile|execa\w*|passthru|shell_exec|subprocess\.\w+|sp\.(?:run|Popen|call|check_\w+)|create_subprocess_\w+|(?:require|child_process|cp)\.exec)$|^(?:run|exec|Popen|check_call|check_output|\|)$/
const mostCommands = 50

/** Command lines that code gives to the shell, and programs that it starts with their arguments. */
function commandsIn(calls: readonly CodeCall[]): readonly string[] {
  const lines = calls
    .filter(({ name }) => starting.test(name))
    .flatMap(({ args }) => {
      const [first, ...others] = args.filter((arg) => !arg.name && arg.values.length > 0)
      const [folder = '.'] = args.find(({ name }) => name === 'cwd')?.values.flat() ?? []
      const start = /^\.?$/.test(folder) || folder.includes(gap) ? '' : `cd ${quoted(folder)} && `
      return (first?.values ?? []).flatMap((value) => {
        const line = lineOf([value, ...others.map(({ values }) => values[0]!)].flat())
        return line ? start + line : []
      })
    })
  return [...new Set(lines)].slice(0, mostCommands)
}

/** What code puts in counts as a name that it has found. Where that stands alone, it is as good as any. */
function lineOf([program = '', ...args]: readonly string[]): string {
  if (program === gap) return ''
  // Behind a whole line stand settings.
  const words = /\s/.test(program) ? [program] : [program, ...args.map((arg) => (arg === gap ? 'name' : quoted(arg)))]
  return words.join(' ').replaceAll(gap, '$?')
}
const quoted = (word: string) => (/^[\w@%+=:,./*-]+$/.test(word) ? word : `"${word.replace(/["\\$`]/g, '\\$&')}"`)

const sendingNames = /^(publish|deploy|release|push|upload)(?:\.\w+)?$/

/** What a script is called for: `./deploy.sh`. Else it hides what it does. */
export function effectsOfScript(file: string, args: readonly string[]): readonly JudgedEffect[] {
  const [, order] = sendingNames.exec(path.posix.basename(file)) ?? []
  if (!order || args.some((arg) => /^(?:-n|-h|--help|--check|--dry-?run)$/.test(arg))) return []
  return [{ effect: 'leaves', ...(order !== 'push' && { verb: order as 'deploy' }) }]
}
