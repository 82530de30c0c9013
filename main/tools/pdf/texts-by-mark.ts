import type { TextItem } from './page-lines.ts'

/** Among the texts of a page, where a part of it begins or ends. */
export interface Mark {
  readonly type: string
  /** By which the page's tree names it. Its last digits are a number. */
  readonly id?: string | null
  /** Of a `Span`, it may only say which letters a sign stands for. */
  readonly tag?: string
}

interface TextsByMark {
  /** In the order in which they are drawn. */
  readonly named: ReadonlyMap<string, readonly TextItem[]>
  /** What was drawn behind those that have no text. */
  readonly boxes: ReadonlyMap<string, readonly TextItem[]>
  /** What has marks that the tree doesn't name, such as page numbers. */
  readonly unnamed: readonly (readonly TextItem[])[]
  /** What has none, apart by the named marks between. */
  readonly loose: readonly (readonly TextItem[])[]
}

/** The texts of a page, apart by the marks that its tree names. */
export function textsByMark(items: readonly (TextItem | Mark)[], names: ReadonlySet<string>): TextsByMark {
  const marks = marksByName(items)
  const named = new Map<string, TextItem[]>()
  const unnamed: TextItem[][] = []
  const loose = new Map<string, TextItem[]>([['', []]])
  const open: TextItem[][] = []
  let last = ''
  let isGoingOn = false
  for (const item of items) {
    if ('str' in item) (open.at(-1) ?? loose.get(last)!).push(item)
    else if (item.type === 'endMarkedContent') open.pop()
    else if (item.id && names.has(item.id) && marks.get(item.id) === item) {
      const texts: TextItem[] = []
      named.set(item.id, texts)
      loose.set(item.id, [])
      last = item.id
      open.push(texts)
      isGoingOn = false
    } else if (open.length > 0) open.push(open.at(-1)!)
    else if (!item.id && item.tag === 'Span') open.push(loose.get(last)!)
    else {
      if (!isGoingOn || !item.id || numberOf(item.id) === 0) unnamed.push([])
      open.push(unnamed.at(-1)!)
      isGoingOn = true
    }
  }
  const boxes = boxesIn(named, names)
  return {
    named,
    unnamed,
    boxes: new Map([...loose].filter(([name]) => boxes.has(name))),
    loose: [...loose].flatMap(([name, texts]) => (boxes.has(name) ? [] : [texts])),
  }
}

/**
 * Browsers mark the box of a list, which has no text, and draw behind it what was chosen, without a mark. The tree has such a box
 * before what is drawn next. Lines and frames are drawn before all texts, wherever they stand.
 */
function boxesIn(named: ReadonlyMap<string, readonly TextItem[]>, names: ReadonlySet<string>): ReadonlySet<string> {
  const places = new Map([...names].map((name, place) => [name, place]))
  const drawn = [...named.keys()]
  const placeOf = (name = '') => places.get(name) ?? Infinity
  return new Set(
    drawn.filter((name, index) => named.get(name)!.length === 0 && placeOf(name) < placeOf(drawn[index + 1])),
  )
}

/**
 * Half-transparent texts number their marks anew, from 0 on, and so have names that others have, too. The tree means the others:
 * those that go on where the numbers had stopped or, if that doesn't tell, the first.
 */
function marksByName(items: readonly (TextItem | Mark)[]): ReadonlyMap<string, Mark> {
  const meant = new Map<string, Mark>()
  const anew = new Map<string, Mark>()
  let last = -1
  let isAnew = false
  for (const mark of items) {
    if ('str' in mark || !mark.id) continue
    const number = numberOf(mark.id)
    if (number !== last + 1) isAnew = number === 0
    last = number
    const marks = isAnew ? anew : meant
    if (!marks.has(mark.id)) marks.set(mark.id, mark)
  }
  return new Map([...anew, ...meant])
}

const numberOf = (id: string) => Number(/\d+$/.exec(id)?.[0])
