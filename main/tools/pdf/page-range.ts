/** As many pages as are ever read at once. */
const mostPages = 500

/** The pages that "1-5", "2,4" or "7-" mean, ascending. What names none means the first ones, and so does nothing. */
export function parsePdfPageRange(wanted = '', pageCount: number, cap = mostPages): number[] {
  const limit = Math.max(1, Math.min(cap, pageCount))
  const first = () => Array.from({ length: pageCount > 0 ? limit : 0 }, (_, index) => index + 1)
  if (!wanted.trim() || wanted.trim().toLowerCase() === 'all') return first()
  const pages = new Set<number>()
  for (const part of wanted.split(',')) {
    const [from, to] = boundsOf(part.trim(), pageCount)
    for (let page = from; page <= to && pages.size < limit; page++) pages.add(page)
  }
  return pages.size > 0 ? [...pages].sort((a, b) => a - b) : first()
}

/** Without an end, a range goes on to the last page. One that runs backwards is its first page alone. */
function boundsOf(part: string, pageCount: number): [from: number, to: number] {
  const [, from, to] = /^(\d+)\s*-\s*(\d*)$/.exec(part) ?? []
  if (from === undefined) {
    const page = Number.parseInt(part, 10)
    return page >= 1 && page <= pageCount ? [page, page] : [1, 0]
  }
  const start = Math.max(1, Number(from))
  return [start, Math.min(Math.max(start, Number(to || pageCount)), pageCount)]
}

/** Pages that follow each other, by their first and last. */
export function runsOf(pages: readonly number[]): { readonly first: number; readonly last: number }[] {
  const starts = pages.filter((page, index) => page !== (pages[index - 1] ?? Number.NaN) + 1)
  return starts.map((first, index) => {
    const end = pages.indexOf(starts[index + 1] ?? Number.NaN)
    return { first, last: pages.at(end < 0 ? -1 : end - 1)! }
  })
}
