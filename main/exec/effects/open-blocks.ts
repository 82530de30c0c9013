export const loops = ['for', 'select', 'while', 'until']
const openers = ['if', 'case', '{', ...loops]
const closers = ['fi', 'esac', '}', 'done']

/** Commands that `&&` and `||` join: the sign before the present one, and where it began to matter. */
interface Chain {
  readonly sign: string
  readonly places: readonly number[]
  /** Where the present part of a pipe has begun, unless it is the first one. */
  readonly pipe: readonly number[]
}
const noChain: Chain = { sign: '', places: [], pipe: [] }

/** The blocks of a line that have begun and not ended: `if … fi`, `case … esac`, loops and `{ … }`. */
export class OpenBlocks<Command> {
  /** Of `case … esac`, whose patterns end with a bracket. */
  cases = 0
  /** Of `{ … }`. */
  groups = 0
  /** How many commands stand before the present list, such as `a && b | c`. */
  first = 0
  /** And before the present part of a pipe, such as `b`. */
  firstOfPart = 0
  /** What has ended last: a loop reads what stands behind `done`. */
  lastLoop: Command | undefined
  readonly #loops: Command[] = []
  /** Of `then`, `do` and the like: where they have begun, outermost first. */
  #begun: readonly number[]
  #chain = noChain
  /** What held before each block, and holds again behind it. */
  readonly #around: {
    readonly begun: readonly number[]
    readonly branch: readonly number[]
    readonly chain: Chain
    readonly first: number
    readonly firstOfPart: number
  }[] = []

  constructor(begun: readonly number[], first: number) {
    this.#begun = begun
    this.first = first
    this.firstOfPart = first
  }

  /** The conditions on which the present command runs, outermost first. */
  get branch(): readonly number[] {
    return [...this.#begun, ...this.#chain.places, ...this.#chain.pipe]
  }

  /**
   * By the sign behind a command. In `a && b && c` the last one runs only if the others have, in `a || b && c` also without
   * the second one. `count` tells how many there are by now.
   *
   * What stands behind `|` counts as on a condition, too: zsh runs the last part of a pipe itself, so what that one sets holds
   * for those that follow, and other shells don't.
   */
  join(sign: string, place: number, count: number): void {
    const { places, sign: before } = this.#chain
    this.firstOfPart = count
    if (sign === '&&') this.#chain = { sign, places: before === '&&' ? places : [place], pipe: [] }
    else if (sign === '||') this.#chain = { sign, places: before === '||' ? [...places, place] : [place], pipe: [] }
    else if (sign.startsWith('|')) this.#chain = { ...this.#chain, pipe: [place] }
    else {
      this.#chain = noChain
      this.first = count
    }
  }

  /** By the first word of a command. */
  change(word: string, place: number, command: Command, count: number): void {
    if (word === 'case') this.cases++
    if (word === 'esac') this.cases--
    if (word === '{') this.groups++
    if (word === '}') this.groups--
    if (loops.includes(word)) this.#loops.push(command)
    if (word === 'done') this.lastLoop = this.#loops.pop()
    if (openers.includes(word)) {
      const { branch, first, firstOfPart } = this
      this.#around.push({ begun: this.#begun, branch, chain: this.#chain, first, firstOfPart })
      this.#begin(branch, count)
    }
    const around = closers.includes(word) ? this.#around.pop() : undefined
    if (around) {
      this.first = around.first
      this.firstOfPart = around.firstOfPart
      this.#begun = around.begun
      this.#chain = around.chain
    }
    if (['then', 'elif', 'else', 'do', 'case'].includes(word))
      this.#begin([...(this.#around.at(-1)?.branch ?? this.#begun), place], count)
  }

  /** A list of commands, on these conditions. */
  #begin(branch: readonly number[], count: number): void {
    this.#begun = branch
    this.#chain = noChain
    this.first = count
    this.firstOfPart = count
  }
}
