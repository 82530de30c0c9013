import { isFilledIn } from './command-parts.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { isOwnAddress, operandsOf, type ProgramCall, valuesOf } from './program-call.ts'

export const databasePrograms = ['psql', 'mysql', 'mariadb', 'mongosh', 'redis-cli', 'sqlite3', 'dropdb']

/** All that a table or more holds. */
const emptying = new RegExp(
  [
    '^dropdb ',
    String.raw`\bdrop\s+(?:table|database|schema)\b`,
    String.raw`\btruncate\s+(?:table\s+)?["${'`'}\w]`,
    // Redis and MongoDB
    String.raw`\bflush(?:all|db)\b`,
    String.raw`\bdropDatabase\b|\.drop\(\)|\b(?:deleteMany|remove)\(\{\s*\}\)`,
  ].join('|'),
  'i',
)
const deletesAllRows = (statement: string) => /\bdelete\s+from\b/i.test(statement) && !/\bwhere\b/i.test(statement)

const reading =
  /\b(?:select|show|explain|describe|get|keys|info|ping|find|count\w*)\b|(?:^|\s)(?:\\\w|\.(?!import|read|restore)\w|-l\b|--list\b)/i
const writing =
  /\b(?:insert|update|delete|merge|replace|drop|alter|create|truncate|copy|set|del|(?:insert|update|delete|replace)(?:One|Many))\b/i

/** There to be emptied. */
const forTests = /(?:^|[^a-z])tests?(?:[^a-z]|$)/i
/** What stands behind them is no database. */
const valuedOptions = /^-(?:\w*[cefhoPuUv]|-(?:command|eval|execute|file|host|port|user|username|set))$/

/** Nothing brings back what a database has held. A server elsewhere may be the one that people use. */
export function databaseEffects(call: ProgramCall): readonly JudgedEffect[] {
  const { args, changing, input = '', name, replacing, serversInFiles } = call
  const said = [name, ...args, input].join(' ')
  const isReading = reading.test(said) && !writing.test(said)
  const isEmptying = (emptying.test(said) || said.split(';').some(deletesAllRows)) && !isForTests(args, said)
  if (name === 'sqlite3') {
    const [file] = operandsOf(args)
    return isReading || !file ? changing() : isEmptying ? replacing(file) : changing(file)
  }
  const servers = [...args.filter((arg) => /^[\w+]+:\/\//.test(arg)), ...valuesOf(args, '-h', '--host')]
  if ([...servers, ...(isReading ? [] : serversInFiles())].some(isElsewhere)) return [{ effect: 'leaves' }]
  return [...changing(), ...(isEmptying ? [{ effect: 'loses' } as const] : [])]
}

/** A file of settings for the real thing goes into the environment of code: nobody sees what that does there. */
const givesSettings =
  /(?:(?:^|[\s;&|])(?:source|\.)\s+|--env-file[= ]|\b(?:export|env)\s+\$\([^)]*\s|\bdotenv\s.*-e\s+)(?<file>[\w./~-]*\.env\.(?:live|prod|stag)[\w.-]*)/
const runsCode = /(?:^|[\s;&|(])(?:node|tsx|deno|bun|npm|npx|pnpm|yarn|python3?|uv|ruby|rails|rake|bundle|php|make)\s/
/** Without being told, these use the server that `.env` names. */
const migrators =
  /(?:^|[\s;&|(])(?:prisma\s+(?:db\s+(?:push|seed|execute)|migrate)|drizzle-kit\s+(?:push|migrate)|knex\s+(?:migrate|seed)|sequelize(?:-cli)?\s+db)\b/
const databaseAddress = /^(?:postgres|mysql|mariadb|mongodb|redis|mssql|sqlserver)[\w+]*:\/\//

/** Programs work with the server that such a variable names. */
export function namesServerElsewhere(setting: string): boolean {
  const [, server = ''] =
    /^(?:DOCKER_HOST|PGHOST|MYSQL_HOST|\w*(?:DATABASE|DB|MONGO(?:DB)?|REDIS)_UR[IL])=(.+)/.exec(setting) ?? []
  return server !== '' && !isFilledIn(server) && !/^(?:unix|sqlite|file):/.test(server) && isElsewhere(server)
}

/** Whether a line lets code work with a database on another computer. */
export function reachesDatabase(
  line: string,
  settingsIn: (file: string) => Readonly<Record<string, string | undefined>>,
) {
  const given = runsCode.test(line) ? givesSettings.exec(line)?.groups?.file : undefined
  const file = given ?? (migrators.test(line) ? '.env' : undefined)
  const settings = file === undefined ? [] : Object.values(settingsIn(file))
  return settings.some((value = '') => databaseAddress.test(value) && isElsewhere(value))
}

const isElsewhere = (server: string) =>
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
