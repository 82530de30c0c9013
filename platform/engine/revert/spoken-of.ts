import { extname } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Turn } from '../store/file-changes.ts'
import type { EngineStore } from '../store/store.ts'
import { lookingActions } from '../tools/file-access.ts'
import { resolveLinks, slashed } from '../tools/resolve-links.ts'

/** What an agent has put into its calls, and where it works. */
interface Words {
  readonly folder: string
  /** Commands, scripts that these run, and texts of one word: whatever stands there may be a name. */
  readonly orders: string
  /** Other texts, which may just speak of "notes". */
  readonly prose: string
}

/** A file or a folder, by the names on its way, or the ending of a file. */
type Thing = { readonly kind: 'name' | 'folder'; readonly way: readonly string[] } | { readonly ending: string }

/**
 * Tells whether the agent has spoken of a file: its calls in this turn hold the name, that of a folder around it, or its
 * ending, as `*.md` does. They are read when that is first asked. A file that it has only read or edited may be open in
 * somebody's editor, so that says nothing of what else changes there.
 */
export function spokenOf(store: EngineStore, turn: Turn): (path: string) => Promise<boolean> {
  let reading: Promise<Words> | undefined
  const known = new Map<string, boolean>()
  return async (path) => {
    reading ??= readWords(store, turn)
    const { folder, orders, prose } = await reading
    const isHeld = (thing: Thing) => {
      const key = 'way' in thing ? thing.kind + thing.way.join('/') : thing.ending
      const isFound = known.get(key) ?? (holds(orders, thing) || holds(prose, thing, true))
      known.set(key, isFound)
      return isFound
    }
    // A Mac may write "ä" as two characters.
    const way = path.normalize().split('/')
    const around = way.slice(0, -1)
    const outer = path.normalize().startsWith(`${folder}/`) ? folder.split('/').length : around.length
    return (
      around.some((_, index) => index >= outer && isHeld({ kind: 'folder', way: way.slice(0, index + 1) })) ||
      endingsOf(way.at(-1)!).some((ending) => isHeld({ ending })) ||
      isHeld({ kind: 'name', way })
    )
  }
}

/** What tools run, by the names of their arguments. */
const runs = ['command', 'code']

/** "a/" and "b/" are no folders there. */
const sideOfDiff = /^((?:---|\+\+\+) )[ab]\//gm

interface Text {
  readonly text: string
  readonly isRun: boolean
  /** The name of a file that is only edited, or what stands in it. */
  readonly ofEdit?: 'name' | 'words'
}

async function readWords({ sessions, transcript }: EngineStore, { sessionID, turnID }: Turn): Promise<Words> {
  // The command may have taken away the folder itself.
  const folder = slashed(await resolveLinks(sessions.get(sessionID)!.location.directory)).normalize()
  const calls: (readonly Text[])[] = []
  // The turn may have been taken back meanwhile.
  const isThere = transcript.place(sessionID, turnID) !== undefined
  for (const messages of isThere ? transcript.readInPortions(sessionID, { after: turnID }) : []) {
    for (const message of messages) {
      if (message.type !== 'assistant') continue
      for (const part of message.content) {
        if (part.type !== 'tool' || lookingActions.has(part.name) || !('input' in part.state)) continue
        calls.push([...textsIn(part.state.input, part.name === 'edit')])
      }
    }
    await nextTurn()
  }
  const commands = join(calls.flat().filter(({ isRun }) => isRun))
  const isScript = ({ ofEdit, text }: Text) => {
    const name = ofEdit !== 'words' && isOneWord(text) && /[^/\\]+$/.exec(text)?.[0]
    return name && holds(commands, { kind: 'name', way: [name] })
  }
  const [orders, prose]: [Text[], Text[]] = [[], []]
  for (const texts of calls) {
    const isRun = texts.some(isScript)
    for (const text of texts.filter(({ ofEdit }) => isRun || ofEdit !== 'name')) {
      const isOrder = isRun || text.isRun || isOneWord(text.text)
      ;(isOrder ? orders : prose).push(text)
    }
  }
  const inBraces = [...join(orders).matchAll(/\.\{([\w,]+)\}/g)].map(
    ([, endings = '']) => ` .${endings.replaceAll(',', ' .')}`,
  )
  return { folder, orders: join(orders) + inBraces.join(''), prose: join(prose) }
}

