import { isFilledIn } from './fillings.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { isOwnAddress, operandsOf, type ProgramCall, valuesOf } from './program-call.ts'

export const databasePrograms = [
  'psql',
  'mysql',
  'mariadb',
  'mongosh',
  'redis-cli',
  'sqlite3',
  'duckdb',
  'dropdb',
  'pg_restore',
]

/** All that a table or more holds. */
const emptying = new RegExp(
  [
    '^dropdb ',
    '^pg_restore (?:.* )?-(?:c|-clean)(?: |$)',
    String.raw`\bdrop\s+(?:table|database|schema)\b`,
    String.raw`\btruncate\s+(?:table\s+)?["${'`'}\w]`,
    // Redis and MongoDB
    String.raw`\bflush(?:all|db)\b`,
    String.raw`\bdropDatabase\b|\.drop\(\)|\b(?:deleteMany|remove)\(\{\s*\}\)`,
  ].join('|'),
  'i',
)
const deletesAllRows = (statement: string) =>
  /\bdelete\s+from\b/i.test(statement) && !/\bwhere\b(?!\s+(?:true|1\s*=\s*1)\b)/i.test(statement)

/** Code that does so: `User.delete_all`, `User.objects.all().delete()`, `DB::table('a')->delete()`. */
const emptyingCode = new RegExp(
  [
    String.raw`\b(?:delete|destroy|drop)_all\b|(?:::|->)truncate\(\)`,
    String.raw`\ball\(\)(?:\.|->)delete\(\)|\btable\([^()]*\)->delete\(\)`,
    String.raw`\bdelete(?:Many|_many)\(\s*(?:\{\s*\}\s*)?\)|\bdrop(?:Database|_database)\(`,
    String.raw`\.flush(?:[Aa]ll|[Dd]b)\(|\.sync\(\{\s*force:\s*true\b`,
  ].join('|'),
)
const emptyingStatement = /^\s*(?:truncate|drop\s+(?:table|database|schema)|delete\s+from)\s/i

/** Whether other programs would empty tables by what they are told: `wp db query 'truncate a'`, `rails runner …`. */
export const emptiesTables = (text: string): boolean =>
  emptyingCode.test(text) || (emptyingStatement.test(text) && (deletesAllRows(text) || !/^\s*delete/i.test(text)))

/** The first word of a statement tells what it does. */
const reading =
  /^\s*(?:select|with|show|explain|describe|values|pragma \w+$|h?get\w*|keys|scan|info|ping|ttl|\\(?:[dlxz]|conninfo|timing)|\.(?:tables|schema|databases|mode|headers?)|db\.[\w.]*(?:find|count|aggregate))\b/i
const changingWord =
  /\b(?:insert|update|delete|merge|replace|drop|alter|create|truncate|copy|set|into|del|(?:insert|update|delete|replace)(?:One|Many)|setval|pg_\w+_backend)\b/i

/** There to be emptied. */
const forTests = /(?:^|[^a-z])tests?(?:[^a-z]|$)/i
/** What stands behind them is no database. */
const valuedOptions = /^-(?:\w*[cefhoPuUv]|-(?:command|eval|execute|file|host|port|user|username|set))$/
const filePrograms = ['sqlite3', 'duckdb']

/** Nothing brings back what a database has held. A server elsewhere may be the one that people use. */
export function databaseEffects(call: ProgramCall): readonly JudgedEffect[] {
  const { args, changing, input = '', name, replacing, wordsByFiles } = call
  const said = [name, ...args, input].join(' ')
  const statements = statementsOf(call)
  const isReading =
    args.some((arg) => /^(?:-l|--list|--version|--help)$/.test(arg)) ||
    (statements.length > 0 && statements.every((each) => reading.test(each) && !changingWord.test(each)))
  const isEmptying = (emptying.test(said) || statements.some(deletesAllRows)) && !isForTests(args, said)
  if (filePrograms.includes(name)) {
    const [file] = operandsOf(args)
    // It can also write what it prints into others.
    return [...changing(), ...(isReading || !file ? [] : isEmptying ? replacing(file) : changing(file))]
  }
  if (isReading) return changing()
  // Here a name without a dot is a server, too.
  const serversOf = (words: readonly string[]) => [...serversIn(words), ...valuesOf(words, '-h', '--host')]
  const told = wordsByFiles()
  const servers = serversOf(args).filter((server) => told.length === 0 || !isFilledIn(server))
  if ([...servers, ...serversOf(told)].some(isElsewhere)) return [{ effect: 'leaves' }]
  return [...changing(), { effect: isEmptying ? 'loses' : 'changes', isInDatabase: true }]
}

