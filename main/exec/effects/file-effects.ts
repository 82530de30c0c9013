import path from 'node:path'
import { fillings, folderLeftOf, found, foundAmong, isFilledIn, namesAmong, withFoundAs } from './fillings.ts'
import { anyBelow, foldersOfFind, namesOfFind } from './found-names.ts'
import { type JudgedEffect, writing } from './judged-effect.ts'
import { isPattern, namesInBraces } from './key-places.ts'
import { isKnown } from './plain-readers.ts'
import {
  beforeDashes,
  forAll,
  hasOption,
  type Judge,
  operandsOf,
  type ProgramCall,
  sending,
  valuesBehind,
  valuesOf,
  valuesOfLetter,
  withDashes,
} from './program-call.ts'

export const lookingAll: Judge = ({ args, looking }) => [
  { effect: 'looks' },
  ...['.', ...args].flatMap((arg) => looking(arg)),
]
/** Copies that the arguments don't name. */
const unnamed: JudgedEffect = { effect: 'changes', isCopying: true }
const copyingInto = (folder: string, { changing }: ProgramCall): readonly JudgedEffect[] => [
  unnamed,
  ...changing(folder).map((judged) => ({ ...judged, isCopying: true }) as const),
]
/** Their code could also write files. */
const hidden: Judge = (call) => [...lookingAll(call), ...(isKnown([call.name, ...call.args]) ? [] : call.changing())]
const changingAll: Judge = ({ args, changing }) => operandsOf(args).flatMap((file) => changing(file))
const replacingAll: Judge = ({ args, replacing }) => operandsOf(args).flatMap((file) => replacing(file))
/** The first argument says how. */
const afterFirst =
  (judge: Judge): Judge =>
  (call) =>
    judge({ ...call, args: ['--', ...operandsOf(call.args).slice(1)] })

/** Letters before it could want that word for themselves. */
const folderOption = /^(?:-[^-gmoS]*?t|--t[\w-]*(?:=|$))(.*)$/s
const takesFolderOption = ['cp', 'mv', 'ln', 'install']

/**
 * The last name says where to, unless `-t` does. Which one it is, its place tells, not its text: two names that can't be
 * read aren't the same. One that stands alone may be several.
 */
function goalsOf({ args, name }: ProgramCall): readonly [sources: readonly string[], goals: readonly string[]] {
  const option = takesFolderOption.includes(name) ? beforeDashes(args).findIndex((arg) => folderOption.test(arg)) : -1
  if (option >= 0) {
    const [, attached] = folderOption.exec(args[option]!)!
    return [operandsOf(args.toSpliced(option, attached ? 1 : 2)), [attached || (args[option + 1] ?? '')]]
  }
  const names = operandsOf(args).flatMap(namesInBraces)
  const isAnyNumber = names.length === 1 && (isFilledIn(names[0]!) || isPattern(names[0]!))
  return [isAnyNumber ? names : names.slice(0, -1), names.slice(-1)]
}

/**
 * `mv "$f" "$d/$f"` is `mv "$f" "$d/"`. There, and behind `mkdir -p "$d"`, stars stand for no file: into such folders, pictures
 * are sorted.
 */
function folderIn(place: string, sources: readonly string[], { isMade }: ProgramCall): string {
  // Two names that can't be read aren't the same.
  const name = path.posix.basename(withFoundAs(place, found))
  const keepsName = !isFilledIn(name) && sources.some((source) => path.basename(source) === name)
  const folder = keepsName ? `${path.posix.dirname(place)}/` : place
  if (isFilledIn(folder)) return folder
  const isOfStars = path.posix.basename(folder).includes('*') && sources.some(isPattern)
  return isOfStars && (folder.endsWith('/') || isMade(folder)) ? `${path.posix.dirname(folder)}/${found}/` : place
}

