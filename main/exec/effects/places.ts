import { lstatSync, readlinkSync, realpathSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import { isSecretFieldName } from '#shared/text/redact.ts'
import { privateVariables } from '../../base/env/provider-env.ts'
import { isInside } from '../workspace/paths.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { leadsToKeys } from './key-places.ts'

/** What commands and file tools of a session may find on its computer. All folders are real ones. */
export interface Places {
  /** The project, and what else the session may change: temporary files, its own folders. */
  readonly own: readonly string[]
  /** Hold secrets of this program. */
  readonly secret: readonly string[]
  readonly home: string
  /** Where a path leads, behind all links. */
  readonly follow: (file: string) => string
  /** Of the environment; nothing when it can't be told. */
  readonly variable: (name: string) => string | undefined
  /** Variables of the environment that hold keys or passwords. */
  readonly secretVariables: readonly string[]
}

/** `nowhere`: it swallows what is written there. */
export type PlaceKind = 'own' | 'private' | 'outside' | 'nowhere'

export function kindOfPlace({ follow, home, own, secret }: Places, named: string): PlaceKind {
  if (/^\/dev\/(?:null|zero|u?random|tty|std(?:in|out|err)|fd\/\d+)$/.test(named)) return 'nowhere'
  const file = follow(named)
  const depth = (folders: readonly string[]) =>
    Math.max(-1, ...folders.filter((folder) => isInside(folder, file)).map((folder) => folder.length))
  const [ownDepth, secretDepth] = [depth(own), depth(secret)]
  // A project may lie in a folder with secrets, and a folder with secrets in a project.
  if (secretDepth > ownDepth) return 'private'
  const leads = leadsToKeys(file, home) || (named !== file && leadsToKeys(named, home))
  if (leads && !own.some((folder) => isInside(folder, file) && leadsToKeys(folder, home))) return 'private'
  return ownDepth >= 0 ? 'own' : 'outside'
}

/** Git runs or obeys something whenever somebody calls it. No diff shows it. */
export const steersGit: JudgedEffect = { effect: 'changesOutside', reason: 'It changes what git does by itself.' }

/** Of changing a file, besides the change itself. */
export const changesGit = (file: string): readonly JudgedEffect[] =>
  /\/\.git\/(?:.+\/)?(?:hooks(?:\/|$)|config)/.test(file) ? [steersGit] : []

/** Whether someone's keys lie somewhere below a folder. */
export const holdsKeys = ({ follow, home, secret }: Places, folder: string): boolean =>
  [path.join(home, '.ssh'), ...secret].some((place) => isInside(follow(folder), place))

/** Remembers what it has looked up: made anew for each call, it is never out of date. */
export function placesHere(own: readonly string[], secret: readonly string[]): Places {
  const known = new Map<string, string>()
  const follow = (file: string): string => {
    const place = known.get(file) ?? followLinks(file, follow)
    known.set(file, place)
    return place
  }
  return {
    own: [...new Set([...own, tmpdir(), '/tmp', '/var/tmp'].map(follow))],
    secret: secret.map(follow),
    home: follow(homedir()),
    follow,
    variable: (name) => process.env[name] ?? '',
    secretVariables: secretVariablesIn(process.env).filter((name) => !privateVariables.includes(name)),
  }
}

export const secretVariablesIn = (env: NodeJS.ProcessEnv): string[] =>
  Object.keys(env).filter((name) => env[name] && isSecretFieldName(name))

/** Which links and variables there are on another computer, only that one knows. */
export const placesElsewhere = (own: readonly string[]): Places => ({
  own: [...own, '/tmp', '/var/tmp'],
  secret: [],
  home: '/~',
  follow: (file) => path.posix.resolve(file),
  variable: () => undefined,
  secretVariables: [],
})

/** A file that doesn't exist yet leads to where its folder leads. */
function followLinks(file: string, follow: (folder: string) => string): string {
  const parent = path.dirname(file)
  if (parent === file) return file
  const itself = path.join(follow(parent), path.basename(file))
  try {
    if (!lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink()) return itself
    return realpathSync.native(file)
  } catch (error) {
    // Whoever writes through such a link makes what it names.
    const leadsNowhere = (error as NodeJS.ErrnoException).code === 'ENOENT'
    return leadsNowhere ? follow(path.resolve(parent, readlinkSync(file))) : itself
  }
}
