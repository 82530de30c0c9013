export const loops = ['for', 'select', 'while', 'until']

/** The blocks of a line that have begun and not ended: `if … fi`, `case … esac`, loops and `{ … }`. */
export class OpenBlocks<Command> {
  /** Of `then`, `do` and the like: where they have begun, outermost first. */
  begun: readonly number[]
  /** Of `case … esac`, whose patterns end with a bracket. */
  cases = 0
  /** Of `{ … }`. */
  groups = 0
  /** What has ended last: a loop reads what stands behind `done`. */
  lastLoop: Command | undefined
  readonly #loops: Command[] = []

  constructor(begun: readonly number[]) {
    this.begun = begun
  }

  /** By the first word of a command. */
  change(word: string, place: number, command: Command): void {
    if (word === 'case') this.cases++
    if (word === 'esac') this.cases--
    if (word === '{') this.groups++
    if (word === '}') this.groups--
    if (loops.includes(word)) this.#loops.push(command)
    if (word === 'done') this.lastLoop = this.#loops.pop()
    if (['elif', 'else', 'fi', 'done', 'esac'].includes(word)) this.begun = this.begun.slice(0, -1)
    if (['then', 'elif', 'else', 'do', 'case'].includes(word)) this.begun = [...this.begun, place]
  }
}