/** A folder takes in what comes there under its own name. What a whole folder brings along, nobody names. */
function arriving(sources: readonly string[], place: string, call: ProgramCall): readonly JudgedEffect[] {
  const goal = folderIn(place, sources, call)
  // `cp -n` and `mv -n` leave alone what is there.
  if (/^(?:cp|mv)$/.test(call.name) && hasOption(call.args, 'n', 'no-clobber'))
    return copyingInto(isPattern(goal) ? path.posix.dirname(goal) : goal, call)
  const isFolder = call.isFolder(goal)
  // Whatever comes there, this file goes. Behind stars there may be folders, too: `for d in */; do cp LICENSE "$d"; done`.
  if (!isFolder && call.isThere(goal))
    return [...call.replacing(goal), ...(call.mayBeFolder(goal) ? arrivingWithin(goal, sources, call) : [])]
  const perhaps = namesPerhaps(goal).flatMap((name) => call.deleting(name).map(asChange))
  const effects = sources.flatMap((source) => {
    // Only a search tells what lies deeper: `find docs -name '*.txt' -exec cp {} data ';'`
    const isDeep = source.includes('/**/') && !bringsFolders(call)
    const namesakesOf = isDeep && isFolder && call.pathOf(source)
    const files = namesHost(source) ? nameElsewhere(source) : isDeep ? [source] : call.filesNamed(source)
    // Where only the shell knows the folder, one is like the other.
    const each = isFilledIn(goal) ? files.slice(0, 1) : files
    const names = isFolder ? each.map((file) => `${goal}/${path.basename(file)}`) : [goal]
    const isNamed = names.length > 0 && !isFilledIn(source) && ![source, ...names].some(call.isFolder)
    if (!isNamed) return copyingInto(goal, call)
    const replaced = names.flatMap((name) => call.replacing(name))
    return namesakesOf ? replaced.map((judged) => ({ ...judged, namesakesOf })) : replaced
  })
  return [...effects, ...perhaps, ...sources.flatMap((source) => calledAlike(source, goal, call))]
}

/**
 * Cameras use their names again: in a folder that only the shell will know, a file may be called like one that comes there, as
 * by `mv "$f" "$(date -r "$f" +%Y)/"`.
 */
function calledAlike(source: string, goal: string, call: ProgramCall): readonly JudgedEffect[] {
  if (!isFilledIn(goal) || isFilledIn(source) || namesAmong(goal).length > 0) return []
  const isComing = (file: string) => call.isThere(`${path.dirname(source)}/${path.basename(file)}`)
  const there = call.filesNamed(`${withFoundAs(goal, '*')}/${path.basename(source)}`)
  return there.filter(isComing).flatMap((file) => call.replacing(file))
}

/** In each folder that stars stand for. */
function arrivingWithin(goal: string, sources: readonly string[], call: ProgramCall): readonly JudgedEffect[] {
  // What `mv` has taken away is gone for the next one: `for f in *; do mv "$f" "${f// /_}"; done` brings nothing there.
  const isMoving = call.isHere && call.name === 'mv'
  const names = sources.filter((source) => !isMoving || !isPattern(source)).map((source) => path.basename(source))
  return [...(bringsFolders(call) ? [unnamed] : []), ...names.flatMap((name) => call.replacing(`${goal}/${name}`))]
}

/** In `mv "data/$old" "data/$new"` the last name may be that of any file there. */
function namesPerhaps(goal: string): readonly string[] {
  if (!/(?<!^\.)\/[^/]+$/.test(goal) || !isFilledIn(path.posix.basename(goal))) return []
  const names = namesAmong(goal)
  return names.length > 0 && !names.some((name) => name.endsWith(anyBelow)) ? names : [withFoundAs(goal, '*')]
}

const bringsFolders = ({ args, name }: ProgramCall) => name === 'cp' && hasOption(args, 'arR', 'archive', 'recursive')

