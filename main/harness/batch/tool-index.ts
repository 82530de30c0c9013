import { plainWords, searchWords } from './search-words.ts'

/** A tool as the search sees it. */
export interface IndexedTool {
  /** With dots between the names of its namespaces. */
  readonly path: string
  readonly description: string
  readonly parameters: readonly string[]
  /** What is said of the namespaces that it lies in. */
  readonly about: string
}

const fields = [
  { weight: 3, textOf: ({ path }: IndexedTool) => lastName(path) },
  { weight: 2, textOf: ({ path }: IndexedTool) => path.slice(0, -lastName(path).length) },
  { weight: 1, textOf: ({ description }: IndexedTool) => description },
  { weight: 0.4, textOf: ({ about }: IndexedTool) => about },
  { weight: 0.3, textOf: ({ parameters }: IndexedTool) => parameters.join(' ') },
]
/** How soon more of the same word counts no more, and how much a long text takes from each of its words. */
const [saturation, lengthShare] = [1.2, 0.75]
/** Of a longer word that begins with the one that is looked for. */
const beginningWeight = 0.3
const shortestBeginning = 4
/** A tool whose whole name is the word goes before one that has it among others. */
const shortNameBonus = 0.5

/** Orders tools by how well they answer a question (BM25 over several fields). */
export class ToolIndex<Tool extends IndexedTool> {
  readonly #count: number
  /** By word: how much it weighs in each tool that has it. */
  readonly #weights = new Map<string, Map<Tool, number>>()

  constructor(tools: readonly Tool[]) {
    this.#count = tools.length
    for (const { weight, textOf } of fields) {
      const words = tools.map((tool) => searchWords(textOf(tool)))
      const average = words.reduce((sum, { length }) => sum + length, 0) / tools.length || 1
      for (const [index, tool] of tools.entries()) {
        const own = words[index] ?? []
        const each = weight / (1 - lengthShare + (lengthShare * own.length) / average)
        for (const word of own) {
          const places = this.#weights.get(word) ?? new Map<Tool, number>()
          this.#weights.set(word, places)
          places.set(tool, (places.get(tool) ?? 0) + each)
        }
      }
    }
  }

  /** The best first, without those that don't answer it at all. A question without words gives all, by path. */
  rank(candidates: readonly Tool[], query: string): readonly Tool[] {
    const byPath = candidates.toSorted((a, b) => (a.path < b.path ? -1 : 1))
    const words = searchWords(query)
    if (words.length === 0) return byPath
    const scores = words.map((word) => this.#scoresOf(word))
    const scoreOf = (tool: Tool) => {
      const score = scores.reduce((sum, tools) => sum + (tools.get(tool) ?? 0), 0)
      return score * (1 + shortNameBonus / Math.max(1, plainWords(lastName(tool.path)).length))
    }
    return byPath
      .map((tool) => ({ tool, score: scoreOf(tool) }))
      .filter(({ score }) => score > 0)
      .sort((a, b) => b.score - a.score)
      .map(({ tool }) => tool)
  }

  #scoresOf(word: string): ReadonlyMap<Tool, number> {
    const best = new Map<Tool, number>()
    for (const [known, places] of this.#weights) {
      const isBeginning = word.length >= shortestBeginning && known.startsWith(word)
      if (known !== word && !isBeginning) continue
      const rarity = Math.log(1 + (this.#count - places.size + 0.5) / (places.size + 0.5))
      const share = known === word ? 1 : beginningWeight
      for (const [tool, weight] of places) {
        const score = (share * rarity * weight * (saturation + 1)) / (weight + saturation)
        best.set(tool, Math.max(score, best.get(tool) ?? 0))
      }
    }
    return best
  }
}

export const lastName = (path: string): string => path.slice(path.lastIndexOf('.') + 1)
