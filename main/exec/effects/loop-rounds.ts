import type { CommandPart } from './command-parts.ts'
import { foundAmong, unknown } from './fillings.ts'
import type { Folder } from './folder.ts'
import { namesInBraces } from './key-places.ts'

/**
 * Commands that are judged once more because of loops, by how far within others the line stands. A loop that needs more
 * counts as one over names that a command has found.
 */
const mostRepeated = [300, 12]

/** From the first loop on, the commands of a line are judged again: with what they have changed, and with each value. */
export class LoopRounds {
  readonly #most: number
  #round = 0
  #last = 1
  /** How many values each loop tries. */
  readonly #counts = new Map<CommandPart, number>()

  constructor(depth: number) {
    this.#most = mostRepeated[depth] ?? 0
  }

  /** Begins the next round, if there is one. */
  begin(): boolean {
    if (this.#most === 0 || this.#round === this.#last) return false
    this.#round++
    return true
  }

  /**
   * First the value that leads farthest away, then each of them, with each of those of the loops around. If there are too many
   * names in braces, these stay whole.
   */
  valueOf(loop: CommandPart, words: readonly string[], parts: readonly CommandPart[], folder: Folder): string {
    const before = parts.slice(0, parts.indexOf(loop))
    const ended = new Set(before.map((part) => part.loop))
    const around = before.filter((part) => part.isLoop && !ended.has(part))
    const roundsAround = around.reduce((product, part) => product * (this.#counts.get(part) ?? 1), 1)
    const mayTry = ({ length }: readonly string[]) =>
      length <= 1 || roundsAround * length * repeatedOf(parts).length <= this.#most
    const names = words.flatMap(namesInBraces)
    const values = mayTry(names) ? names : words
    const rounds = roundsAround * values.length
    const areAllTried = mayTry(values)
    this.#counts.set(loop, areAllTried ? Math.max(1, values.length) : 1)
    if (areAllTried) this.#last = Math.max(this.#last, rounds)
    const farthest = this.#round === 0 ? values.find((value) => folder.kindOf(value) !== 'own') : undefined
    if (farthest !== undefined || !areAllTried) return farthest ?? foundAmong(values)
    const turn = Math.floor(Math.max(0, this.#round - 1) / roundsAround)
    return values[turn % values.length] ?? unknown
  }
}

export function repeatedOf(parts: readonly CommandPart[]): readonly CommandPart[] {
  const first = parts.findIndex(({ isLoop }) => isLoop)
  return first < 0 ? [] : parts.slice(first)
}
