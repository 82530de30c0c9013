export const loops = ['for', 'select', 'while', 'until']
const openers = ['if', 'case', '{', ...loops]
const closers = ['fi', 'esac', '}', 'done']

/** Commands that `&&` and `||` join: the sign before the present one, and where it began to matter. */
interface Chain {
  readonly sign: string
  readonly places: readonly number[]
}
const noChain: Chain = { sign: '', places: [] }

/** The blocks of a line that have begun and not ended: `if … fi`, `case … esac`, loops and `{ … }`. */
export class OpenBlocks<Command> {
  /** Of `case … esac`, whose patterns end with a bracket. */
  cases = 0
  /** Of `{ … }`. */
  groups = 0
  /** What has ended last: a loop reads what stands behind `done`. */
  lastLoop: Command | undefined
  readonly #loops: Command[] = []
  /** Of `then`, `do` and the like: where they have begun, outermost first. */
  #begun: readonly number[]
  #chain = noChain
  /** What held before each block, and holds again behind it. */
  readonly #around: { readonly begun: readonly number[]; readonly chain: Chain }[] = []

  constructor(begun: readonly number[]) {
    this.#begun = begun
  }

  /** The conditions on which the present command runs, outermost first. */
  get branch(): readonly number[] {
    return [...this.#begun, ...this.#chain.places]
  }

  /**
   * By the sign behind a command. In `a && b && c` the last one runs only if the others have, in `a || b && c` also without
   * the second one.
   */
  join(sign: string, place: number): void {
    const { places, sign: before } = this.#chain
    if (sign === '&&') this.#chain = { sign, places: before === '&&' ? places : [place] }
    else if (sign === '||') this.#chain = { sign, places: before === '||' ? [...places, place] : [place] }
    else if (!sign.startsWith('|')) this.#chain = noChain
  }

  /** By the first word of a command. */
  change(word: string, place: number, command: Command): void {
    if (word === 'case') this.cases++
    if (word === 'esac') this.cases--
    if (word === '{') this.groups++
    if (word === '}') this.groups--
    if (loops.includes(word)) this.#loops.push(command)
    if (word === 'done') this.lastLoop = this.#loops.pop()
    if (openers.includes(word)) {
      this.#around.push({ begun: this.#begun, chain: this.#chain })
      this.#begun = this.branch
      this.#chain = noChain
    }
    if (closers.includes(word)) {
      const { begun, chain } = this.#around.pop() ?? { begun: this.#begun, chain: noChain }
      this.#begun = begun
      this.#chain = chain
    }
    if (['then', 'elif', 'else', 'do', 'case'].includes(word)) {
      const { begun, chain } = this.#around.at(-1) ?? { begun: this.#begun, chain: noChain }
      this.#begun = [...begun, ...chain.places, place]
    }
  }
}
