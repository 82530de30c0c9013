import { type Dirent, lstatSync, opendirSync, readFileSync, readlinkSync, realpathSync, statSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import { parseEnv } from 'node:util'
import { hasUnreadableName, slashed } from '#platform/engine/tools/resolve-links.ts'
import { isSecretFieldName } from '#shared/text/redact.ts'
import { privateVariables } from '../../base/env/key-env.ts'
import { isInside } from '../workspace/paths.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { isPattern, keyFolders, leadsThroughProcess, leadsToKeys, namesInBraces, patternOf } from './key-places.ts'

/**
 * What commands and file tools of a session may find on its computer. All folders are real ones, and all paths have `/`
 * between their names.
 */
export interface Places {
  /** The project, and what else the session may change: temporary files, its own folders. */
  readonly own: readonly string[]
  /** Hold secrets of this program. */
  readonly secret: readonly string[]
  readonly home: string
  /** What there is can be looked up. Elsewhere any name may stand for something. */
  readonly isHere: boolean
  /** Where a path leads, behind all links. */
  readonly follow: (file: string) => string
  /**
   * The files that are there under a name, also one with stars. Nothing when they are too many. Whoever asks for several at
   * once can give what lists their folders.
   */
  readonly filesNamed: (name: string, namesIn?: ListFolder) => readonly string[] | undefined
  /** Among temporary files: whether it belongs to a project that was there before the chat. */
  readonly isOlder: (file: string) => boolean
  /** Of the environment; nothing when it can't be told. */
  readonly variable: (name: string) => string | undefined
  /** Variables of the environment that hold keys or passwords. */
  readonly secretVariables: readonly string[]
  /** What a file such as `.env` sets. */
  readonly settingsIn: (file: string) => Readonly<Record<string, string | undefined>>
}

type ListFolder = (folder: string) => readonly Dirent[]

/** On Windows, bash has names of its own: `/c/Work` is `C:/Work`. And `D:` is all of that drive, not a file here. */
export const placeInBash = (place: string, { isHere }: Places): string =>
  process.platform === 'win32' && isHere
    ? slashed(place)
        .replace(/^\/([a-z])(?:\/|$)|^([a-z]):\/?/i, (_, inBash, drive) => `${(inBash ?? drive).toUpperCase()}:/`)
        .replace(/^\/tmp(?=\/|$)/, () => slashed(tmpdir()))
    : place

/** An absolute path without `..`. What bash finds below `/dev` and `/proc` lies on no drive. */
export const resolvedPlace = (place: string, { isHere }: Places): string =>
  isHere && !/^\/(?:dev|proc)\//.test(place) ? slashed(path.resolve(place)) : path.posix.resolve(place)

/** `nowhere`: it swallows what is written there. */
export type PlaceKind = 'own' | 'private' | 'outside' | 'nowhere'

/** The gravest first: of several files that one counts. */
const kinds: readonly PlaceKind[] = ['private', 'outside', 'own', 'nowhere']

export function kindOfPlace(places: Places, place: string): PlaceKind {
  const named = slashed(place)
  if (!isPattern(named)) return kindOfFile(places, named)
  const [folder = '', name] = named.split('/**/')
  if (name && holdsKeys(places, folder) && areKeysNamed(places, name)) return 'private'
  const files = places.filesNamed(named)
  // What lies deeper, nobody has looked up.
  const all = files && [...(files.length === 0 ? [named] : files), ...(name ? [folder] : [])]
  const found = new Set(all?.map((file) => kindOfFile(places, file)))
  return kinds.find((kind) => found.has(kind)) ?? 'outside'
}

/** By the last ones bash asks whether a server of this computer hears. */
const swallowing =
  /^\/dev\/(?:null|zero|u?random|tty|std(?:in|out|err)|fd\/\d+|(?:tcp|udp)\/(?:localhost|127\.\d+\.\d+\.\d+)\/\d+)$/

export function kindOfFile({ follow, home, isOlder, own, secret }: Places, place: string): PlaceKind {
  const named = slashed(place)
  if (swallowing.test(named)) return 'nowhere'
  const file = follow(named)
  const depth = (folders: readonly string[]) =>
    Math.max(-1, ...folders.filter((folder) => isInside(folder, file)).map((folder) => folder.length))
  const [ownDepth, secretDepth] = [depth(own), depth(secret)]
  // A project may lie in a folder with secrets, and a folder with secrets in a project.
  if (secretDepth > ownDepth) return 'private'
  const leads = leadsToKeys(file, home) || (named !== file && leadsToKeys(named, home))
  if (leads && !own.some((folder) => isInside(folder, file) && leadsToKeys(folder, home))) return 'private'
  const isOfHome = startsWithHome(path.relative(home, file)) && ownDepth <= home.length
  return ownDepth >= 0 && !isOfHome && !isOlder(file) ? 'own' : 'outside'
}

/** What is hidden right in the home folder, where shells and other programs begin with it, but for what a project has. */
const startsWithHome = (way: string) => /^\.(?!\.|(?:git|gitignore|env|venv)(?:[/\\]|$))/.test(way)

/** Whether a search that goes through all folders would find keys under a name. */
const areKeysNamed = ({ filesNamed, home, secret }: Places, name: string) =>
  [...keyFolders.map((folder) => path.join(home, folder)), ...secret].some(
    (folder) => filesNamed(path.join(folder, name))?.length !== 0,
  )

/** Git runs or obeys something whenever somebody calls it. No diff shows it. */
export const steersGit: JudgedEffect = { effect: 'changesOutside', reason: 'It changes what git does by itself.' }

/** Of changing a file, besides the change itself. */
export const changesGit = (file: string): readonly JudgedEffect[] =>
  /\/\.git\/(?:.+\/)?(?:hooks(?:\/|$)|config)/i.test(slashed(file)) ? [steersGit] : []

/** Whether someone's keys lie somewhere below a folder. */
export const holdsKeys = ({ follow, home, secret }: Places, folder: string): boolean =>
  [path.join(home, '.ssh'), ...secret].some((place) => isInside(follow(folder), place))

/**
 * `own` are folders of the session, which began at the given time. Remembers what it has looked up: made anew for each
 * call, it is never out of date.
 */
export function placesHere(
  own: readonly string[],
  secret: readonly string[],
  begun = Number.POSITIVE_INFINITY,
): Places {
  const known = new Map<string, string>()
  const follow = (place: string): string => {
    const file = slashed(place)
    if (!known.has(file)) {
      // Whoever comes back to it goes round in circles.
      known.set(file, file)
      known.set(file, followLinks(file, follow))
    }
    return known.get(file)!
  }
  const given = own.map(follow)
  const temporary = [...new Set([tmpdir(), '/tmp', '/var/tmp'].map(follow))]
  return {
    own: [...given, ...temporary],
    secret: secret.map(follow),
    home: follow(homedir()),
    isHere: true,
    follow,
    filesNamed,
    isOlder: (file) => !given.some((folder) => isInside(folder, file)) && isOldProject(file, temporary, begun),
    variable: (name) => process.env[name] ?? '',
    secretVariables: secretVariablesIn(process.env).filter((name) => !privateVariables.includes(name)),
    settingsIn,
  }
}

/** For a line that names the same files and folders again and again. Nothing changes there while it is judged. */
export function remembered(places: Places): Places {
  const list = remembering((folder) => entriesIn(folder))
  return { ...places, filesNamed: remembering((name) => places.filesNamed(name, list)) }
}

export function remembering<Answer>(ask: (name: string) => Answer): (name: string) => Answer {
  const known = new Map<string, Answer>()
  return (name) => {
    if (!known.has(name)) known.set(name, ask(name))
    return known.get(name)!
  }
}

/** As many as "Undo" keeps. */
const mostFiles = 2000
/** To read more would hold up all windows. */
const mostNames = 20_000

function filesNamed(place: string, list: ListFolder = entriesIn): readonly string[] | undefined {
  const name = slashed(place)
  // One with brackets may also stand for itself: `[id].ts`.
  const itself = entryOf(name) ? [name] : []
  if (!isPattern(name)) return itself
  // There a slash parts no folders: `{docs/a,data/b}.txt`.
  const names = /\{[^{}]*[{/]/.test(name) ? namesInBraces(name) : []
  if (names.length > 1) {
    const each = names.map((one) => filesNamed(one, list))
    return each.includes(undefined) ? undefined : each.flatMap((files) => files ?? [])
  }
  const { root } = path.parse(name)
  let found = [root]
  let room = mostNames
  const parts = name.slice(root.length).split('/')
  for (const [index, part] of parts.entries()) {
    const pattern = isPattern(part) ? patternOf(part) : undefined
    const isLast = index === parts.length - 1
    found = found.flatMap((folder) => {
      // Nobody can look into it, so all of it is meant.
      if (hasUnreadableName(folder)) return folder
      const all = pattern && room > 0 ? list(folder) : []
      room -= all.length
      // Nothing lies in a file.
      const fitting = all.filter((each) => pattern?.test(each.name) && (isLast || !each.isFile()))
      const names = pattern ? fitting.map((each) => each.name) : [part]
      return names.map((each) => (folder === root ? folder : `${folder}/`) + each)
    })
    if (found.length > mostFiles || room <= 0) return
  }
  return [...itself, ...found.filter((file) => hasUnreadableName(file) || entryOf(file))]
}

/** Nothing where a name is too long, goes round in circles or lies in a closed folder. */
function entryOf(file: string) {
  try {
    if (!file.endsWith('/.')) return lstatSync(file, { throwIfNoEntry: false })
    const entry = statSync(path.dirname(file), { throwIfNoEntry: false })
    return entry?.isDirectory() ? entry : undefined
  } catch {
    return
  }
}

const largestSettings = 100_000

function settingsIn(file: string) {
  try {
    const entry = statSync(file)
    return entry.isFile() && entry.size <= largestSettings ? parseEnv(readFileSync(file, 'utf8')) : {}
  } catch {
    return {} // no file, or a closed one
  }
}

function entriesIn(folder: string, most = mostNames): readonly Dirent[] {
  const found: Dirent[] = []
  try {
    using entries = opendirSync(folder, { bufferSize: 1000 })
    for (let entry = entries.readSync(); entry && found.length < most; entry = entries.readSync()) found.push(entry)
  } catch {
    // no folder, or a closed one
  }
  return found
}

/** The place itself, what it lies in, or what lies right in it has a repository from before that time. */
function isOldProject(file: string, temporary: readonly string[], begun: number): boolean {
  const isOld = (folder: string) => (entryOf(path.join(folder, '.git'))?.birthtimeMs ?? begun) < begun
  for (let folder = file; !temporary.includes(folder) && folder !== path.dirname(folder); folder = path.dirname(folder))
    if (isOld(folder)) return true
  const entries = entriesIn(file, mostFiles + 1)
  return entries.length > mostFiles || entries.some((entry) => !entry.isFile() && isOld(path.join(file, entry.name)))
}

export const secretVariablesIn = (env: NodeJS.ProcessEnv): string[] =>
  Object.keys(env).filter((name) => env[name] && isSecretFieldName(name))

/** Which links and variables there are on another computer, only that one knows. */
export const placesElsewhere = (own: readonly string[]): Places => ({
  own: [...own, '/tmp', '/var/tmp'],
  secret: [],
  home: '/~',
  isHere: false,
  follow: (file) => path.posix.resolve(file),
  filesNamed: (name) => [name],
  isOlder: () => false,
  variable: () => undefined,
  secretVariables: [],
  settingsIn: () => ({}),
})

/**
 * A file that doesn't exist yet leads to where its folder leads. One link after the other: by some a command gets elsewhere
 * than this program.
 */
function followLinks(file: string, follow: (folder: string) => string): string {
  const onDisk = process.platform === 'win32' && (/^\/(?:dev|proc)$/.test(file) ? file : nameOnDisk(file))
  if (onDisk) return onDisk
  const parent = path.dirname(file)
  if (parent === file) return file
  const folder = follow(parent)
  if (leadsThroughProcess(folder)) return `${folder}/${path.basename(file)}`
  const itself = slashed(path.join(folder, path.basename(file)))
  if (leadsThroughProcess(itself) || !entryOf(itself)?.isSymbolicLink()) return itself
  // Behind a link `..` leads to where that one lies, so nothing is worked out yet.
  const target = readlinkSync(itself)
  return follow(path.isAbsolute(target) ? target : `${folder}/${target}`)
}

/** On Windows `c:/work` is `C:/Work`, and `ADAMUS~1` stands for a longer name. */
function nameOnDisk(file: string): string | undefined {
  try {
    return slashed(realpathSync.native(file))
  } catch {
    return // not there yet
  }
}
