import { patternOf } from './key-places.ts'

/** Between both stands in a word what the shell fills in. */
const [opening, closing] = ['\uE000', '\uE001']

/**
 * Stands for a variable by its name, perhaps with what is done to its value (`name%.js`), and for the output of commands as
 * `first:end` in the list of all.
 */
export const filling = (name: string): string => opening + name + closing
export const fillings = new RegExp(`${opening}"?((?!\\.)[^${opening}${closing}]*)${closing}`, 'g')
/** Of a text between quotation marks: there a value with blanks makes no more words. */
export const quoted = (text: string): string =>
  text.replace(fillings, (all, name: string) => (name ? `${opening}"${name}${closing}` : all))
export const isQuoted = (filled: string): boolean => filled.startsWith(`${opening}"`)
/** Can't be told from the line. */
export const unknown: string = filling('')
/** The same, but as the name of a file it belongs to where the command runs. */
export const found: string = `${opening}.${closing}`
export const isFilledIn = (word: string): boolean => word.includes(opening)
/** Whether the value of a variable is in the word, or a part of it. */
export const holdsVariable = (word: string, name: string): boolean =>
  [...word.matchAll(fillings)].some(([, filled = '']) => /^\w*/.exec(filled)?.[0] === name)

const separator = '\uE002'
const mostNames = 100

/** `found`, and one of these names, perhaps with stars. None of them may be there. */
export function foundAmong(names: readonly string[] = []): string {
  // It may become a part of another line.
  const texts = names.slice(0, mostNames).map((name) => name.replace(/^~|[^\p{L}\p{N}\w./*?{},[\]~-]/gu, '?'))
  return names.some(isFilledIn) ? found : `${opening}.${texts.join(separator)}${closing}`
}
const allFound = new RegExp(`${opening}\\.([^${closing}]*)${closing}`, 'g')

/** Puts something else in the place of all that commands have found. */
export const withFoundAs = (word: string, text: string): string => word.replace(allFound, text)
export const isFound = (word: string): boolean => isFilledIn(word) && withFoundAs(word, '') === ''

/** What a word may be by the names that commands have found. */
export function namesAmong(word: string): readonly string[] {
  const [[all = '', list = ''] = []] = word.matchAll(allFound)
  const names = list ? list.split(separator) : []
  return names.map((name) => word.replace(all, () => name)).map((place) => withFoundAs(place, '*'))
}

/** `files+=(a b)` */
export const joined = (one: string, other: string): string =>
  isFound(one) && isFound(other) ? foundAmong([one, other].flatMap(namesAmong)) : one + other

/** What a command has found, or another value of which one can't tell whether it has taken that place. */
export function eitherFound(one: string, other: string): string {
  if (isFound(other)) return joined(one, other)
  const names = namesAmong(one)
  return names.length > 0 ? foundAmong([...names, other]) : found
}

/** What stands between the braces of `${…}`. */
export function fillingOf(text: string): string {
  if (/^#\w+(?:\[[@*]\])?$/.test(text)) return found // a number
  const [, name, change = ''] = /^(\w+)(?:\[[^\]]*\])?(.*)$/s.exec(text) ?? []
  return name && knownChange.test(change) && !isFilledIn(change) ? filling(name + change) : unknown
}
const knownChange = /^(?:|:\?.*|:-[\w./-]*|(?:%%?|##?).+|\/\/?[^/]+(?:\/[^/]*)?|,,?|\^\^?)$/s

const longestChanged = 300

/** What `${a%.js}`, `${a##*\/}`, `${a/b/c}` and `${a,,}` make of a value. */
export function changedBy(change: string, value: string): string {
  // Behind the last slash stands a name.
  if (isFilledIn(value) && !isFound(value)) return change === '##*/' ? found : unknown
  // In names that were found, `?` stands for a blank.
  if (isFilledIn(value))
    return foundAmong(namesAmong(value).map((name) => changedBy(change.replaceAll(' ', '?'), name)))
  if (value.length > longestChanged) return unknown
  if (/^[,^]/.test(change)) {
    // One sign changes the first letter alone.
    const letters = change.length === 1 ? value.slice(0, 1) : value
    return (change.startsWith(',') ? letters.toLowerCase() : letters.toUpperCase()) + value.slice(letters.length)
  }
  const [, sign, pattern = ''] = /^(%%?|##?)(.+)$/s.exec(change) ?? []
  if (!sign) {
    const [, isEach, old = '', text = ''] = /^\/(\/?)[#%]?([^/]+)\/?(.*)$/s.exec(change) ?? []
    if (!value.includes(old)) return besideStar(value, old, text)
    return isEach ? value.replaceAll(old, () => text) : value.replace(old, () => text)
  }
  const isEnd = sign.startsWith('%')
  const places = Array.from({ length: value.length + 1 }, (_, index) => index)
  // One sign takes away as little as it can, two take as much.
  const inOrder = isEnd === (sign.length === 1) ? places.toReversed() : places
  const wanted = patternOf(pattern, true)
  // `patternOf` takes any sign for one of `[0-9]`.
  const fits = (text: string) => (pattern.includes('[') ? text === pattern : wanted.test(text))
  const place = inOrder.find((at) => fits(isEnd ? value.slice(at) : value.slice(0, at)))
  if (place === undefined) return heldByStar(value, pattern, isEnd)
  const [start, end] = [value.slice(0, place), value.slice(place)]
  // `${f%-*}` of `letter-*.pdf` may be `letter-2023`.
  const isHeld = sign.length === 1 && !pattern.includes('/') && (isEnd ? end : start).includes('*')
  return isEnd ? start + (isHeld ? '*' : '') : (isHeld ? '*' : '') + end
}

/** What `${f%%_*}` leaves of `*.jpg`: its star may stand for what is to go, but never for a slash. */
function heldByStar(value: string, pattern: string, isEnd: boolean): string {
  const star = value.indexOf('*', value.lastIndexOf('/') + 1)
  if (star < 0 || pattern.includes('/')) return value
  if (!pattern.includes('*')) return besideStar(value, pattern)
  return isEnd ? value.slice(0, star + 1) : `*${value.slice(star + 1)}`
}

/** What is to go may begin or end in a star: `*copy*` is also `* copy*`. */
function besideStar(value: string, old: string, text = ''): string {
  // What stands between two stars may be a part of it: ` (1)` of `*(*)*`.
  const name = value.replace(/\*([^*/]+)(?=\*)/g, (all, between: string) => (old.includes(between) ? '' : all))
  for (let at = 1; at < Math.min(old.length, longestChanged); at++) {
    const [start, end] = [`${old.slice(0, at)}*`, `*${old.slice(at)}`]
    if (name.includes(end)) return name.replace(end, () => `*${text}`)
    if (name.includes(start)) return name.replace(start, () => `${text}*`)
  }
  return name
}

const endingFilledIn = new RegExp(`^(.*[^/])/+(?:${opening}[^${closing}]*${closing})+/*$`, 's')
/** What is left of a path whose last name turns out empty: `$PWD` of `"$PWD/$D"`. */
export const folderLeftOf = (file: string): readonly string[] => endingFilledIn.exec(file)?.slice(1) ?? []

/** Behind the name of a folder, any name is one in it: `results/$1`. */
export const withinFolder = (word: string): string =>
  /\s/.test(word) || !word.slice(0, word.indexOf(opening)).includes('/') ? word : word.replaceAll(unknown, found)
