import path from 'node:path'
import { slashed } from '#platform/engine/tools/resolve-links.ts'
import { isInside } from '../workspace/paths.ts'
import { isFilledIn, isFound, namesAmong, withFoundAs } from './fillings.ts'
import { anyBelow } from './found-names.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { isPattern } from './key-places.ts'
import {
  changesGit,
  holdsKeys,
  kindOfPlace,
  type PlaceKind,
  type Places,
  placeInBash,
  remembering,
  resolvedPlace,
} from './places.ts'
import { withoutSought } from './program-call.ts'

/** Where a command runs, and what it does to the places that its arguments name from there. */
export interface Folder {
  /** Else nobody knows what is there. */
  readonly isHere: boolean
  /** Nothing when it can't be told. */
  readonly path: string | undefined
  /** Else no `cd` leads here, unless a command makes it first. */
  readonly exists: () => boolean
  /** All folders where a `cd` may have led, each alone. This one is the first. */
  readonly ways: readonly Folder[]
  /** An argument as an absolute path; nothing when only the shell knows. */
  readonly pathOf: (place: string) => string | undefined
  readonly kindOf: (place: string) => PlaceKind | 'unclear'
  /** Whether a text in code names a place: something is there, or in its folder. */
  readonly isPlace: (text: string) => boolean
  readonly isThere: (place: string) => boolean
  readonly isFolder: (place: string) => boolean
  /** Also where stars stand for folders, perhaps among others. */
  readonly mayBeFolder: (place: string) => boolean
  /** Of looking at it, also for `--file=/etc/passwd` and `-f/etc/passwd`. */
  readonly looking: (arg: string) => readonly JudgedEffect[]
  /** Of a program that gets keys as an argument, or takes a folder with all that is in it. */
  readonly takingKeys: (program: string, args: readonly string[]) => readonly JudgedEffect[]
  /** The files that are there under a name, also one with stars. */
  readonly filesNamed: (place: string) => readonly string[]
  /** Of adding to a place. Without one: of whatever a program does to the files where it runs. */
  readonly changing: (place?: string) => readonly JudgedEffect[]
  /** Of giving a file another content, whatever it held. */
  readonly replacing: (place: string) => readonly JudgedEffect[]
  /** Also of a folder, with all that is in it. */
  readonly deleting: (place: string) => readonly JudgedEffect[]
}

/** No system has longer ones. */
const longestPath = 4096

