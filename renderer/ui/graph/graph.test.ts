/*
 * Tests the layout and the keys on plain data, without drawing anything. Short texts such as me>a
 * become nodes and edges, go through layoutGraph, and the placed nodes are compared. No test gives
 * a rootId, so the first name in a text becomes the centre.
 */
import { expect, test } from 'vitest'
import { type GraphNode, type GraphState, initialGraphState } from './graph.ts'
import { stateAfterKey } from './keys.ts'
import { type LayoutOptions, layoutGraph } from './layout.ts'

/** `a>b` is an edge from a to b. The nodes are all that the text names, in that order. */
function layout(text: string, options?: LayoutOptions, change: (node: GraphNode) => GraphNode = (node) => node) {
  // A name that occurs twice gives two nodes with one id, of which the layout keeps the first.
  const nodes = (text.match(/\w+/g) ?? []).map((id) => change({ id, label: id }))
  const edges = [...text.matchAll(/(\w+)>(\w+)/g)].map(([, from, to]) => ({ from: from!, to: to! }))
  return layoutGraph(nodes, edges, options)
}
const star = (count: number) => Array.from({ length: count }, (_, index) => `me>n${index}`).join(' ')

test('each node hangs on the nearest one to the centre, and on the centre when nothing leads to it', () => {
  // b is reached from me directly, so its depth is 1 and not 2 by way of a. The loop c>c adds
  // nothing, and lost and gone both hang on me although an edge joins them.
  const { nodes, edges } = layout('me>a a>b me>b b>c c>c lost>gone alone')
  expect(nodes.map(({ node, parentId, depth }) => [node.id, parentId, depth])).toEqual([
    ['me', null, 0],
    ['a', 'me', 1],
    ['b', 'me', 1],
    ['c', 'b', 2],
    ['lost', 'me', 1],
    ['gone', 'me', 1],
    ['alone', 'me', 1],
  ])
  // One for each node but the root: a>b, c>c and lost>gone aren't drawn, while me gets edges to
  // lost, gone and alone.
  expect(edges).toHaveLength(6)
  expect(layout('').rootId).toBeNull()
})

// Two start at 180 degrees and three at -90, in equal steps. Nine are split by weight: their
// middles run from 0.5 to 8.5 and half the total is 4.5, so four lie below it and go right, and
// the fifth, at exactly 4.5, goes left with the rest.
test.each([
  [2, ['left', 'right']],
  [3, ['above', 'right', 'left']],
  [9, [...Array(4).fill('right'), ...Array(5).fill('left')]],
])('%d nodes stand around the centre', (count, sides) => {
  const { nodes, centre } = layout(star(count))
  expect(nodes.slice(1).map(({ labelSide }) => labelSide)).toEqual(sides)
  const heights = nodes.slice(1).map(({ y }) => y - centre.y)
  expect(Math.abs(heights.reduce((sum, y) => sum + y, 0))).toBeLessThan(count * 20)
})

test('neighbours never touch, however many there are', () => {
  const fans = Array.from({ length: 6 }, (_, index) => `me>f${index} f${index}>x${index} f${index}>y${index}`).join(' ')
  // Eight is the most that stand evenly round the centre, 60 stand at its sides, and the fans add
  // a second ring.
  for (const text of [star(8), star(60), fans]) {
    const { nodes, width, height } = layout(text)
    for (const { x, y, node } of nodes) {
      expect([x > 0, y > 0, x < width, y < height]).toEqual([true, true, true, true])
      const near = nodes.filter((other) => other.node !== node && Math.hypot(other.x - x, other.y - y) < 20)
      expect(near).toEqual([])
    }
  }
})

test('it fits into the width that there is, and its labels with it', () => {
  const text = 'me>Laptop_upstairs me>Build_server me>Office me>Office_2 Office>A_very_long_name_for_a_task'
  const { nodes, width, centre } = layout(text, { compact: true, fitWidth: 320 })
  expect(width).toBeLessThanOrEqual(320)
  for (const { x, labelSide, labelWidth = 0, labelShift = 0 } of nodes) {
    const reach = { left: [14 + labelWidth, 0], right: [0, 14 + labelWidth] }[labelSide as 'left' | 'right']
    // A label above or below is centred on its node, then shifted. At 100 right of the centre with
    // a width of 132, it would pass the inner limit of 156 by 10, so the shift is -10 and it
    // reaches 66 - 10 = 56 to the right.
    const [left, right] = reach ?? [labelWidth / 2 - labelShift, labelWidth / 2 + labelShift]
    expect([x - left! >= centre.x - 160, x + right! <= centre.x + 160]).toEqual([true, true])
  }
})

test('labels wait until one looks at them while a larger graph works', () => {
  const shown = (count: number) => layout(star(count), { running: true }).nodes.filter((node) => node.labelShown).length
  // The centre counts too: six around it make 7, which is the limit, and seven make 8.
  expect([shown(6), shown(7)]).toEqual([7, 0])
  const quiet = (kind: 'radial' | 'tree') => layout('me>a', { kind }, (node) => ({ ...node, quiet: true })).nodes
  expect([quiet('radial'), quiet('tree')].map((nodes) => nodes.map(({ labelShown }) => labelShown))).toEqual([
    [true, false],
    [false, false],
  ])
})

test('a tree has a row for each leaf', () => {
  const { nodes, height } = layout('me>a me>b me>c', { kind: 'tree' })
  // The leaves lie 28 apart, and their parent is level with the middle one.
  expect([nodes.map(({ x, y }) => [x, y]), height]).toEqual([
    [
      [36, 70],
      [236, 42],
      [236, 70],
      [236, 98],
    ],
    140,
  ])
})

test('keys go from node to node and select', () => {
  const graph = layout('me>top me>right me>left right>leaf')
  let state: GraphState = initialGraphState
  const press = (key: string) => {
    state = stateAfterKey(key, graph, state) ?? state
    return [state.focusedId, state.selectedId]
  }
  // The first key only puts the focus on the root. Nothing lies above top, so the third changes
  // nothing; from there me is straight below, so ArrowRight falls back to a sibling.
  expect(['ArrowUp', 'ArrowUp', 'ArrowUp', 'ArrowRight'].map((key) => press(key)[0])).toEqual([
    'me',
    'top',
    'top',
    'right',
  ])
  expect([press('Enter'), press('Home'), press(' '), press(' ')]).toEqual([
    ['right', 'right'],
    ['me', 'right'],
    ['me', 'me'],
    ['me', null],
  ])
  // Escape without a selection is for others, such as a dialog around the graph.
  expect([stateAfterKey('Escape', graph, state), stateAfterKey('a', graph, state)]).toEqual([undefined, undefined])
})
