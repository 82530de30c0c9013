import { type Command, forEachChild, parseRegion, type Script, type SyntaxNode } from 'unbash'

/** Where so many brackets stand open within each other, it could take seconds to find their ends. */
const manyOpen = /(?:[({][^(){}]*){20}/
/** How deep the library reads. It ends at 256, wherever it has begun to count. */
const [deepest, end] = [10, 256]

/** A line of shell as a tree. Nothing where it can't be read whole: the shell could find more in it. */
export function readShellLine(line: string): Script | undefined {
  const tree = manyOpen.test(line) ? undefined : parsed(line)
  const [error] = tree?.errors ?? []
  if (!error) return tree
  // Models write `&&` on the line behind `EOF`. There every shell stops, and has run what stands before it.
  const before = line.slice(0, error.pos)
  return /\n[ \t]*$/.test(before) && /^(?:&&|\|\|)/.test(line.slice(error.pos)) ? readShellLine(before) : undefined
}

function parsed(line: string) {
  try {
    return parseRegion(line, 0, line.length, end - deepest)
  } catch (error) {
    // Thousands of functions within each other end the stack.
    if (error instanceof RangeError) return
    throw error
  }
}

/** A place in the tree, and all that stands in it, in the order of the line. */
export function nodesBelow(place: SyntaxNode): readonly SyntaxNode[] {
  const nodes: SyntaxNode[] = []
  // Not by calls within each other: a long sum is as deep as it has numbers.
  const open = [place]
  for (let node = open.pop(); node; node = open.pop()) {
    nodes.push(node)
    const children: SyntaxNode[] = []
    forEachChild(node, (child) => children.push(child))
    for (const child of children.toReversed()) open.push(child)
  }
  return nodes
}

/** Without the variables that are set before it, and without its redirections. */
export const wordsAsWritten = ({ args, name }: Command): readonly string[] =>
  [...(name ? [name] : []), ...args].map(({ text }) => text)