export function folderAt(cwd: string | undefined, places: Places): Folder {
  const pathOf = (named: string): string | undefined => {
    const place = placeInBash(withFoundAs(named, '.'), places)
    if (isFilledIn(place) || place.length > longestPath) return
    if (/^~(?:\/|$)/.test(place)) return slashed(path.join(places.home, place.slice(1)))
    // Somebody's home folder lies beside the others.
    if (/^~[a-z_]/.test(place)) return resolvedPlace(`${places.home}/../${place.slice(1)}`, places)
    // Unlike `~$letter.docx`, which stands beside an open document.
    if (/^~[\w+-]/.test(place) || (cwd === undefined && !path.isAbsolute(place))) return
    const file = path.isAbsolute(place) ? place : `${cwd}/${place}`
    // Behind a link `..` leads to where that one lies.
    return /(?:^|\/)\.\.(?:\/|$)/.test(place) ? places.follow(file) : resolvedPlace(file, places)
  }
  const kindOf = remembering((place) => {
    const file = pathOf(place)
    return file === undefined ? 'unclear' : kindOfPlace(places, file)
  })
  const isThere = (file: string) => places.filesNamed(file)?.length !== 0
  const isPlaceThere = (place: string) => isThere(pathOf(place) ?? '')
  /** One with brackets may stand for itself: `app/[id]`. */
  const isFolder = (file: string) => places.filesNamed(`${file}/.`)?.includes(`${file}/.`) === true

  const changingAt = (place: string): readonly JudgedEffect[] => {
    const rest = withoutFound(place)
    switch (kindOf(isPattern(rest) && isPlaceThere(rest) ? rest : place)) {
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
  /** A link is deleted where it lies. So where a name stands for too many files, their folder tells whose they are. */
  const deletingAt = (place: string): readonly JudgedEffect[] => {
    const file = pathOf(place) ?? ''
    return places.filesNamed(file) ? changingAt(place) : deletingAt(path.posix.dirname(file))
  }
  /** What another command has found may be any name, or none: `rm "data/$f"`, `rm -r "$OUT/usr"`. */
  const readingsOf = (place: string): readonly string[] => {
    const rest = withoutFound(place)
    if (rest === place) return []
    const named = namesAmong(place)
    const folder = pathOf(rest) ?? ''
    // Else all of the project would count as deleted by `rm "$f"`.
    const isAll = kindOf(rest) === 'own' && [cwd ?? '', ...places.own].some((own) => isInside(folder, own))
    const others = isAll ? [] : [rest, ...(named.length > 0 ? [] : [withFoundAs(place, '*')])]
    return [...others.filter(isPlaceThere), ...named]
  }
  /** Of each name that another command has found. */
  const forEach = (judge: Folder['replacing']) => (place: string) => {
    const names = isFound(place) ? namesAmong(place) : []
    return names.length > 0 && !names.includes(anyBelow) ? names.flatMap(judge) : judge(place)
  }
  /** The file itself, also if it is a link. Nothing where another command has found its name. */
  const entryAt = (place: string): string | undefined => {
    const file = isFilledIn(place) ? undefined : pathOf(place)
    return file && slashed(path.join(places.follow(path.dirname(file)), path.basename(file)))
  }
  /** Of a link also itself: some programs replace it. What happens in a folder may concern any file there. */
  const filesAt = (place: string): readonly string[] => {
    const entry = entryAt(place)
    const file = entry && places.follow(entry)
    return file && !(places.isHere && isFolder(file)) ? [...new Set([file, entry])] : []
  }

  const deleting = (place: string): readonly JudgedEffect[] => {
    const file = pathOf(place)
    // With it goes all that git could give back. A lock is often left behind.
    if (file && /\/\.git(?:\/(?!.*\.lock$)|$)/i.test(file)) return [{ effect: 'loses' }]
    const deletions = deletingAt(place).map((judged) =>
      judged.effect === 'changes' ? ({ effect: 'deletes' } as const) : judged,
    )
    const entry = entryAt(place)
    // Whatever git couldn't give back may be among them.
    if (cwd !== undefined && namesAmong(place).includes(anyBelow))
      return deletions.map((judged) => ({ ...judged, discards: { folder: cwd, kinds: ['changed', 'new', 'ignored'] } }))
    const readings = readingsOf(place).flatMap(deleting)
    // Only without one of the names it would lead out of the project, and nobody keeps all that is there: `rm -r "$D"/*`.
    const isNear = kindOf(place) === 'own' && namesAmong(place).length > 0
    const known = readings.filter(({ effect }) => !isNear || effect !== 'changesOutside')
    const others: readonly JudgedEffect[] = known.length < readings.length ? [{ effect: 'unclear' }] : []
    return [...concerning(deletions, entry ? [entry] : []), ...known, ...others]
  }

  const replacing = forEach((place) => concerning(changingAt(place), filesAt(place)))

  return {
    isHere: places.isHere,
    path: cwd,
    exists: () => cwd === undefined || isThere(`${cwd}/.`),
    get ways() {
      return [this]
    },
    pathOf,
    kindOf,
    isPlace(text) {
      const file = pathOf(text)
      if (file === undefined) return true
      const folder = path.dirname(file)
      return [file, ...(path.dirname(folder) === folder ? [] : [folder])].some(isThere)
    },
    isThere: isPlaceThere,
    isFolder: (place) => (places.isHere ? isFolder(pathOf(place) ?? '') : /(?:^|\/)\.{0,2}$/.test(place)),
    mayBeFolder: (place) => places.filesNamed(`${pathOf(place) ?? ''}/.`)?.length !== 0,
    filesNamed: (place) => places.filesNamed(pathOf(place) ?? '') ?? [],
    changing: (place) =>
      place === undefined ? changingAt('new') : replacing(place).map((judged) => ({ ...judged, isSparing: true })),
    replacing,
    deleting,
    looking(arg) {
      const place = valueIn(arg)
      const kind = kindOf(place)
      if (kind === 'private') return [{ effect: 'private' }]
      // Else it is no place, but what a search looks for.
      const isOutside = kind === 'outside' && isPlaceThere(place)
      return isOutside || kind === 'unclear' ? [{ effect: 'looksOutside' }] : []
    },
    takingKeys(program, args) {
      if (program === 'echo' || program === 'printf') return []
      const takesFolders = takesWholeFolders(program, args)
      const isKey = (arg: string) => {
        const file = pathOf(valueIn(arg))
        const isTaken = takesFolders && !arg.startsWith('-') && file !== undefined && holdsKeys(places, file)
        return isTaken || kindOf(valueIn(arg)) === 'private'
      }
      return withoutSought(program, args).some(isKey) ? [tellsNames(program) ? namingKeys : { effect: 'private' }] : []
    },
  }
}

/** With more of them, nobody knows where a command runs. */
const mostWays = 50

/**
 * Where a `cd` may have led elsewhere: what a command names and would find there, it changes there, too. What it would make
 * there counts only in the project.
 */
export function perhapsAt(elsewhere: Folder, folder: Folder, places: Places): Folder {
  const known = new Set(folder.ways.map((way) => way.path))
  const ways = [...folder.ways, ...elsewhere.ways.filter((way) => !known.has(way.path))]
  if (ways.length > mostWays) return folderAt(undefined, places)
  const [first = folder, ...others] = ways
  const anywhere = (act: 'changing' | 'replacing' | 'deleting') => (name: string) => {
    const isMeant = (way: Folder) => (named: string) => {
      // What lies deep in a folder, only a search would tell.
      const [searched = ''] = named.split('/**/')
      const isSame = named === '' || /^[~/]/.test(named) || isFilledIn(named)
      const file = isSame ? undefined : way.pathOf(searched)
      const isMade = act !== 'deleting' && file !== undefined && way.kindOf(named) === 'own'
      return isMade || (file !== undefined && places.filesNamed(file)?.length !== 0)
    }
    const meant = others.filter((way) => [name, ...namesAmong(name)].some(isMeant(way)))
    return [first, ...meant].flatMap((way) => way[act](name))
  }
  const changing = anywhere('changing')
  return {
    ...first,
    ways,
    changing: (name) => (name === undefined ? first.changing() : changing(name)),
    replacing: anywhere('replacing'),
    deleting: anywhere('deleting'),
  }
}

/** Where a `cd` leads. If it may begin in several folders, those count first from where it finds its goal. */
export function folderBehind(folder: Folder, place: string, places: Places): Folder {
  const [first, ...others] = folder.ways.map((way) => folderAt(way.pathOf(place), places))
  const found = others.filter((other) => other.path !== undefined && other.exists())
  const all = first!.exists() ? [first!, ...found] : [...found, first!]
  return all.reduce((most, other) => perhapsAt(other, most, places))
}

/** They tell that there are keys, and not what these hold. */
export const tellsNames = (program: string): boolean => /^(?:ls|stat|test|\[\[?)$/.test(program)
export const namingKeys: JudgedEffect = { effect: 'looksOutside', namesKeys: true }

const withoutFound = (place: string) => withFoundAs(place, '')

/** Adds the files to what is done to them, if they are known. */
const concerning = (effects: readonly JudgedEffect[], files: readonly string[]) =>
  files.length === 0
    ? effects
    : effects.map((judged) => (judged.effect === 'looks' ? judged : { ...judged, endangers: files }))

const takesWholeFolders = (program: string, args: readonly string[]): boolean =>
  ['rg', 'tar', 'zip', 'rsync', 'ln'].includes(program) ||
  (['grep', 'cp', 'scp'].includes(program) && args.some((arg) => /^-\w*[rRa]|^--(?:rec|arch)/.test(arg)))

/** The place in `--file=place`, `-fplace`, `if=place`, `@place` and `host:place`, but not in `D:/place`. */
const valueIn = (arg: string): string => /^(?:-\w(?=[/~.])|(?![a-z]:[\\/])[\w-]+[=:]@?|@)(.+)$/is.exec(arg)?.[1] ?? arg