const asChange = (judged: JudgedEffect): JudgedEffect =>
  judged.effect === 'deletes' || judged.effect === 'loses' ? { ...judged, effect: 'changes' } : judged
const copyingAll: Judge = (call) => {
  const [sources, goals] = goalsOf(call)
  return [...goals.flatMap((goal) => arriving(sources, goal, call)), ...sources.flatMap((file) => call.looking(file))]
}
/** It goes from there, but is still somewhere. */
const leaving = (file: string, { deleting }: ProgramCall, movedTo?: string): readonly JudgedEffect[] =>
  deleting(file).map((judged) => ({ ...asChange(judged), isSparing: true, ...(movedTo && { movedTo }) }))
export const movingAll: Judge = (call) => {
  const [sources, goals] = goalsOf(call)
  const [goal = ''] = goals
  const placeOf = (file: string) => call.pathOf(call.isFolder(goal) ? `${goal}/${path.basename(file)}` : goal)
  return [
    ...sources.flatMap((file) => leaving(file, call, placeOf(file))),
    ...goals.flatMap((each) => arriving(sources, each, call)),
  ]
}
const sweeping = (effects: readonly JudgedEffect[]) =>
  effects.map((judged) => ({ ...judged, isSweeping: true }) as const)
const deletingAll: Judge = ({ args, deleting }) => {
  const files = operandsOf(args)
  if (!hasOption(args, 'rR', 'recursive')) return files.flatMap((file) => deleting(file))
  // `rm` refuses `./`.
  const left = files.flatMap(folderLeftOf).filter((folder) => !/(?:^|\/)\.\.?$/.test(folder))
  return sweeping([...files, ...left].flatMap((file) => deleting(file)))
}
/** Of a program that is told so by an option. Without names, it means all that is here. */
export const deletingWhole: Judge = ({ args, deleting, isThere }) => {
  const files = operandsOf(args).filter(isThere)
  return sweeping((files.length > 0 ? files : ['.']).flatMap((file) => deleting(file)))
}
/** A folder with all that is in it takes the place of another one. */
const mirroring: Judge = (call) => {
  const [, goals] = goalsOf(call)
  const isWhole = call.args.some((arg) => /^--del/.test(arg))
  return [...copyingAll(call), ...(isWhole ? goals.flatMap((goal) => sweeping(call.deleting(goal))) : [])]
}
/** Of pictures, sounds and films, each in its own place. */
const convertingAll: Judge = (call) => {
  const isInPlace = !call.args.some((arg) => /^--?(?:path|format|out|dest)/.test(arg))
  return [...call.changing(), ...(isInPlace ? replacingAll(call) : [])]
}
/** It only looks without a `=`, and keeps what was there unless it is told otherwise. */
const describing: Judge = (call) => {
  const { args, changing, isFolder, replacing } = call
  if (!args.some((arg) => /^-[\w:*-]+[-+]?[=<]/.test(arg))) return [...changing(), ...lookingAll(call)]
  const within = args.includes('-r') ? '/**/*' : '/*'
  const files = operandsOf(args).map((file) => (isFolder(file) ? file + within : file))
  const isReplacing = args.some((arg) => arg.startsWith('-overwrite_original'))
  return [...changing(), ...files.flatMap((file) => (isReplacing ? replacing(file) : changing(file)))]
}
/** From all others into the last one. */
const converting: Judge = (call) => {
  const { args, changing, replacing } = call
  if (args[0] === 'mogrify') return convertingAll(call)
  // One name alone is only read: `qpdf --check a.pdf`.
  const isRead = args.at(-2) === '-i' || (operandsOf(args).length === 1 && !args.includes('--replace-input'))
  return isRead ? changing() : [...changing(), ...replacing(args.at(-1) ?? '')]
}
/** The host's name may be filled in, too. */
function namesHost(arg: string): boolean {
  const place = withFoundAs(arg.replace(fillings, 'host'), 'host')
  return /^(?:\w+:\/\/|[\w.@-]+::?(?!\\))/.test(place) && !/^\w:[\\/]/.test(place)
}
/** Behind a slash stands nothing: then all comes that is in the folder. */
const nameElsewhere = (source: string): readonly string[] => /[^/:]+$/.exec(source) ?? []

