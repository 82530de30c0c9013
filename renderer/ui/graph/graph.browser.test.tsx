/*
 * Takes one graph in a browser through selecting by click, selecting by key and filtering the
 * list. Each state that the graph reports goes to play as JSON, and the drawing function parses it
 * again from the scene, so a step builds on the state that the last one left.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Stage, show } from '#platform/page/stage.fixture.tsx'
import '../kit.css'
import { type GraphState, initialGraphState } from './graph.ts'
import { SplineGraph } from './spline-graph.tsx'

/**
 * n0 is You, and n1 to n12 are Host 1 to Host 12.
 */
const nodes = Array.from({ length: 13 }, (_, index) => ({ id: `n${index}`, label: index ? `Host ${index}` : 'You' }))
const edges = nodes.slice(1).map(({ id }) => ({ from: 'n0', to: id }))

test('a graph is read with the pointer, with keys and as a list', async () => {
  const { element } = show(Stage, {
    draw: (scene, play) => (
      <SplineGraph
        nodes={nodes}
        edges={edges}
        label="Hosts"
        state={scene ? (JSON.parse(scene) as GraphState) : initialGraphState}
        inspector="Details"
        onState={(state) => play(JSON.stringify(state))}
      />
    ),
  })
  const find = (testId: string) => element.querySelector<HTMLElement>(`[data-testid="graph-${testId}"]`)
  const isOpen = () => find('inspector') !== null
  await userEvent.click(find('node-n3')!)
  expect([find('node-n3')!.ariaPressed, isOpen()]).toEqual(['true', true])
  await userEvent.click(find('node-n3')!)
  // The second click clears the selection but leaves the focus on n3.
  expect([isOpen(), find('canvas')!.getAttribute('aria-activedescendant')]).toEqual([false, 'graph-node-n3'])
  find('canvas')!.focus()
  await userEvent.keyboard('{Home}{Enter}')
  expect([find('node-n0')!.ariaPressed, isOpen()]).toEqual(['true', true])

  await userEvent.click(find('view')!)
  await userEvent.type(find('filter')!, 'host 1')
  const rows = () => [...element.querySelectorAll('.vx-row')].map((row) => row.textContent)
  // Case doesn't count. Host 2 to Host 9 have no 1 after the space and drop out.
  expect(rows()).toEqual(['Host 1', 'Host 10', 'Host 11', 'Host 12'])
  await userEvent.type(find('filter')!, 'x')
  expect(find('list')!.textContent).toBe('No matches')
})
