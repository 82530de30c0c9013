import { basename } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Turn } from '../store/file-changes.ts'
import type { EngineStore } from '../store/store.ts'
import { resolveLinks, slashed } from '../tools/resolve-links.ts'

/** What an agent has put into its calls, and where it works. */
interface Words {
  readonly folder: string
  readonly text: string
}

type Kind = 'name' | 'folder' | 'ending'

/**
 * Tells whether the agent has spoken of a file: its calls in this turn hold the name, that of a folder around it, or its
 * ending, as `*.md` does. They are read when that is first asked.
 */
export function spokenOf(store: EngineStore, turn: Turn): (path: string) => Promise<boolean> {
  let reading: Promise<Words> | undefined
  const known = new Map<string, boolean>()
  return async (path) => {
    reading ??= readWords(store, turn)
    const { folder, text } = await reading
    const isInside = path.startsWith(`${folder}/`)
    const names = (isInside ? path.slice(folder.length + 1) : basename(path)).split('/')
    const name = names.pop()!
    const holdsAs = (kind: Kind) => (word: string) => {
      // A Mac may write "ä" as two characters.
      const forms = new Set([word, word.normalize()])
      const isHeld = known.get(kind + word) ?? [...forms].some((form) => holds(text, form, kind))
      known.set(kind + word, isHeld)
      return isHeld
    }
    return names.some(holdsAs('folder')) || endingsOf(name).some(holdsAs('ending')) || holdsAs('name')(name)
  }
}

async function readWords({ sessions, transcript }: EngineStore, { sessionID, turnID }: Turn): Promise<Words> {
  // The command may have taken away the folder itself.
  const folder = slashed(await resolveLinks(sessions.get(sessionID)!.location.directory))
  const inputs: string[] = []
  // The turn may have been taken back meanwhile.
  const isThere = transcript.place(sessionID, turnID) !== undefined
  for (const messages of isThere ? transcript.readInPortions(sessionID, { after: turnID }) : []) {
    for (const message of messages) {
      if (message.type !== 'assistant') continue
      for (const part of message.content) {
        if (part.type === 'tool' && 'input' in part.state) inputs.push(JSON.stringify(part.state.input))
      }
    }
    await nextTurn()
  }
  const text = inputs.join('\n')
  const inBraces = [...text.matchAll(/\.\{([\w,]+)\}/g)].map(([, endings = '']) => ` .${endings.replaceAll(',', ' .')}`)
  return { folder, text: text + inBraces.join('') }
}

/** `page.test.ts` is meant by `*.test.ts` and by `*.ts`. */
const endingsOf = (name: string) => [...name.matchAll(/(?<=.)\./g)].map(({ index }) => name.slice(index))

/** How far to look around a word. */
const [mostBefore, mostAfter] = [40, 4]
/** In JSON, the end of a line sticks to the next word: `\nletter.md`. */
const beforeName = /(?:^|[^\p{L}\p{N}_.-]|\\[nrt])$/u
/** Not the end of a file's name, but `"$name.md"`. */
const beforeEnding = /(?:^|[^\p{L}\p{N}_)\]-]|[$%]\w+)$/u
const afterName = /^(?![\p{L}\p{N}_]|[.-][\p{L}\p{N}])/u
/** Who edits `src/page.ts` has not spoken of the letter beside it. In JSON, `\` between names is written twice. */
const afterFolder = /^(?![\p{L}\p{N}_]|[.-][\p{L}\p{N}]|(?:\/|\\\\)\.?[\p{L}\p{N}_])/u

function holds(text: string, word: string, kind: Kind): boolean {
  const [before, after] = [kind === 'ending' ? beforeEnding : beforeName, kind === 'folder' ? afterFolder : afterName]
  for (let start = text.indexOf(word); start >= 0; start = text.indexOf(word, start + 1)) {
    const end = start + word.length
    const isBegun = before.test(text.slice(Math.max(0, start - mostBefore), start))
    if (isBegun && after.test(text.slice(end, end + mostAfter))) return true
  }
  return false
}
