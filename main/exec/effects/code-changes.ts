import { isFilledIn } from './command-parts.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { operandsOf, type ProgramCall } from './program-call.ts'

const deletions = String.raw`rmtree|unlink(?:Sync)?|rmdir(?:Sync)?|rm(?:Sync|_rf?)?|os\.remove(?:dirs)?|(?:File|Dir)\.delete|Deno\.remove(?:Sync)?|remove_(?:tree|dir|entry)|file\.remove`
/** Those of libraries write tables, pictures and documents: `to_csv`, `savefig`, `write.csv`. */
const saves = String.raw`to(?:File|_\w+)|write(?:Lines|[._](?!text|bytes)\w+)|(?:gg)?save\w*|dump|imwrite`
const changes = String.raw`f?open(?:Sync)?|(?:write|append)(?:Text)?File(?:Sync)?|createWriteStream|file_put_contents|File\.write|copy\w*|cp(?:Sync)?|move|rename(?:Sync)?|os\.replace|(?:sym)?link(?:Sync)?|truncate(?:Sync)?|chmod(?:Sync)?|mkdir\w*|makedirs|chdir|${saves}`
/** They make a place of a text, or name all files there. */
const wrappers = 'Path|join|resolve|expanduser|expand_path|abspath|r?i?glob|listdir|scandir|walk|readdir(?:Sync)?'
const deletion = new RegExp(String.raw`\b(?:${deletions})\b\s*[("'$@A-Z]`)
const change = new RegExp(String.raw`\b(?:${changes})\s*\(|\.(?:write_text|write_bytes|touch)\(|\bprint\b[^;}\n]*>`)