/** Any other option could start a program, or delete what was fetched. */
const fetchingOptions: Readonly<Record<string, RegExp>> = {
  scp: /^-(?:[46BCpqrTv]+|[lP]\d*)$/,
  rsync:
    /^(?:-[ACDEHKLOPRSUVWXacdghiklmopqrtuvxyz0-9]+|--(?:archive|bwlimit|checksum|compress|delete(?:-\w+)*|exclude|existing|human-readable|ignore-existing|include|info|itemize-changes|links|max-size|min-size|no-\w+|partial|perms|progress|recursive|size-only|stats|times|update|verbose)(?:=.*)?)$/,
}

/** `scp web1:/var/log/app.log data/` only brings files here. What is filled in could carry text there. */
function isFetching(call: ProgramCall): boolean {
  const { args, name } = call
  const isPlain = (arg: string, index: number) =>
    !arg.startsWith('-') ||
    fetchingOptions[name]!.test(arg) ||
    (name === 'rsync' && /^-[acprtuvzP]*e$/.test(arg) && /^ssh(?: -p ?\d+)?$/.test(args[index + 1] ?? ''))
  const [, goals] = goalsOf(call)
  return args.every(isPlain) && !args.some(isFilledIn) && !goals.some(namesHost)
}

/** Programs that work on the files that their arguments name. */
export const fileJudges: Readonly<Record<string, Judge>> = {
  find: findEffects,
  fd(call) {
    const order = call.args.findIndex((arg) => /^(?:-[xX]|--exec(?:-batch)?)$/.test(arg))
    const names = foundAmong([anyBelow])
    return [...lookingAll(call), ...(order < 0 ? [] : call.starting([...call.args.slice(order + 1), names]))]
  },
  tar: tarEffects,
  zip: zipEffects,
  unzip: (call) => ['.', ...valuesOf(call.args, '-d')].flatMap((folder) => copyingInto(folder, call)),
  rsync(call) {
    if (hasOption(call.args, 'n', 'dry-run')) return lookingAll(call)
    if (call.args.some(namesHost) && !isFetching(call)) return sending(call)
    return [...mirroring(call), ...(call.args.includes('--remove-source-files') ? movingAll(call) : [])]
  },
  xcopy: (call) => copyingAll({ ...call, args: withDashes(call.args) }),
  robocopy(call) {
    const args = withDashes(call.args)
    if (args.includes('-l')) return lookingAll(call)
    const isExcluded = (index: number) =>
      /^-x[df]$/.test(args.findLast((arg, at) => at < index && /^-/.test(arg)) ?? '')
    // Behind both of them stand names of files.
    const folders = operandsOf(args.filter((arg, index) => /^-/.test(arg) || !isExcluded(index))).slice(0, 2)
    // In bash, `/d` is a drive.
    if (folders.length < 2) return [{ effect: 'unclear' }]
    const isWhole = args.some((arg) => /^-(?:mir|purge)$/.test(arg))
    return [
      ...mirroring({ ...call, args: isWhole ? [...folders, '--delete'] : folders }),
      ...(args.some((arg) => /^-move?$/.test(arg)) ? movingAll({ ...call, args: folders }) : []),
    ]
  },
  scp: (call) => (call.args.some(namesHost) && !isFetching(call) ? sending : copyingAll)(call),
  dd: ({ args, replacing }) => valuesOf(args, 'of').flatMap((file) => replacing(file)),
  sort(call) {
    const written = [...valuesOfLetter(call.args, 'o', 'kSTt'), ...valuesBehind(call.args, /^--o/)]
    return [...lookingAll(call), ...writing(written.flatMap((file) => call.replacing(file)))]
  },
  awk: hidden,
  sed: (call) => {
    const { args, replacing } = call
    const written = [...args.join('\n').matchAll(/(?<![a-z])w +([^\s;}]+)/g)].flatMap(([, file = '']) =>
      replacing(file),
    )
    if (!hasOption(args, 'i', 'in-place')) return [...hidden(call), ...written]
    // What stands behind these options is no file.
    const others = args.filter((_, index) => !/^(?:-\w*[ef]|--expression|--file)$/.test(args[index - 1] ?? ''))
    const isOption = hasOption(args, 'ef', 'expression', 'file')
    // `-i.bak` makes another file, and `1e` runs a command.
    const isPlain = isKnown(['sed', ...args.filter((arg) => !/^(?:-i|--in-place)$/.test(arg))])
    return [
      ...(isPlain ? [] : call.changing()),
      ...written,
      ...(isOption ? replacingAll({ ...call, args: others }) : afterFirst(replacingAll)(call)),
    ]
  },
  perl: (call) => [...call.changing(), ...(hasOption(call.args, 'i') ? afterFirst(replacingAll)(call) : [])],
  rm: deletingAll,
  rmdir: deletingAll,
  unlink: deletingAll,
  shred: deletingAll,
  ...forAll(['trash', 'trash-put'], deletingAll),
  gio: (call) => afterFirst(desktopOrders.get(call.args[0] ?? '') ?? lookingAll)(call),
  rimraf: deletingAll,
  'del-cli': deletingAll,
  // Of files that are the same, all but one.
  ...forAll(['fdupes', 'jdupes'], (call) => (hasOption(call.args, 'd', 'delete') ? deletingWhole : lookingAll)(call)),
  exiftool: describing,
  mv: movingAll,
  truncate: replacingAll,
  tee: (call) => writing(hasOption(call.args, 'a', 'append') ? changingAll(call) : replacingAll(call)),
  ...forAll(['touch', 'mkfifo'], changingAll),
  // Where stars stand for too many names, their folder tells whose they are. No file changes.
  mkdir: (call) =>
    operandsOf(call.args).flatMap((file) => (isPattern(file) ? leaving(file, call) : call.changing(file))),
  // What they make of a file gets another name.
  ...forAll(['gzip', 'gunzip', 'bzip2', 'xz', 'rename'], (call) => [unnamed, ...changingAll(call)]),
  ...forAll(['dos2unix', 'crudini'], replacingAll),
  sponge: replacingAll,
  yq: (call) => (hasOption(call.args, 'i', 'inplace') ? afterFirst(replacingAll)(call) : lookingAll(call)),
  // What they are told may name other files.
  ...forAll(['ed', 'ex', 'patch'], (call) => [...call.changing(), ...replacingAll(call)]),
  ...forAll(['black', 'isort', 'ruff', 'prettier', 'eslint', 'rustfmt', 'gofmt', 'clang-format'], (call) => [
    ...call.changing(),
    ...changingAll(call),
  ]),
  ...forAll(['mogrify', 'jpegoptim', 'optipng', 'pngquant', 'gifsicle', 'sips'], convertingAll),
  ...forAll(['convert', 'magick', 'ffmpeg', 'sox', 'pdftk', 'pdfunite', 'qpdf', 'ocrmypdf'], converting),
  ...forAll(['chmod', 'chown', 'chgrp', 'setfacl'], (call) =>
    afterFirst(changingAll)(call).map((judged) => ({ ...judged, changesRights: true })),
  ),
  ...forAll(['uniq', 'xxd'], afterFirst(replacingAll)),
  ...forAll(['cp', 'ln', 'install', 'ditto'], copyingAll),
}

