type Props = Readonly<Record<string, unknown>>
type Callback = (...args: ReadonlyArray<unknown>) => unknown

/** Asked for every row of a long list at each drawing, hence no regular expression. */
const isCallback = (name: string, value: unknown): value is Callback =>
  typeof value === 'function' && name.startsWith('on') && name.charAt(2) !== name.charAt(2).toLowerCase()

/**
 * Whether a view must be drawn again for its new props. Callbacks don't count, as the view reaches the newest ones
 * through `steadyCallbacks`. Children always do, unless they are text: a function may draw something else each time.
 */
export function propsDiffer(before: object, next: object): boolean {
  const old = before as Props
  const now = next as Props
  for (const name in now) {
    const value = now[name]
    if (name === 'children' && value !== null && (typeof value === 'object' || typeof value === 'function')) return true
    if (!Object.is(value, old[name]) && !(isCallback(name, value) && isCallback(name, old[name]))) return true
  }
  for (const name in old) if (!(name in now)) return true
  return false
}

/** Returns a function that replaces the callbacks among props with lasting ones, which call the newest. */
export function steadyCallbacks(newestProps: () => object): <P extends object>(props: P) => P {
  const lasting: Record<string, Callback> = {}
  return (props) => {
    const replaced: Record<string, Callback> = {}
    let hasCallbacks = false
    for (const name in props) {
      if (!isCallback(name, props[name])) continue
      hasCallbacks = true
      replaced[name] = lasting[name] ??= (...args) => {
        const newest = (newestProps() as Props)[name]
        return isCallback(name, newest) ? newest(...args) : undefined
      }
    }
    return hasCallbacks ? { ...props, ...replaced } : props
  }
}
