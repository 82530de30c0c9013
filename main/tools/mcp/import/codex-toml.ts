import type { McpValueEntry } from '#shared/contracts/mcp-connector.ts'
import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import {
  commonFacts,
  eventStreamServer,
  localServer,
  remoteServer,
  type ServerDefinition,
  valueEntries,
} from './server-definition.ts'

/** The servers in Codex's configuration. Reads as much of TOML as these tables use. */
export function parseCodexMcpToml(text: string): ServerDefinition[] {
  return [...readTables(text)].flatMap(([name, entry]) => {
    const definition = name.trim() ? readServer(name.trim(), entry) : null
    return definition ? [definition] : []
  })
}

const known = [
  ...['type', 'transport', 'command', 'args', 'env', 'env_vars', 'url', 'bearer_token_env_var', 'http_headers'],
  ...['env_http_headers', 'enabled', 'disabled'],
]

function readServer(name: string, entry: JsonRecord): ServerDefinition | null {
  const facts = { name, ...commonFacts(entry, known) }
  const command = trimmedTextOf(entry.command)
  if (command) {
    const passedOn = listOf(entry.env_vars, (variable) => referenceTo(variable, variable))
    const env = firstOfEach([...valueEntries(entry.env), ...passedOn], (name) => name)
    return localServer(facts, { command, args: entry.args, env })
  }
  const url = trimmedTextOf(entry.url)
  if (!url) return null
  const kind = (textOf(entry.type) ?? textOf(entry.transport))?.trim().toLowerCase()
  if (kind === 'sse') return eventStreamServer(facts, url)
  const bearer = referenceTo('Authorization', entry.bearer_token_env_var, 'Bearer ')
  const named = Object.entries(recordOf(entry.env_http_headers) ?? {}).map(([name, variable]) =>
    referenceTo(name, variable),
  )
  const headers = [...valueEntries(entry.http_headers), bearer, ...named].filter((header) => header !== null)
  return remoteServer(
    facts,
    url,
    firstOfEach(headers, (name) => name.toLowerCase()),
  )
}

function referenceTo(name: unknown, variable: unknown, scheme = ''): McpValueEntry | null {
  const [key, source] = [trimmedTextOf(name), trimmedTextOf(variable)]
  if (!key || !source || !/^[A-Za-z_]\w*$/.test(source)) return null
  return { name: key, value: `${scheme}\${${source}}`, sensitive: false }
}

const firstOfEach = (entries: readonly McpValueEntry[], keyOf: (name: string) => string) =>
  entries.filter((entry, index) => entries.findIndex(({ name }) => keyOf(name) === keyOf(entry.name)) === index)

/** What stands in the tables `mcp_servers.<name>` and in those below them. */
function readTables(text: string): ReadonlyMap<string, JsonRecord> {
  const servers = new Map<string, Record<string, unknown>>()
  let table: Record<string, unknown> | undefined
  let begun = ''
  for (const raw of text.replace(/^\uFEFF/, '').split(/\r?\n/)) {
    const line = [begun, withoutComment(raw).trim()].filter(Boolean).join(' ')
    begun = ''
    if (!line) continue
    const [, path] = /^\[([^[].*)\]$/.exec(line) ?? []
    const assignment = table && !path ? splitOutside(line, '=', 2) : []
    if (path) {
      const [root, name, part] = splitOutside(path, '.').map(unquote)
      table = root === 'mcp_servers' && name ? tableOf(servers, name, part) : undefined
    } else if (/^\[\[.*\]\]$/.test(line)) table = undefined
    else if (!table) continue
    else if (depthOf(line) > 0) begun = line
    else if (assignment[0] && assignment[1]) table[unquote(assignment[0])] = readValue(assignment[1])
  }
  return servers
}

function tableOf(servers: Map<string, Record<string, unknown>>, name: string, part?: string) {
  const server = servers.get(name) ?? {}
  servers.set(name, server)
  if (!part) return server
  const inner = { ...recordOf(server[part]) }
  server[part] = inner
  return inner
}

function readValue(text: string): unknown {
  if (text === 'true' || text === 'false') return text === 'true'
  if (text.startsWith('"')) return JSON.parse(text)
  if (text.startsWith("'")) return unquote(text)
  const inner = text.slice(1, -1)
  if (text.startsWith('[')) return splitOutside(inner, ',').filter(Boolean).map(readValue)
  if (text.startsWith('{')) {
    const pairs = splitOutside(inner, ',').map((pair) => splitOutside(pair, '=', 2))
    return Object.fromEntries(pairs.flatMap(([key, value]) => (key && value ? [[unquote(key), readValue(value)]] : [])))
  }
  return Number.isNaN(Number(text)) ? text : Number(text)
}

function unquote(text: string): string {
  if (/^".*"$/.test(text)) return JSON.parse(text)
  return /^'.*'$/.test(text) ? text.slice(1, -1) : text
}

/** Quoted strings, and everything else character by character. */
const pieces = /"(?:[^"\\]|\\.)*"?|'[^']*'?|./gs
const piecesOf = (text: string): string[] => text.match(pieces) ?? []

function withoutComment(line: string): string {
  const all = piecesOf(line)
  const comment = all.indexOf('#')
  return comment < 0 ? line : all.slice(0, comment).join('')
}

/** How many brackets are still open. */
const depthOf = (text: string): number => piecesOf(text).reduce((depth, piece) => depth + depthChange(piece), 0)
const depthChange = (piece: string) => (piece === '[' || piece === '{' ? 1 : piece === ']' || piece === '}' ? -1 : 0)

/** Trimmed parts between separators that stand in no string and no bracket. */
function splitOutside(text: string, separator: string, limit = Number.POSITIVE_INFINITY): string[] {
  const parts = ['']
  let depth = 0
  for (const piece of piecesOf(text)) {
    depth += depthChange(piece)
    if (piece === separator && depth === 0 && parts.length < limit) parts.push('')
    else parts.push(parts.pop() + piece)
  }
  return parts.map((part) => part.trim())
}