/** Of `gio`, by which desktops handle files. */
const desktopOrders: ReadonlyMap<string, Judge> = new Map([
  ['copy', copyingAll],
  ['move', movingAll],
  ['remove', deletingAll],
  ['save', replacingAll],
  ['trash', deletingAll],
])

function findEffects(call: ProgramCall): readonly JudgedEffect[] {
  const { args, deleting, isFolder, looking, replacing, starting } = call
  const folders = foldersOfFind(args)
  const found = namesOfFind(args)
  const isNamed = found.some((name) => name.includes('/**/'))
  const left = found.filter((name) => folders.includes(name)).flatMap(folderLeftOf)
  const deletions = [...found, ...left].flatMap((file) => deleting(file))
  const effects: JudgedEffect[] = folders.flatMap((folder) => [...looking(folder)])
  // Links may lead anywhere.
  const isChanging = args.some((arg) => /^-(?:delete|exec|ok)/.test(arg))
  if (args.some((arg) => arg === '-L' || arg === '-follow'))
    effects.push({ effect: isChanging ? 'unclear' : 'looksOutside' })
  for (const [index, arg] of args.entries()) {
    if (arg === '-delete') effects.push(...(isNamed ? deletions : sweeping(deletions)))
    if (/^-f(?:print|ls)/.test(arg)) effects.push(...replacing(args[index + 1] ?? ''))
    if (!/^-(?:exec|ok)(?:dir)?$/.test(arg)) continue
    const end = args.findIndex((each, place) => place > index && (each === ';' || each === '+'))
    const words = args.slice(index + 1, end < 0 ? undefined : end)
    effects.push(...starting(words.flatMap((word) => (word === '{}' ? found : word.replaceAll('{}', folders[0]!)))))
    // With all files go those of git: `find . -type f -exec mv {} . ';'`
    const sparesGit = isNamed || /\.git\b|-maxdepth 1\b/.test(args.join(' '))
    if (words[0] === 'mv' && !sparesGit && folders.some((folder) => isFolder(`${folder}/.git`)))
      effects.push({ effect: 'loses' })
    // Keys among them, too.
    if (!isNamed) effects.push(...folders.flatMap((folder) => looking(`${folder}/**/*`)))
  }
  return [{ effect: 'looks' }, ...effects]
}

