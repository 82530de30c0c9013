import path from 'node:path'
import { isFilledIn } from './command-parts.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { namesKeys } from './key-places.ts'
import { operandsOf, type ProgramCall } from './program-call.ts'

/** Programs that run code, also such as stands in their arguments. */
export const runsCode = (program: string): boolean =>
  /^(?:python[\d.]*|node|deno|bun|tsx|perl|ruby|php|[gm]?awk|lua|osascript)$/.test(program)

const sending = /\.(?:post|put|patch|post_form|upload_file|sendmail)\s*\(|["'`](?:POST|PUT|PATCH)["'`]/
const addressElsewhere = /\w+:\/\/(?!localhost\b|127\.|0\.0\.0\.0|\[::1\])[\w[]/

const deletions = String.raw`rmtree|unlink(?:Sync)?|rmdir(?:Sync)?|rm(?:Sync|_rf?)?|os\.remove(?:dirs)?|(?:File|Dir)\.delete|Deno\.remove(?:Sync)?|remove_(?:tree|dir|entry)`
const changes = String.raw`f?open(?:Sync)?|(?:write|append)(?:Text)?File(?:Sync)?|createWriteStream|file_put_contents|File\.write|copy\w*|cp(?:Sync)?|move|rename(?:Sync)?|os\.replace|(?:sym)?link(?:Sync)?|truncate(?:Sync)?|chmod(?:Sync)?|mkdir\w*|makedirs|chdir`
/** They make a place of a text. */
const wrappers = 'Path|join|resolve|expanduser|expand_path|abspath'
const deletion = new RegExp(String.raw`\b(?:${deletions})\b\s*[("'$@A-Z]`)
const change = new RegExp(String.raw`\b(?:${changes})\s*\(|\.(?:write_text|write_bytes|touch)\(|\bprint\b[^;}\n]*>`)

/** A text that may name a place elsewhere, also behind the `>` of Perl, and one that may name a file here. */
const placeText = /["'`][> ]*((?:\.\.|[~/])[^"'`\n]{0,300})/g
const nameText = /["'`][> ]*((?!\.\.)[\w.@][^"'`\n]{0,300})/g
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
const [readBefore, mostTexts] = [200, 300]

const home =
  /\$\{?HOME\b|\bhomedir\(|\bPath\.home\(|\bDir\.home\b|\b(?:environ|getenv|env|ENV)\b(?:\.get)?\W{1,3}HOME\b/
/** By them the name of a place comes from elsewhere, or is put together. */
const hidden = /\binput\(|\bstdin\b|\bSTDIN\b|b64decode|\batob\b|fromhex|fromCharCode|\bchr\(/
const namesArguments = /\bargv\b|\bARGV\b/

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
  ]
}

function changesByCode({ args, changing, deleting, isPlace }: ProgramCall, whole: string): readonly JudgedEffect[] {
  const code = whole.replace(longTexts, (text) => (text.includes('\n') ? '""' : text))
  const deletes = deletion.test(code)
  if (!deletes && !change.test(code)) return []
  const given = namesArguments.test(code) ? operandsOf(args) : []
  if (deletes && (hidden.test(code) || given.some(isFilledIn))) return [{ effect: 'unclear' }]
  const texts = [...placesIn(code, placeText), ...placesIn(code, nameText)]
  return [
    ...(home.test(code) ? changing('~') : []),
    ...given.filter(isPlace).flatMap((place) => changing(place)),
    ...texts
      .filter(({ text }) => isPlace(text))
      .flatMap(({ isDeleted, text }) => (isDeleted ? deleting : changing)(text)),
  ]
}

/** Texts that code gives to what changes files, or keeps under a name. */
function placesIn(code: string, wanted: RegExp) {
  return [...code.matchAll(wanted).take(mostTexts)].flatMap(({ 0: all, 1: text = '', index }) => {
    const before = code
      .slice(Math.max(0, index - readBefore), index)
      .replace(quotes, '')
      .split('\n')
      .at(-1)!
    const after = code.slice(index + all.length, index + all.length + 30)
    const isOnlyRead = isRead.test(after) || (/\bf?open\s*\([^)]*$/.test(before) && isOpenedToRead.test(after))
    return givesPlace.test(before) && !isOnlyRead ? { text, isDeleted: deletion.test(`${before}"`) } : []
  })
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
