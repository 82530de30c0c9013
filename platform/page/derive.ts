/**
 * A function that remembers its last result: with the same arguments it returns that, and a new list whose entries are
 * the old ones is dropped for the old list, so that views below recognise it as unchanged.
 */
export function derive<Args extends ReadonlyArray<unknown>, Result>(
  compute: (...args: Args) => Result,
): (...args: Args) => Result {
  let last: { readonly args: Args; readonly result: Result } | undefined
  return (...args) => {
    if (last && sameEntries(last.args, args)) return last.result
    const result = compute(...args)
    const unchanged = last && Array.isArray(last.result) && Array.isArray(result) && sameEntries(last.result, result)
    last = { args, result: unchanged ? last!.result : result }
    return last.result
  }
}

/** A function of a record that is computed once for each record and remembered as long as the record lives. */
export function perItem<Item extends object, Result>(compute: (item: Item) => Result): (item: Item) => Result {
  const results = new WeakMap<Item, { readonly result: Result }>()
  return (item) => {
    let known = results.get(item)
    if (!known) {
      known = { result: compute(item) }
      results.set(item, known)
    }
    return known.result
  }
}

const sameEntries = (a: ReadonlyArray<unknown>, b: ReadonlyArray<unknown>) =>
  a.length === b.length && a.every((entry, index) => Object.is(entry, b[index]))
