import { foldersOfFind, namesOfFind } from './found-names.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { forAll, hasOption, type Judge, operandsOf, type ProgramCall, sending, valuesOf } from './program-call.ts'

export const lookingAll: Judge = ({ args, looking }) => [
  { effect: 'looks' },
  ...['.', ...args].flatMap((arg) => looking(arg)),
]
const changingAll: Judge = ({ args, changing }) => operandsOf(args).flatMap((file) => changing(file))
/** The first argument says how. */
const changingOthers: Judge = ({ args, changing }) =>
  operandsOf(args)
    .slice(1)
    .flatMap((file) => changing(file))
const replacingAll: Judge = ({ args, replacing }) => operandsOf(args).flatMap((file) => replacing(file))

/** The last argument says where to, unless `-t` does. */
function goalsOf(args: readonly string[]): readonly [sources: readonly string[], goals: readonly string[]] {
  const operands = operandsOf(args)
  const folders = valuesOf(args, '-t', '--target-directory')
  const goals = folders.length > 0 ? folders : operands.slice(-1)
  return [operands.filter((file) => !goals.includes(file)), goals]
}
const copyingAll: Judge = ({ args, copying, looking }) => {
  const [sources, goals] = goalsOf(args)
  return sources.flatMap((file) => [...goals.flatMap((goal) => copying(file, goal)), ...looking(file)])
}
const movingAll: Judge = ({ args, moving }) => {
  const [sources, goals] = goalsOf(args)
  return sources.flatMap((file) => goals.flatMap((goal) => moving(file, goal)))
}
const sweeping = (effects: readonly JudgedEffect[]) =>
  effects.map((judged) => ({ ...judged, isSweeping: true }) as const)
const deletingAll: Judge = ({ args, deleting }) => {
  const effects = operandsOf(args).flatMap((file) => deleting(file))
  return hasOption(args, 'rR', 'recursive') ? sweeping(effects) : effects
}
/** A folder with all that is in it takes the place of another one. */
const mirroring: Judge = ({ args, copying, deleting, looking }) => {
  const [sources, goals] = goalsOf(args)
  const isWhole = args.some((arg) => /^--del/.test(arg))
  const copy = (file: string, goal: string) => copying(file.endsWith('/') ? '.' : file, goal)
  return [
    ...sources.flatMap((file) => [...goals.flatMap((goal) => copy(file, goal)), ...looking(file)]),
    ...(isWhole ? goals.flatMap((goal) => sweeping(deleting(goal))) : []),
  ]
}
/** The files stand in what it reads: `+++ b/src/a.ts`. */
export const patching: Judge = ({ args, changing, input = '', name }) => [
  ...changing(),
  ...(name === 'patch' ? operandsOf(args).flatMap((file) => changing(file)) : []),
  ...[...input.matchAll(/^(?:\+\+\+|---) (?:[ab]\/)?([^\t\n]+)/gm)].flatMap(([, file]) => changing(file)),
]
/** Of pictures, sounds and films, each in its own place. */
const convertingAll: Judge = (call) => [...call.changing(), ...replacingAll(call)]
/** From all others into the last one. */
const converting: Judge = (call) => {
  const { args, changing, replacing } = call
  if (args[0] === 'mogrify') return convertingAll(call)
  return args.at(-2) === '-i' ? changing() : [...changing(), ...replacing(args.at(-1) ?? '')]
}
const namesHost = (arg: string) => /^(?:\w+:\/\/|[\w.@-]+::?(?!\\))/.test(arg) && !/^\w:[\\/]/.test(arg)

