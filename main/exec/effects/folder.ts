import path from 'node:path'
import { found, isFilledIn } from './command-parts.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { changesGit, holdsKeys, kindOfPlace, type PlaceKind, type Places } from './places.ts'

/** Where a command runs, and what it does to the places that its arguments name from there. */
export interface Folder {
  /** Nothing when it can't be told. */
  readonly path: string | undefined
  /** An argument as an absolute path; nothing when only the shell knows. */
  readonly pathOf: (place: string) => string | undefined
  readonly kindOf: (place: string) => PlaceKind | 'unclear'
  /** Whether a text in code names a place: something is there, or in its folder. */
  readonly isPlace: (text: string) => boolean
  /** Of changing a place. Without one: of what a program makes anew where it runs. */
  readonly changing: (place?: string) => readonly JudgedEffect[]
  /** Of looking at it, also for `--file=/etc/passwd` and `-f/etc/passwd`. */
  readonly looking: (arg: string) => readonly JudgedEffect[]
  /** Of a program that gets keys as an argument, or takes a folder with all that is in it. */
  readonly takingKeys: (program: string, args: readonly string[]) => readonly JudgedEffect[]
}

/** No system has longer ones. */
const longestPath = 4096

export function folderAt(cwd: string | undefined, places: Places): Folder {
  const pathOf = (named: string): string | undefined => {
    const place = named.replaceAll(found, '.')
    if (isFilledIn(place) || place.length > longestPath) return
    if (/^~(?:\/|$)/.test(place)) return path.join(places.home, place.slice(1))
    // Somebody's home folder lies beside the others.
    if (/^~[a-z_]/.test(place)) return path.resolve(places.home, '..', place.slice(1))
    if (place.startsWith('~') || (cwd === undefined && !path.isAbsolute(place))) return
    const file = path.isAbsolute(place) ? place : `${cwd}/${place}`
    // Behind a link `..` leads to where that one lies.
    return /(?:^|\/)\.\.(?:\/|$)/.test(place) ? places.follow(file) : path.resolve(file)
  }
  const kindOf = (place: string) => {
    const file = pathOf(place)
    return file === undefined ? 'unclear' : kindOfPlace(places, file)
  }
  return {
    path: cwd,
    pathOf,
    kindOf,
    isPlace(text) {
      const file = pathOf(text)
      if (file === undefined) return true
      const folder = path.dirname(file)
      return [file, ...(path.dirname(folder) === folder ? [] : [folder])].some(
        (place) => places.filesNamed(place)?.length !== 0,
      )
    },
    changing(place = 'new') {
      switch (kindOf(place)) {
        case 'nowhere':
          return [{ effect: 'looks' }]
        case 'own':
          return [{ effect: 'changes' }, ...changesGit(pathOf(place) ?? '')]
        case 'private':
          return [{ effect: 'changesOutside' }, { effect: 'private' }]
        case 'outside':
          return [{ effect: 'changesOutside' }]
        case 'unclear':
          return [{ effect: 'unclear' }]
      }
    },
    looking(arg) {
      const place = valueIn(arg)
      const kind = kindOf(place)
      if (kind === 'private') return [{ effect: 'private' }]
      // Else it is no place, but what a search looks for.
      const isThere = kind === 'outside' && places.filesNamed(pathOf(place) ?? '')?.length !== 0
      return isThere || kind === 'unclear' ? [{ effect: 'looksOutside' }] : []
    },
    takingKeys(program, args) {
      if (program === 'echo' || program === 'printf') return []
      const takesFolders = takesWholeFolders(program, args)
      const isKey = (arg: string) => {
        const file = pathOf(valueIn(arg))
        if (file === undefined) return false
        return (
          kindOfPlace(places, file) === 'private' || (takesFolders && !arg.startsWith('-') && holdsKeys(places, file))
        )
      }
      return args.some(isKey) ? [{ effect: 'private' }] : []
    },
  }
}

const takesWholeFolders = (program: string, args: readonly string[]): boolean =>
  ['rg', 'tar', 'zip', 'rsync', 'ln'].includes(program) ||
  (['grep', 'cp', 'scp'].includes(program) && args.some((arg) => /^-\w*[rRa]|^--(?:rec|arch)/.test(arg)))

/** The place in `--file=place`, `-fplace`, `if=place`, `@place` and `host:place`. */
const valueIn = (arg: string): string => /^(?:-\w(?=[/~.])|-*[\w-]+[=:]@?|@)(.+)$/s.exec(arg)?.[1] ?? arg
