import { limited, listsOf, type Value } from './code-values.ts'
import { unknown } from './fillings.ts'

/** What the names in code may stand for, as far as it has been read. */
export class CodeNames {
  readonly known = new Map<string, readonly Value[]>()
  /** From the first time that the code was read. */
  readonly #earlier: ReadonlyMap<string, readonly Value[]>
  /** Those of the code itself, with the names of their arguments. */
  readonly #functions = new Map<string, readonly string[]>()
  /** With what names of files end, where the code asks: `if (a.endsWith('.tmp'))`. Nothing where that may spare them. */
  readonly #endings: Map<string, readonly string[]> | undefined

  constructor(earlier: ReadonlyMap<string, readonly Value[]>, endings?: Map<string, readonly string[]>) {
    this.#earlier = earlier
    this.#endings = endings
  }

  valuesOf(name: string): readonly Value[] {
    if (/^(?:stdin|STDIN)$/.test(name)) return [unknown]
    if (name === '__dirname') return ['.']
    const wanted = name === 'ARGV' ? 'argv' : name
    const values = this.known.get(wanted) ?? this.#earlier.get(wanted) ?? []
    const chosen = this.#endings?.get(wanted) ?? ['']
    return values.flatMap((value) =>
      typeof value === 'string' && value.endsWith('*') ? chosen.map((ending) => value + ending) : [value],
    )
  }

  give(names: readonly string[], values: readonly Value[]): void {
    if (values.length > 0)
      for (const name of names) this.known.set(name, limited([...(this.known.get(name) ?? []), ...values]))
  }

  define(name: string, parameters: readonly string[]): void {
    this.#functions.set(name, parameters)
  }

  /** A call gives its arguments to a function of the code, adds them to a list, or asks how a name ends. */
  learnFrom(name: string, args: readonly (readonly Value[])[]): void {
    const last = lastOf(name)
    for (const [index, parameter] of (this.#functions.get(last) ?? []).entries())
      this.give([parameter], args[index] ?? [])
    const list = lastOf(name.slice(0, -last.length - 1))
    const items = /^(?:append|push)$/.test(last) ? this.known.get(list) : undefined
    if (items) this.known.set(list, listsOf([items, ...args]))
    if (/^ends_?with$/i.test(last)) this.#endings?.set(name.split('.', 1)[0]!, args.flat(2))
  }
}

/** `join` of `os.path.join` */
export const lastOf = (name: string): string => name.slice(name.lastIndexOf('.') + 1)
