import path from 'node:path'
import { isFilledIn, unknown } from './fillings.ts'
import { anyBelow } from './found-names.ts'

/** One text, or a list of them, as code gives it to a call. */
export type Value = string | readonly string[]

/** Stands in a text for what code puts there without telling. */
export const gap = '\uF8FF'

/** Of what may stand under a name, in a list, and in a text that is put together. */
const [mostValues, mostItems, longestText] = [30, 500, 500]

/** Of many, those that lead elsewhere count most. */
export function limited(values: readonly Value[]): readonly Value[] {
  const all = [...new Set(values)]
  if (all.length <= mostValues) return all
  const byWay = Map.groupBy(all, leadsAway)
  return [...(byWay.get(true) ?? []), ...(byWay.get(false) ?? [])].slice(0, mostValues)
}
const leadsAway = (value: Value): boolean =>
  typeof value === 'string' ? /^[~/]|\.\./.test(value) : value.some(leadsAway)

export const itemsOf = (values: readonly Value[] = []): readonly Value[] => limited(values.flat())

/** All lists that hold one value of each. */
export function listsOf(items: readonly (readonly Value[])[]): readonly Value[] {
  let lists: string[][] = [[]]
  for (const values of items.slice(0, mostItems)) {
    const [first = gap, ...others] = values.slice(0, Math.ceil(mostValues / lists.length))
    const more = others.flatMap((value) => lists.map((list) => [...list, ...[value].flat()]))
    for (const list of lists) list.push(...[first].flat().slice(0, mostItems - list.length))
    lists = [...lists, ...more]
  }
  return lists.slice(0, Math.ceil(mostItems / (lists[0]!.length + 1)))
}

/** `a + b`, `a / b`, `a % b`. Any other sign leaves the choice between both. */
export function combined(before: readonly Value[], sign: string, after: readonly Value[]): readonly Value[] {
  if (sign === '%') return before.map((value) => (typeof value === 'string' ? value.replace(/%\w/g, gap) : value))
  if (!['+', '/', '.', '..'].includes(sign)) return limited([...before, ...after])
  if (before.length === 0 && after.length === 0) return []
  const [first, second] = [before, after].map((values) => (values.length > 0 ? values : [gap])) as [Value[], Value[]]
  const room = Math.ceil(mostValues / first.length)
  return first.flatMap((one) =>
    second.slice(0, room).map((other) => {
      if (typeof one !== 'string' || typeof other !== 'string') return [one, other].flat()
      return sign === '/' ? within(one, other) : added(one, other)
    }),
  )
}

const added = (one: string, other: string) => (one.length + other.length > longestText ? gap : one + other)
const within = (folder: string, name: string) =>
  /^[/~]/.test(name) || folder === '' ? name : added(`${folder.replace(/(?<=.)\/$/, '')}/`, name)

/** By them a text comes from elsewhere, or is put together. */
const hiding = /^(?:input|b64decode|atob|fromhex|fromCharCode|chr)$/
/** What comes from outside the code stays so, whatever is done to it. */
export const isHidden = (values: readonly Value[]) => values.some((value) => [value].flat().some(isFilledIn))

const makesPath = /^(?:\w*Path|Pathname|join(?:path)?|resolve)$/
const finds = /^(?:r?i?glob(?:Sync)?|sync)$/
const namesFiles = /^(?:listdir|readdir(?:Sync)?|children|each_child)$/
const handsOn =
  /^(?:expand\w*|abspath|realpath|normpath|normalize|fspath|absolute|as_posix|str|String|toString|URL|fileURLToPath|sorted|list|tuple|set|reversed|enumerate|zip|from|entries|strip|trim|chomp|quote)$/

const textsIn = (values: readonly Value[]) => values.filter((value) => typeof value === 'string')
const withEnding = (file: string, ending: string) =>
  file.slice(0, file.length - path.posix.extname(file).length) + ending
/** By a pattern, any name may come of it that ends so. */
const replaced = (text: string, old: string | undefined, put: string) =>
  old === undefined ? text.replace(/[^/]*$/, `*${put}`) : text.replaceAll(old, () => put)

/** `file[:-4]` */
export const shortened = (values: readonly Value[]): readonly Value[] =>
  values.map((value) => (typeof value === 'string' ? value.replace(/[^/]*$/, '*') : value))

/** Of paths: their folders, or their names with or without endings. */
export function partOf(part: string, paths: readonly Value[]): readonly Value[] {
  if (part === 'path') return paths
  if (/^(?:dirname|parent)$/.test(part)) return textsIn(paths).map((file) => path.posix.dirname(file))
  if (!/^(?:basename|name|stem)$/.test(part)) return []
  return textsIn(paths).map((file) => path.posix.basename(part === 'stem' ? withEnding(file, '') : file))
}

/** What a call gives back of the texts that it gets, perhaps first of one that it is called on. Most hand on none. */
export function resultOf(name: string, isOnText: boolean, given: readonly (readonly Value[])[]): readonly Value[] {
  const [first = [], second = []] = given
  if (/^home(?:dir)?$/.test(name) || (/^(?:getenv|get|fetch)$/.test(name) && first[0] === 'HOME')) return ['~']
  if (/^(?:cwd|getcwd|pwd)$/.test(name)) return ['.']
  if (hiding.test(name)) return [unknown]
  const [start, other] = [first[0], second[0]]
  if (name === 'join' && isOnText) {
    // `' '.join(['a', 'b'])`, `['a', 'b'].join(' ')`
    if (typeof start === 'string' && Array.isArray(other)) return second.map((list) => [list].flat().join(start))
    if (Array.isArray(start)) return first.map((list) => [list].flat().join(typeof other === 'string' ? other : ','))
  }
  if (name === 'split')
    return first.flatMap((text) =>
      typeof text === 'string' ? [text.split(typeof other === 'string' ? other : /\s+/)] : [],
    )
  if (name === 'format')
    return first.map((text) => (typeof text === 'string' ? text.replace(/\{[^{}]*\}/g, gap) : text))
  if (name === 'walk')
    return first.flatMap((folder) => (typeof folder === 'string' ? [[folder, anyBelow, anyBelow]] : []))
  if (namesFiles.test(name)) return [[anyBelow]]
  // `list.files` of R is asked for whole paths before they are deleted.
  if (/^(?:scandir|iterdir|files)$/.test(name)) return listsOf([combined(first, '/', [anyBelow])])
  if (name === 'with_suffix')
    return textsIn(first).flatMap((text) => textsIn(second).map((end) => withEnding(text, end)))
  if (name === 'splitext') return textsIn(first).map((text) => [withEnding(text, ''), path.posix.extname(text)])
  if (/^(?:replace|replaceAll|str_replace|g?sub)$/.test(name) && given.length > 2) {
    const [subject = [], old = [], put = []] = isOnText ? given : [given[2]!, first, second]
    return textsIn(subject).flatMap((text) => textsIn(put).map((end) => replaced(text, textsIn(old)[0], end)))
  }
  if (/^(?:dir|base)name$/.test(name)) return partOf(name, first)
  const isDeep = name === 'rglob'
  if (finds.test(name))
    return listsOf([isOnText ? combined(first, '/', isDeep ? combined(['**'], '/', second) : second) : first])
  if (makesPath.test(name)) return given.slice(1).reduce((folder, file) => combined(folder, '/', file), first)
  if (/^(?:map|flatMap|array_map)$/.test(name)) return second.length > 0 ? second : first
  return handsOn.test(name) ? first : []
}