function tarEffects(call: ProgramCall): readonly JudgedEffect[] {
  const { args, changing, replacing } = call
  const [mode = ''] = args
  const isList = /^-?\w*t/.test(mode) || args.includes('--list')
  if (isList) return changing()
  const isExtraction = /^-?\w*x/.test(mode) || hasOption(args, 'x', 'extract', 'get')
  const folders = valuesOf(args, '-C', '--directory')
  if (isExtraction) return (folders.length > 0 ? folders : ['.']).flatMap((folder) => copyingInto(folder, call))
  const archive = args[args.findIndex((arg) => /^-?\w*f$/.test(arg)) + 1]
  const packed = args.includes('--remove-files')
    ? sweeping(operandsOf(args).flatMap((file) => leaving(file, call)))
    : []
  return [...(archive === undefined ? changing() : replacing(archive)), ...packed]
}

/** Behind them stands no file. */
const valuedZipOptions = /^-(?:[bnPstZ]|tt|TT)$/

function zipEffects(call: ProgramCall): readonly JudgedEffect[] {
  const { args, changing, looking, replacing, running } = call
  const names = args.filter((_, index) => !valuedZipOptions.test(args[index - 1] ?? ''))
  const [archive = '', ...packed] = operandsOf(names)
  const file = /\.\w+$|^-$/.test(archive) ? archive : `${archive}.zip`
  return [
    ...(hasOption(args, 'd', 'delete') ? replacing(file) : changing(file)),
    ...packed.flatMap((each) => looking(each)),
    ...(hasOption(args, 'm', 'move') ? sweeping(packed.flatMap((each) => leaving(each, call))) : []),
    // By this program it tests what it has packed.
    ...valuesOf(args, '-TT', '--unzip-command').flatMap((line) => running(line)),
  ]
}
