import { type JsonRecord, listOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import type { NewServer } from '../commands/tools-commands.ts'

/** What a person has entered of a tool server. */
export interface EnteredServer {
  readonly name: string
  /** The address of a service, or how a program on this computer is started. */
  readonly place: string
  /** A token for a service, variables for a program. */
  readonly secret: string
}

/** Describes a server as the host takes it, or says why it can't be read. */
export function newServer(kind: 'address' | 'command', { name, place, secret }: EnteredServer): NewServer | string {
  const names = { name, displayName: name }
  if (kind === 'address') {
    const accessToken = secret.replace(/^\s*(?:Authorization:\s*)?Bearer\s+/i, '')
    return { ...names, transport: 'http', url: place, ...(accessToken && { accessToken }) }
  }
  const variables = readVariables(secret)
  if (typeof variables === 'string') return variables
  const [copied, ...others] = serversIn(readCopied(place) ?? {})
  if (copied && others.length === 0) return { ...names, ...asCopied(copied, variables) }
  if (/^\s*(?:"[^"]*"\s*:\s*)?\{/.test(place)) {
    return 'No single server can be read here. Enter its command, such as npx -y some-server, and its variables below.'
  }
  const words = splitCommand(place)
  // Variables may stand before the program, as in `KEY=a npx server`.
  const start = words.findIndex((word) => !/^\w+=/.test(word))
  const first = words.slice(0, start).map((word) => word.split(/=(.*)/s, 2))
  const [command = '', ...args] = words.slice(start)
  return { ...names, transport: 'stdio', command, args, env: { ...Object.fromEntries(first), ...variables } }
}

/** Most servers tell what to write into another program's settings. It is copied with the braces around it or without. */
function readCopied(text: string): JsonRecord | undefined {
  const entries = text.trim().replace(/,$/, '')
  return parseRecord(entries.startsWith('{') ? entries : `{${entries}}`)
}

/** However deep they lie: each program has another name for its list. */
const serversIn = (record: JsonRecord): readonly JsonRecord[] =>
  textOf(record.command) || textOf(record.url) ? [record] : listOf(Object.values(record), recordOf).flatMap(serversIn)

/** What was entered by hand goes before what stands there, which may be "<your key>". */
function asCopied({ args, command, env, headers, url }: JsonRecord, entered: Texts): Omit<NewServer, 'name'> {
  const program = textOf(command)
  if (!program) return { transport: 'http', url: textOf(url), headers: { ...textsIn(headers), ...entered } }
  const words = Array.isArray(args) ? args.map(String) : []
  return { transport: 'stdio', command: program, args: words, env: { ...textsIn(env), ...entered } }
}

type Texts = Readonly<Record<string, string>>

const textsIn = (record: unknown): Texts =>
  Object.fromEntries(Object.entries(recordOf(record) ?? {}).map(([name, value]) => [name, String(value)]))

/** Variables as a shell, a list or another program's settings has them, or which line is none. */
function readVariables(text: string): Texts | string {
  const copied = readCopied(text)
  if (copied) return textsIn(recordOf((serversIn(copied)[0] ?? copied).env) ?? copied)
  const variables: Record<string, string> = {}
  for (const [index, line] of text.split('\n').entries()) {
    if (/^\s*(?:#|$)/.test(line)) continue
    const [, , name, value = ''] =
      /^\s*(?:export\s+|set\s+)?(["']?)([a-z_][\w.-]*)\1\s*[=:]\s*(.*?)\s*$/i.exec(line) ?? []
    if (!name) return `Line ${index + 1} of the variables isn't written as NAME=value.`
    if (value) variables[name] = unquote(value)
  }
  return variables
}

/** A value as a shell reads it. One that is only partly in quotes may be JSON, and stays. */
function unquote(value: string): string {
  const [, plain, escaped] = /^(?:'([^']*)'|"((?:\\.|[^"\\])*)"),?$/.exec(value) ?? []
  return plain ?? escaped?.replace(/\\(["\\$`])/g, '$1') ?? value
}

/** Words as a command line has them; quotes hold words together. */
const splitCommand = (text: string): string[] =>
  (text.match(/(?:"[^"]*"|'[^']*'|[^\s"'])+/g) ?? []).map((word) => word.replace(/"([^"]*)"|'([^']*)'/g, '$1$2'))
