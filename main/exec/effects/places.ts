import { lstatSync, readdirSync, readlinkSync, realpathSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import { isSecretFieldName } from '#shared/text/redact.ts'
import { privateVariables } from '../../base/env/provider-env.ts'
import { isInside } from '../workspace/paths.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { isPattern, keyFolders, leadsToKeys, patternOf } from './key-places.ts'

/** What commands and file tools of a session may find on its computer. All folders are real ones. */
export interface Places {
  /** The project, and what else the session may change: temporary files, its own folders. */
  readonly own: readonly string[]
  /** Hold secrets of this program. */
  readonly secret: readonly string[]
  readonly home: string
  /** Where a path leads, behind all links. */
  readonly follow: (file: string) => string
  /** The files that are there under a name, also one with stars. Nothing when they are too many. */
  readonly filesNamed: (name: string) => readonly string[] | undefined
  /** Among temporary files: whether it belongs to a project that was there before the chat. */
  readonly isOlder: (file: string) => boolean
  /** Of the environment; nothing when it can't be told. */
  readonly variable: (name: string) => string | undefined
  /** Variables of the environment that hold keys or passwords. */
  readonly secretVariables: readonly string[]
}

/** `nowhere`: it swallows what is written there. */
export type PlaceKind = 'own' | 'private' | 'outside' | 'nowhere'

/** The gravest first: of several files that one counts. */
const kinds: readonly PlaceKind[] = ['private', 'outside', 'own', 'nowhere']

export function kindOfPlace(places: Places, named: string): PlaceKind {
  if (!isPattern(named)) return kindOfFile(places, named)
  const [folder = '', name] = named.split('/**/')
  if (name && holdsKeys(places, folder) && areKeysNamed(places, name)) return 'private'
  const files = places.filesNamed(named)
  const found = files?.length === 0 ? [named] : files
  return kinds.find((kind) => found?.some((file) => kindOfFile(places, file) === kind)) ?? 'outside'
}

export function kindOfFile({ follow, home, isOlder, own, secret }: Places, named: string): PlaceKind {
  if (/^\/dev\/(?:null|zero|u?random|tty|std(?:in|out|err)|fd\/\d+)$/.test(named)) return 'nowhere'
  const file = follow(named)
  const depth = (folders: readonly string[]) =>
    Math.max(-1, ...folders.filter((folder) => isInside(folder, file)).map((folder) => folder.length))
  const [ownDepth, secretDepth] = [depth(own), depth(secret)]
  // A project may lie in a folder with secrets, and a folder with secrets in a project.
  if (secretDepth > ownDepth) return 'private'
  const leads = leadsToKeys(file, home) || (named !== file && leadsToKeys(named, home))
  if (leads && !own.some((folder) => isInside(folder, file) && leadsToKeys(folder, home))) return 'private'
  return ownDepth >= 0 && !isOlder(file) ? 'own' : 'outside'
}

/** Whether a search that goes through all folders would find keys under a name. */
const areKeysNamed = ({ filesNamed, home, secret }: Places, name: string) =>
  [...keyFolders.map((folder) => path.join(home, folder)), ...secret].some(
    (folder) => filesNamed(path.join(folder, name))?.length !== 0,
  )

/** Git runs or obeys something whenever somebody calls it. No diff shows it. */
export const steersGit: JudgedEffect = { effect: 'changesOutside', reason: 'It changes what git does by itself.' }

/** Of changing a file, besides the change itself. */
export const changesGit = (file: string): readonly JudgedEffect[] =>
  /\/\.git\/(?:.+\/)?(?:hooks(?:\/|$)|config)/.test(file) ? [steersGit] : []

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
  const follow = (file: string): string => {
    const place = known.get(file) ?? followLinks(file, follow)
    known.set(file, place)
    return place
  }
  const given = own.map(follow)
  const temporary = [...new Set([tmpdir(), '/tmp', '/var/tmp'].map(follow))]
  return {
    own: [...given, ...temporary],
    secret: secret.map(follow),
    home: follow(homedir()),
    follow,
    filesNamed,
    isOlder: (file) => !given.some((folder) => isInside(folder, file)) && isOldProject(file, temporary, begun),
    variable: (name) => process.env[name] ?? '',
    secretVariables: secretVariablesIn(process.env).filter((name) => !privateVariables.includes(name)),
  }
}

const mostFiles = 1000

function filesNamed(name: string): readonly string[] | undefined {
  // One with brackets may also stand for itself: `[id].ts`.
  const itself = entryOf(name) ? [name] : []
  if (!isPattern(name)) return itself
  const { root } = path.parse(name)
  let found = [root]
  for (const part of name.slice(root.length).split(path.sep === '/' ? '/' : /[\\/]/)) {
    const pattern = isPattern(part) ? patternOf(part) : undefined
    found = found.flatMap((folder) => {
      const names = pattern ? namesIn(folder).filter((each) => pattern.test(each)) : [part]
      return names.map((each) => (folder === root ? folder : `${folder}/`) + each)
    })
    if (found.length > mostFiles) return
  }
  return [...itself, ...found.filter(entryOf)]
}

/** Nothing where a name is too long, goes round in circles or lies in a closed folder. */
function entryOf(file: string) {
  try {
    return lstatSync(file, { throwIfNoEntry: false })
  } catch {
    return
  }
}

function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder)
  } catch {
    return [] // no folder, or a closed one
  }
}

/** The place itself, what it lies in, or what lies right in it has a repository from before that time. */
function isOldProject(file: string, temporary: readonly string[], begun: number): boolean {
  const isOld = (folder: string) => (entryOf(path.join(folder, '.git'))?.birthtimeMs ?? begun) < begun
  for (let folder = file; !temporary.includes(folder) && folder !== path.dirname(folder); folder = path.dirname(folder))
    if (isOld(folder)) return true
  const names = namesIn(file)
  return names.length > mostFiles || names.some((name) => isOld(path.join(file, name)))
}

export const secretVariablesIn = (env: NodeJS.ProcessEnv): string[] =>
  Object.keys(env).filter((name) => env[name] && isSecretFieldName(name))

/** Which links and variables there are on another computer, only that one knows. */
export const placesElsewhere = (own: readonly string[]): Places => ({
  own: [...own, '/tmp', '/var/tmp'],
  secret: [],
  home: '/~',
  follow: (file) => path.posix.resolve(file),
  filesNamed: (name) => [name],
  isOlder: () => false,
  variable: () => undefined,
  secretVariables: [],
})

/** A file that doesn't exist yet leads to where its folder leads. */
function followLinks(file: string, follow: (folder: string) => string): string {
  const parent = path.dirname(file)
  if (parent === file) return file
  const itself = path.join(follow(parent), path.basename(file))
  try {
    if (!lstatSync(itself, { throwIfNoEntry: false })?.isSymbolicLink()) return itself
    return realpathSync.native(itself)
  } catch (error) {
    // Whoever writes through such a link makes what it names.
    const leadsNowhere = (error as NodeJS.ErrnoException).code === 'ENOENT'
    return leadsNowhere ? follow(path.resolve(follow(parent), readlinkSync(itself))) : itself
  }
}
