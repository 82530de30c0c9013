import path from 'node:path'
import { found, isFilledIn } from './command-parts.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { isPattern } from './key-places.ts'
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
  readonly isThere: (place: string) => boolean
  readonly isFolder: (place: string) => boolean
  /** Of looking at it, also for `--file=/etc/passwd` and `-f/etc/passwd`. */
  readonly looking: (arg: string) => readonly JudgedEffect[]
  /** Of a program that gets keys as an argument, or takes a folder with all that is in it. */
  readonly takingKeys: (program: string, args: readonly string[]) => readonly JudgedEffect[]
  /** Of changing a place. Without one: of what a program makes anew where it runs. */
  readonly changing: (place?: string) => readonly JudgedEffect[]
  /** Of giving a file another content, whatever it held. */
  readonly replacing: (place: string) => readonly JudgedEffect[]
  /** Also of a folder, with all that is in it. */
  readonly deleting: (place: string) => readonly JudgedEffect[]
  readonly moving: (source: string, target: string) => readonly JudgedEffect[]
  readonly copying: (source: string, target: string) => readonly JudgedEffect[]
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
  const isThere = (file: string) => places.filesNamed(file)?.length !== 0
  const isFolder = (file: string) => !isPattern(file) && isThere(`${file}/.`)

  const changingAt = (place: string): readonly JudgedEffect[] => {
    switch (isPerhapsRoot(place) ? 'outside' : kindOf(place)) {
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
  }
  /** `"$OUT"/*` takes all of the computer where the command behind `$OUT` has printed nothing. */
  const isPerhapsRoot = (place: string) => {
    const rest = place.startsWith(found) ? place.replaceAll(found, '') : ''
    return rest.startsWith('/') && isPattern(rest) && isThere(rest)
  }
  /** The file itself, also if it is a link. Nothing where another command has found its name. */
  const entriesAt = (place: string): readonly string[] => {
    const file = isFilledIn(place) ? undefined : pathOf(place)
    return file === undefined ? [] : [path.join(places.follow(path.dirname(file)), path.basename(file))]
  }
  const filesAt = (place: string) =>
    entriesAt(place)
      .map(places.follow)
      .filter((file) => !isFolder(file))
  /** Where a file comes that is copied or moved: a folder takes it in under its own name. */
  const goalsOf = (source: string, target: string): readonly string[] =>
    entriesAt(target).flatMap((entry) => {
      const folder = places.follow(entry)
      if (!isFolder(folder)) return [entry]
      const names = isPattern(source) ? (places.filesNamed(pathOf(source) ?? '') ?? []) : [source]
      return isFilledIn(source) ? [] : names.map((name) => path.join(folder, path.basename(name)))
    })

  return {
    path: cwd,
    pathOf,
    kindOf,
    isPlace(text) {
      const file = pathOf(text)
      if (file === undefined) return true
      const folder = path.dirname(file)
      return [file, ...(path.dirname(folder) === folder ? [] : [folder])].some(isThere)
    },
    isThere: (place) => isThere(pathOf(place) ?? ''),
    isFolder: (place) => isFolder(pathOf(place) ?? ''),
    changing: (place) =>
      place === undefined ? changingAt('new') : concerning(changingAt(place), { touches: filesAt(place) }),
    replacing: (place) => concerning(changingAt(place), { touches: filesAt(place), endangers: filesAt(place) }),
    deleting(place) {
      const file = pathOf(place)
      // With it goes all that git could give back. A lock is often left behind.
      if (file && /\/\.git(?:\/(?!.*\.lock$)|$)/.test(file)) return [{ effect: 'loses' }]
      const effects = changingAt(place).map((judged) =>
        judged.effect === 'changes' ? ({ effect: 'deletes' } as const) : judged,
      )
      const touches = entriesAt(place)
      return concerning(effects, { touches, endangers: touches.length > 0 || !file ? touches : [places.follow(file)] })
    },
    moving(source, target) {
      const endangers = goalsOf(source, target).filter(isThere)
      const sources = entriesAt(source)
      // What comes from nobody knows where may be the only copy: then nothing can take its place again.
      const touches = sources.length > 0 ? [...sources, ...endangers] : []
      return concerning([...changingAt(source), ...changingAt(target)], { touches, endangers })
    },
    copying(source, target) {
      const touches = goalsOf(source, target).map(places.follow)
      // Of a folder only some files are replaced.
      return concerning(changingAt(target), { touches, endangers: touches.filter((file) => !isFolder(file)) })
    },
    looking(arg) {
      const place = valueIn(arg)
      const kind = kindOf(place)
      if (kind === 'private') return [{ effect: 'private' }]
      // Else it is no place, but what a search looks for.
      const isOutside = kind === 'outside' && isThere(pathOf(place) ?? '')
      return isOutside || kind === 'unclear' ? [{ effect: 'looksOutside' }] : []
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

type Change<Names extends readonly string[]> = (...names: Names) => readonly JudgedEffect[]

/** Where a `cd` may have led elsewhere: what a command names and would find there, it changes there, too. */
export function perhapsAt(elsewhere: Folder, folder: Folder, { filesNamed }: Places): Folder {
  const isThere = (name = '') => {
    const file = name === '' || /^[~/]/.test(name) || isFilledIn(name) ? undefined : elsewhere.pathOf(name)
    return file !== undefined && filesNamed(file)?.length !== 0
  }
  const either =
    <Names extends readonly string[]>(here: Change<Names>, there: Change<Names>): Change<Names> =>
    (...names) => [...here(...names), ...(isThere(names[0]) ? there(...names) : [])]
  return {
    ...folder,
    changing: (name) => (name === undefined ? folder.changing() : either(folder.changing, elsewhere.changing)(name)),
    replacing: either(folder.replacing, elsewhere.replacing),
    deleting: either(folder.deleting, elsewhere.deleting),
    moving: either(folder.moving, elsewhere.moving),
    copying: either(folder.copying, elsewhere.copying),
  }
}

/** Adds the files to what is done to them. */
const concerning = (effects: readonly JudgedEffect[], files: Pick<JudgedEffect, 'touches' | 'endangers'>) =>
  effects.map((judged) => (judged.effect === 'looks' ? judged : { ...judged, ...files }))

const takesWholeFolders = (program: string, args: readonly string[]): boolean =>
  ['rg', 'tar', 'zip', 'rsync', 'ln'].includes(program) ||
  (['grep', 'cp', 'scp'].includes(program) && args.some((arg) => /^-\w*[rRa]|^--(?:rec|arch)/.test(arg)))

/** The place in `--file=place`, `-fplace`, `if=place`, `@place` and `host:place`. */
const valueIn = (arg: string): string => /^(?:-\w(?=[/~.])|-*[\w-]+[=:]@?|@)(.+)$/s.exec(arg)?.[1] ?? arg
