export type TomlValue = string | number | boolean | readonly string[]
export type TomlTable = ReadonlyMap<string, TomlValue>

/**
 * Reads as much of TOML as task files use: tables, texts, numbers, switches and lists of texts. Keys before the first
 * table are those of `root`.
 */
export function parseTaskToml(text: string): ReadonlyMap<string, TomlTable> {
  const tables = new Map<string, Map<string, TomlValue>>()
  let table = tableOf('root')
  function tableOf(name: string) {
    const found = tables.get(name) ?? new Map<string, TomlValue>()
    tables.set(name, found)
    return found
  }
  const lines = text.split(/\r?\n/).map(withoutComment).values()
  for (const line of lines) {
    const [, header] = /^\[\[?([^[\]]+)\]\]?$/.exec(line) ?? []
    const equals = line.indexOf('=')
    if (header) table = tableOf(header.trim())
    else if (equals > 0) table.set(line.slice(0, equals).trim(), readValue(line.slice(equals + 1).trim(), lines))
  }
  return tables
}

/** A list may go on over the following lines. */
function readValue(first: string, following: Iterator<string>): TomlValue {
  if (first.startsWith('[')) {
    let list = first
    while (!list.endsWith(']')) {
      const { done, value } = following.next()
      if (done) break
      list = `${list} ${value}`.trimEnd()
    }
    const quoted = list.matchAll(/"((?:\\.|[^"\\])*)"|'([^']*)'/g)
    return [...quoted].map(([, double, single]) => (double ?? single ?? '').trim()).filter(Boolean)
  }
  if (first === 'true' || first === 'false') return first === 'true'
  if (/^-?\d+(?:\.\d+)?$/.test(first)) return Number(first)
  const [, , inside] = /^(["'])(.*)\1$/.exec(first) ?? []
  return inside?.replace(/\\([nt"\\])/g, (_, letter: string) => escapes[letter] ?? letter) ?? first
}

const escapes: Readonly<Record<string, string>> = { n: '\n', t: '\t' }

/** A "#" between quotes is none. */
const withoutComment = (line: string) => /^(?:"(?:\\.|[^"\\])*"|'[^']*'|[^#])*/.exec(line)![0].trim()
