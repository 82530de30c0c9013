/*
 * Lets tests run shell commands in a test engine and take their changes back. A hook tells the
 * engine, before a command starts, which files it names and which others lie in its folder. The
 * started engine comes with wrappers around its revert calls that answer with names relative to
 * the folder. A command that ends with `waits` stands still while a test changes files, held by
 * two marker files beside the folder, where the hook's listing doesn't see them.
 */
import { existsSync, lstatSync, readdirSync } from 'node:fs'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Effect } from 'effect'
import { expect } from 'vitest'
import type { KeptFiles, PluginHandle } from '../index.ts'
import { startTestEngine } from '../test-engine.ts'

/** In bytes. Nobody keeps such a file. */
export const tooLarge = 11 * 1024 ** 2

export const shell = (command: string, more = {}) => ({ call: 'shell', input: { command, ...more } })

/** Names the files that stand in a command, and all others beside them. Not all are known where it names a folder. */
export const keepFiles = ({ shell }: PluginHandle, traits: Partial<KeptFiles> = {}) =>
  shell.hook('create.before', (event) => {
    // A file that vanishes between the listing and the look gives undefined, not false, and is
    // dropped. Links count as files, as lstat doesn't follow them.
    const list = () =>
      readdirSync(event.cwd, { recursive: true })
        .map((name) => join(event.cwd, String(name)))
        .filter((path) => lstatSync(path, { throwIfNoEntry: false })?.isDirectory() === false)
    const before = list()
    // `sort a.js -o a.js` gives a.js once. A folder before a name is lost: data/plan.md becomes
    // plan.md right in cwd. Without a hit, match gives null and the set is empty.
    const names = new Set(event.command.match(/\b\w+\.[\w-]+/g))
    event.keeps = {
      paths: [...names].map((name) => join(event.cwd, name)),
      unnamed: before,
      // Lists again when it is called and leaves out what was there before the command, so it
      // finds new files but not changed ones.
      findOthers: async () => list().flatMap((path) => (before.includes(path) ? [] : [{ path }])),
      isPartial: event.command.includes('data/'),
      isCopying: event.command.startsWith('cp '),
      isMadeAnew: (path) => /\.(?:o|log)$/.test(path),
      isNobodys: (path) => path.endsWith('.pyc'),
      ...traits,
    }
  })

/** The end of a command that takes long. */
export const waits = 'touch "$PWD-begun"; until [ -e "$PWD-go" ]; do sleep 0.05; done'

/** Its commands are quick, however slow the machine is, but for those in which something happens meanwhile. */
export async function startWithCommands(commands: readonly ReturnType<typeof shell>[], options = {}) {
  const answers = [commands, ['Done.']]
  const looks: (() => Promise<void>)[] = []
  const whenLong = (look: () => Promise<void>) => void looks.push(look)
  const engine = await startTestEngine({ answers, plugin: keepFiles, whenLong, ...options })
  const { folder } = engine
  const { context, revert } = engine.engine.sessions
  const at = (name: string) => join(folder, name)
  // `left` is sorted, but `unclear` keeps the engine's order, as a test checks which file comes
  // first.
  const shown = async (reverting: ReturnType<typeof revert.undo>) => {
    const { skippedFiles, unclearFiles } = await Effect.runPromise(reverting)
    const names = (paths: readonly string[]) => paths.map((path) => path.slice(folder.length + 1))
    return { left: names(skippedFiles).sort(), unclear: names(unclearFiles) }
  }
  return {
    ...engine,
    at,
    // A missing file reads as 'ENOENT', so a test can compare it like any text.
    read: (name: string) => readFile(at(name), 'latin1').catch(({ code }) => code),
    readAll: (names: readonly string[]) =>
      Promise.all(names.map((name) => readFile(at(name), 'latin1').catch(({ code }) => code))),
    /** Sends a prompt whose command `waits`, and works beside it. */
    async askAndWork(work: () => Promise<unknown>) {
      // The order matters: the begun marker shows that what stands before `waits` has run, then
      // come the looks collected from whenLong, then the work, and only the go marker lets the
      // command end. Both markers are removed, or the next command would not wait.
      await engine.prompt('Work')
      await expect.poll(() => existsSync(`${folder}-begun`), { timeout: 10_000 }).toBe(true)
      for (const look of looks) await look()
      await work()
      await writeFile(`${folder}-go`, '')
      await engine.wait()
      for (const end of ['begun', 'go']) await rm(`${folder}-${end}`)
    },
    undo: async (sessionID = engine.sessionID) => {
      const messageID = (await Effect.runPromise(context({ sessionID }))).findLast(({ type }) => type === 'user')!.id
      return shown(revert.stage({ sessionID, messageID, files: true }))
    },
    undoUnclear: (...except: readonly string[]) =>
      shown(revert.unclear({ sessionID: engine.sessionID, except: except.map(at) })),
    putBack: () => shown(revert.undo({ sessionID: engine.sessionID })),
  }
}

export const nothingLeft = { left: [], unclear: [] }