/** What a database is told, by options, as arguments or as if it were typed. */
function statementsOf({ args, input = '', name }: ProgramCall): readonly string[] {
  const isOperand = (arg: string, index: number) => !valuedOptions.test(args[index - 1] ?? '') && !/^\d+$/.test(arg)
  const operands = operandsOf(args.filter(isOperand))
  const behindOptions = args.flatMap((arg, index) => {
    const [, attached = []] = /^(?:--(?:command|execute|eval)=|-[ce])(.+)/s.exec(arg) ?? []
    return /^-(?:\w*[ce]|-(?:command|execute|eval))$/.test(args[index - 1] ?? '') ? arg : attached
  })
  const told =
    name === 'redis-cli' ? [operands.join(' ')] : filePrograms.includes(name) ? operands.slice(1) : behindOptions
  return [...told, input].flatMap((each) => each.split(';')).filter((each) => each.trim() !== '')
}

/**
 * Addresses of computers, as programs get them: `--dbname=postgres://…`, `"host=a.test dbname=shop"`. Here a name without a
 * dot is none.
 */
export const serversIn = (args: readonly string[]): readonly string[] =>
  args.flatMap((arg) => {
    const pairs = arg.trim().split(/\s+/)
    const hosts = pairs.flatMap((pair) => /^-*host(?:name)?=(.*\..*)/i.exec(pair)?.[1] ?? [])
    // Else it is code, or a statement.
    return [
      ...(databaseAddress.exec(arg)?.slice(1) ?? []),
      ...(pairs.every((pair) => /^[\w-]+=/.test(pair)) ? hosts : []),
    ]
  })

/** A file of settings for the real thing goes into the environment of code: nobody sees what that does there. */
const givesSettings =
  /(?:(?:^|[\s;&|])(?:source|\.)\s+|--env-file[= ]|\b(?:export|env)\s+\$\([^)]{0,200}\s|\bdotenv\s.*-e\s+)(?<file>[\w./~-]*\.env\.(?:live|prod|stag)[\w.-]*)/
const startsScript =
  /(?:^|[\s;&|(])(?:node|tsx|deno|bun|npm|npx|pnpm|yarn|python3?|uv|ruby|rails|rake|bundle|php|make)\s/
/** Without being told, these use the server that `.env` names. */
const migrators =
  /(?:^|[\s;&|(])(?:prisma\s+(?:db\s+(?:push|seed|execute)|migrate)|drizzle-kit\s+(?:push|migrate)|knex\s+(?:migrate|seed)|sequelize(?:-cli)?\s+db)\b/
const databaseAddress = /^(?:[\w-]+=)?((?:postgres|mysql|mariadb|mongodb|redis|mssql|sqlserver)[\w+]*:\/\/.*)/s

/** Programs work with the server that such a variable names. */
export function namesServerElsewhere(setting: string): boolean {
  const [, server = ''] =
    /^(?:DOCKER_(?:HOST|CONTEXT)|PGHOST|MYSQL_HOST|\w*(?:DATABASE|DB|MONGO(?:DB)?|REDIS)_UR[IL])=(.+)/.exec(setting) ??
    []
  return server !== '' && !isFilledIn(server) && !ofThisComputer.test(server) && isElsewhere(server)
}
const ofThisComputer = /^(?:(?:unix|sqlite|file):|(?:default|rootless|colima|orbstack|desktop-\w+)$)/

/** Whether a line lets code work with a database on another computer. */
export function reachesDatabase(
  line: string,
  settingsIn: (file: string) => Readonly<Record<string, string | undefined>>,
) {
  const given = startsScript.test(line) ? givesSettings.exec(line)?.groups?.file : undefined
  const file = given ?? (migrators.test(line) ? '.env' : undefined)
  const settings = file === undefined ? [] : Object.values(settingsIn(file))
  return settings.some((value = '') => databaseAddress.test(value) && isElsewhere(value))
}

export const isElsewhere = (server: string) =>
  !isOwnAddress(server) && !/^(?:\/|\w+:\/\/\/)/.test(server) && !ofContainer.test(server)
/** A database in a container goes by a name without a dot: `postgres://me@db/shop`. */
const ofContainer = /^(?!ssh:)[\w+]+:\/\/(?:[^@/]*@)?(?:[\w-]+|host\.docker\.internal)(?::\d+)?(?:[/?]|$)/

/** By the name of the database, not by that of the user. */
function isForTests(args: readonly string[], said: string): boolean {
  const chosen = [...said.matchAll(/\b(?:drop\s+database|use)\s+(?:if\s+exists\s+)?["`]?([\w-]+)/gi)]
  const given = args
    .filter((_, index) => !valuedOptions.test(args[index - 1] ?? ''))
    .map((arg) => arg.replace(/^--(?:dbname|database)=/, ''))
    .filter((arg) => !/^-|^\d+$/.test(arg))
  const names = chosen.length > 0 ? chosen.map(([, name = '']) => name) : given.slice(0, 1)
  return names.length > 0 && names.every((name) => forTests.test(name.replace(/^\w+:\/\/[^/]*\/|\?.*/g, '')))
}