/** A text that may name a place elsewhere, also behind the `>` of Perl, and one that may name a file here. */
const placeText = /["'`][> ]*((?:\.\.|[~/])[^"'`\n]{0,300})/g
const nameText = /["'`][> ]*((?!\.\.)(?:[\w.@]|\*+[./])[^"'`\n]{0,300})/g
/** Of several lines: what code writes into others names nothing itself. */
const longTexts = /("""|''')[\s\S]*?\1|`[^`]*`/g
const quotes = /(["'`]).*?\1/g
/** Before such a text, without others: it is given to one of these calls, or kept under a name. */
const givesPlace = new RegExp(
  String.raw`(?:(?<![=!<>])=|\b(?:in|of)\b|\b(?:${deletions}|${changes}|${wrappers})\b[\s(])[^()]*$|>\s*$`,
)
/** Behind the name of a file that is only read. */
const isOpenedToRead = /^["'`]\)*(?!\s*,\s*(?:mode\s*=\s*)?["'][rbt]*[wax+>])/
const isRead = /^["'`]\)*\.(?:read|exists|is_|stat)/
/** What is found in that folder gets the name. */
const isSearched = /^["'`]\)\.r?glob\b/
const [readBefore, mostTexts, mostJoined] = [200, 300, 20]

const home =
  /\$\{?HOME\b|\bhomedir\(|\bPath\.home\(|\bDir\.home\b|\b(?:environ|getenv|env|ENV)\b(?:\.get)?\W{1,3}HOME\b/
/** By them the name of a place comes from elsewhere, or is put together. */
const hidden = /\binput\(|\bstdin\b|\bSTDIN\b|b64decode|\batob\b|fromhex|fromCharCode|\bchr\(/
const namesArguments = /\bargv\b|\bARGV\b/

/** What code does to the files and folders that it names. */
export function changesByCode(call: ProgramCall, whole: string): readonly JudgedEffect[] {
  const { args, changing, isPlace } = call
  const code = whole.replace(longTexts, (text) => (text.includes('\n') ? '""' : text))
  const deletes = deletion.test(code)
  if (!deletes && !change.test(code)) return []
  const given = namesArguments.test(code) ? operandsOf(args) : []
  if (deletes && (hidden.test(code) || given.some(isFilledIn))) return [{ effect: 'unclear' }]
  const places = [...textsIn(code, placeText), ...textsIn(code, nameText)].filter(({ name }) => isPlace(name))
  const inFolders = [...joined(places, call), ...(listing.test(code) ? listed(places, call) : [])]
  return [
    ...(home.test(code) ? changing('~') : []),
    ...given.filter(isPlace).flatMap((place) => changing(place)),
    ...[...withoutFolders(places, inFolders), ...inFolders].flatMap(({ name, verb }) => call[verb](name)),
  ]
}

interface NamedPlace {
  readonly name: string
  /** What the code does to it. */
  readonly verb: 'changing' | 'replacing' | 'deleting'
  /** It stands in the call that does so, not under a name. */
  readonly isDirect: boolean
}

/** All that lies in the folders that code goes through. In the project itself the person may be at work meanwhile. */
const listed = (places: readonly NamedPlace[], { isFolder, kindOf, pathOf }: ProgramCall): readonly NamedPlace[] =>
  places
    .filter(({ name, verb }) => verb === 'changing' && isFolder(name) && kindOf(name) === 'own')
    .filter(({ name }) => pathOf(name) !== pathOf('.'))
    .map((folder) => ({ ...folder, name: `${folder.name}/**/*` }))
const listing = /\b(?:readdir|listdir|scandir|iterdir|walk)/

/** Where code names what it deletes in a folder, all else in it stays. */
const withoutFolders = (places: readonly NamedPlace[], inFolders: readonly NamedPlace[]) =>
  places.filter(({ name, isDirect }) => isDirect || !inFolders.some((file) => file.name.startsWith(`${name}/`)))

/** Code puts them together: `os.path.join(folder, 'a.csv')`, `Path('data').glob('*.csv')`. */
function joined(places: readonly NamedPlace[], { isFolder, isThere }: ProgramCall): readonly NamedPlace[] {
  const folders = places.filter(({ name }) => name !== '.' && isFolder(name)).slice(0, mostJoined)
  const files = places.filter(({ name }) => !/^[~/]/.test(name) && !isFolder(name)).slice(0, mostJoined)
  return folders
    .flatMap((folder) => files.map((file) => ({ ...file, name: `${folder.name}/${file.name}` })))
    .filter(({ name }) => name.includes('**') || isThere(name))
}

/** Texts that code gives to what changes files, or keeps under a name. */
function textsIn(code: string, wanted: RegExp): readonly NamedPlace[] {
  const [deleted, replaced] = [deletedNames, savedNames].map((names) => wordsIn(code, names))
  const uses = Map.groupBy(code.replace(readings, '').match(/\w+/g) ?? [], (word) => word)
  return [...code.matchAll(wanted).take(mostTexts)].flatMap(({ 0: all, 1: text = '', index }) => {
    const before = code
      .slice(Math.max(0, index - readBefore), index)
      .replace(quotes, '')
      .replaceAll('()', '')
      .split('\n')
      .at(-1)!
    const after = code.slice(index + all.length, index + all.length + 30)
    const isOnlyRead = isRead.test(after) || (/\bf?open\s*\([^)]*$/.test(before) && isOpenedToRead.test(after))
    const [, variable = ''] = isAssigned.exec(before) ?? []
    // `folder + '/' + name`
    const isBehind = text.startsWith('/') && /\+\s*$/.test(before)
    if (!givesPlace.test(before) || isOnlyRead || isBehind || uses.get(variable)?.length === 1) return []
    const kept = keptUnder.exec(before)?.[1] ?? ''
    const isDirect = deletion.test(`${before}"`)
    const isDeleted = isDirect || (deleted!.has(kept) && !isSearched.test(after))
    const isReplaced = givesToSave.test(before) || replaced!.has(kept)
    // What code fills in may be any name.
    const isBegun = text.endsWith('/') && /^["'`]\s*\+/.test(after)
    const name = (/\brglob\($/.test(before) ? '**/' : '') + text.replace(/\$?\{[^{}]*\}/g, '*') + (isBegun ? '*' : '')
    return { name, isDirect, verb: isDeleted ? 'deleting' : isReplaced ? 'replacing' : 'changing' }
  })
}

/** The name that a text gets: `a = "…"`, `for a in glob("…")`. */
const keptUnder = /(\w+)\s*(?:(?<![=!<>])=|\b(?:in|of)\b)(?!.*(?:=|\b(?:in|of)\b))/
/** Where the name isn't that of an argument. */
const isAssigned = /(?:^|;)\s*(?:(?:const|let|var)\s+)?(\w+)\s*=[^()=]*$/
/** What is only read under its name, the person may change meanwhile. */
const readings = /\b(?:read\w*|load\w*|imread|f?open)\(\s*\w+\s*(?:\)|,(?!\s*(?:mode\s*=\s*)?["'][rbt]*[wax+>]))/g
/** With a text between the brackets, only what that names is deleted: `os.remove(os.path.join(folder, 'a'))`. */
const deletedNames = new RegExp(
  String.raw`\b(?:${deletions})\b[\s(]([^\n;"'\x60]{0,100})(?:[\n;]|$)|\b(\w+)\.(?:unlink|rmdir)\b`,
  'g',
)
const savedNames = new RegExp(String.raw`\b(?:${saves})\(([^()\n]*)`, 'g')
const givesToSave = new RegExp(String.raw`\b(?:${saves})\([^()]*$`)

/** Not `path` and `join` of `path.join(a, b)`. */
const argument = /(?<![.\w])\w+(?!\s*[.(\w])/g
const wordsIn = (code: string, wanted: RegExp): ReadonlySet<string> =>
  new Set([...code.matchAll(wanted)].flatMap(([, one, other]) => (one ?? other ?? '').match(argument) ?? []))