/** The names of arguments say nothing. */
function* textsIn(input: unknown, isEdit: boolean, name = ''): Generator<Text> {
  if (typeof input === 'string') {
    // A patch names its files between the lines.
    const text = name === 'patchText' ? input.replace(/^\*\*\* .*/gm, '') : input.replace(sideOfDiff, '$1')
    const ofEdit = isEdit ? (name === 'path' ? 'name' : 'words') : undefined
    yield { text: text.normalize(), isRun: runs.includes(name), ofEdit }
  }
  if (typeof input !== 'object' || input === null) return
  for (const [key, value] of Object.entries(input)) yield* textsIn(value, isEdit, Array.isArray(input) ? name : key)
}

const join = (texts: readonly Text[]) => texts.map(({ text }) => text).join('\n')

const isOneWord = (text: string) => /^\S+$/.test(text)

/** `page.test.ts` is meant by `*.test.ts` and by `*.ts`. */
const endingsOf = (name: string) => [...name.matchAll(/(?<=.)\./g)].map(({ index }) => name.slice(index))

/** How far to look around a word, and for the folders before it. */
const [mostBefore, mostAfter, longestWay] = [40, 4, 300]
const beforeName = /(?:^|[^\p{L}\p{N}_.-])$/u
/** Not the end of a file's name, but `"$name.md"`. */
const beforeEnding = /(?:^|[^\p{L}\p{N}_)\]-]|[$%]\w+)$/u
const afterName = /^(?![\p{L}\p{N}_]|[.-][\p{L}\p{N}])/u
/** Who edits `src/page.ts` has not spoken of the letter beside it. */
const afterFolder = /^(?![\p{L}\p{N}_]|[.-][\p{L}\p{N}]|[/\\][.([@]?[\p{L}\p{N}_])/u

function holds(text: string, thing: Thing, isProse = false): boolean {
  const isEnding = 'ending' in thing
  if (isEnding && isProse) return false
  const word = isEnding ? thing.ending : thing.way.at(-1)!
  const before = isEnding ? beforeEnding : beforeName
  const after = !isEnding && thing.kind === 'folder' ? afterFolder : afterName
  for (let start = text.indexOf(word); start >= 0; start = text.indexOf(word, start + 1)) {
    const head = text.slice(Math.max(0, start - mostBefore), start)
    const tail = text.slice(start + word.length, start + word.length + mostAfter)
    if (!before.test(head) || !after.test(tail) || (isProse && !isClearlyName(word, head, tail))) continue
    if (isEnding || isOnWay(text.slice(Math.max(0, start - longestWay), start), thing.way.slice(0, -1))) return true
  }
  return false
}

/** It has an ending, quotes around it, or a slash behind it. */
const isClearlyName = (word: string, head: string, tail: string) =>
  extname(word) !== '' || /^[/\\]/.test(tail) || (/^["'`]/.test(tail) && /["'`/\\]$/.test(head))

/** `$dir`, `${dir}`, `$(pwd)`, `*`, `.`, `..`, and what ends with a quote or begins at the root. */
const anyFolder = /(?:[$%*?}][\p{L}\p{N}_.-]*|\$\([^()]*\)|(?:^|[^\p{L}\p{N}_.\-)\]])\.{0,2})$/u

/** Whether the folders that stand before a name in a text are those around the file. */
function isOnWay(head: string, around: readonly string[]): boolean {
  if (!/[/\\]$/.test(head) || around.length < 2) return true
  const folder = around.at(-1)!
  const told = head.slice(0, -1)
  const rest = told.slice(0, -folder.length)
  if (told.endsWith(folder) && beforeName.test(rest)) return isOnWay(rest, around.slice(0, -1))
  return anyFolder.test(told)
}