/** Programs that work on the files that their arguments name. */
export const fileJudges: Readonly<Record<string, Judge>> = {
  find: findEffects,
  fd: (call) => (hasOption(call.args, 'xX', 'exec', 'exec-batch') ? [{ effect: 'unclear' }] : lookingAll(call)),
  tar: tarEffects,
  unzip: ({ args, changing }) => [...changing(), ...valuesOf(args, '-d').flatMap((folder) => changing(folder))],
  rsync(call) {
    if (hasOption(call.args, 'n', 'dry-run')) return lookingAll(call)
    return call.args.some(namesHost) ? sending(call) : mirroring(call)
  },
  scp: (call) => (call.args.some(namesHost) ? sending(call) : copyingAll(call)),
  dd: ({ args, replacing }) => valuesOf(args, 'of').flatMap((file) => replacing(file)),
  sort: (call) => [
    ...lookingAll(call),
    ...valuesOf(call.args, '-o', '--output').flatMap((file) => call.changing(file)),
  ],
  awk: lookingAll,
  sed: (call) => {
    const { args, changing } = call
    const written = [...args.join('\n').matchAll(/(?<![a-z])w +([^\s;}]+)/g)].flatMap(([, file]) => changing(file))
    if (!hasOption(args, 'i', 'in-place')) return [...lookingAll(call), ...written]
    // What stands behind these options is no file.
    const others = args.filter((_, index) => !/^(?:-\w*[ef]|--expression|--file)$/.test(args[index - 1] ?? ''))
    const isOption = hasOption(args, 'ef', 'expression', 'file')
    return [...written, ...(isOption ? changingAll({ ...call, args: others }) : changingOthers(call))]
  },
  perl: (call) => [...call.changing(), ...(hasOption(call.args, 'i') ? changingOthers(call) : [])],
  rm: deletingAll,
  rmdir: deletingAll,
  unlink: deletingAll,
  shred: deletingAll,
  rimraf: deletingAll,
  'del-cli': deletingAll,
  mv: movingAll,
  truncate: replacingAll,
  tee: (call) => (hasOption(call.args, 'a', 'append') ? changingAll(call) : replacingAll(call)),
  ...forAll(
    ['touch', 'mkdir', 'mkfifo', 'gzip', 'gunzip', 'bzip2', 'xz', 'ed', 'ex', 'dos2unix', 'rename', 'crudini'],
    changingAll,
  ),
  sponge: replacingAll,
  yq: (call) => (hasOption(call.args, 'i', 'inplace') ? changingOthers(call) : lookingAll(call)),
  patch: patching,
  ...forAll(['black', 'isort', 'ruff', 'prettier', 'eslint', 'rustfmt', 'gofmt', 'clang-format'], (call) => [
    ...call.changing(),
    ...changingAll(call),
  ]),
  ...forAll(['mogrify', 'exiftool', 'jpegoptim', 'optipng', 'pngquant', 'gifsicle', 'sips'], convertingAll),
  ...forAll(['convert', 'magick', 'ffmpeg', 'sox'], converting),
  ...forAll(['chmod', 'chown', 'chgrp', 'uniq', 'xxd'], changingOthers),
  ...forAll(['cp', 'ln', 'install', 'ditto'], copyingAll),
}

function findEffects(call: ProgramCall): readonly JudgedEffect[] {
  const { args, changing, deleting, looking, starting } = call
  const folders = foldersOfFind(args)
  const found = namesOfFind(args)
  const isNamed = found.some((name) => !folders.includes(name))
  const deletions = found.flatMap((file) => deleting(file))
  const effects: JudgedEffect[] = folders.flatMap((folder) => [...looking(folder)])
  if (args.some((arg) => arg === '-L' || arg === '-follow')) effects.push({ effect: 'looksOutside' })
  for (const [index, arg] of args.entries()) {
    if (arg === '-delete') effects.push(...(isNamed ? deletions : sweeping(deletions)))
    if (/^-f(?:print|ls)/.test(arg)) effects.push(...changing(args[index + 1]))
    if (!/^-(?:exec|ok)(?:dir)?$/.test(arg)) continue
    const end = args.findIndex((each, place) => place > index && (each === ';' || each === '+'))
    const words = args.slice(index + 1, end < 0 ? undefined : end)
    effects.push(...starting(words.flatMap((word) => (word === '{}' ? found : word.replaceAll('{}', folders[0]!)))))
    // Keys among them, too.
    if (!isNamed) effects.push(...folders.flatMap((folder) => looking(`${folder}/**/*`)))
  }
  return [{ effect: 'looks' }, ...effects]
}

function tarEffects({ args, changing }: ProgramCall): readonly JudgedEffect[] {
  const [mode = ''] = args
  const isList = /^-?\w*t/.test(mode) || args.includes('--list')
  if (isList) return changing()
  const isExtraction = /^-?\w*x/.test(mode) || hasOption(args, 'x', 'extract', 'get')
  const folders = valuesOf(args, '-C', '--directory')
  if (isExtraction) return folders.length > 0 ? folders.flatMap((folder) => changing(folder)) : changing()
  const archive = args[args.findIndex((arg) => /^-?\w*f$/.test(arg)) + 1]
  return changing(archive)
}
