import type { JudgedEffect } from './judged-effect.ts'
import { isOwnAddress, operandsOf, type ProgramCall, valuesOf } from './program-call.ts'

export const databasePrograms = ['psql', 'mysql', 'mariadb', 'mongosh', 'redis-cli', 'sqlite3', 'dropdb']

/** All that a table or more holds. */
const emptying =
  /^dropdb |\bdrop\s+(?:table|database|schema)\b|\btruncate\s+(?:table\s+)?["`\w]|\bflush(?:all|db)\b|\bdropDatabase\b|\.drop\(\)|\b(?:deleteMany|remove)\(\{\s*\}\)/i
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

const isElsewhere = (server: string) => !isOwnAddress(server) && !/^(?:\/|\w+:\/\/\/)/.test(server)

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
