/*
 * Nests dialogs that offer, read and report to the same share, and checks that values come down
 * while reports and messages go up. Each dialog writes what it knows into `data-state`, which the
 * test reads back after each drawing. A memoized component stands between the outer dialog and the
 * inner ones, so a new value has to reach them without their parent being drawn.
 */
import type { ComponentChildren } from 'preact'
import { expect, test } from 'vitest'
import { component, memo, set, share, tagged, tell } from './index.ts'
import { drawn, play, Stage, show } from './stage.fixture.tsx'

const Nest = share<{ open: boolean }, number, { Close: { by: string } }>('Nest')

interface DialogShape {
  props: { name: string; open: boolean; children?: ComponentChildren }
  model: { nested: ReadonlyArray<number>; closedBy: string }
  messages: { ChangedNested: { nested: ReadonlyArray<number> }; Close: { by: string }; ClickedCloseOuter: {} }
  events: {}
  shared: { outer: { open: boolean } | null }
}
const Msg = tagged<DialogShape['messages']>()

const Dialog = component<DialogShape>('Dialog', {
  init: () => ({ nested: [], closedBy: '' }),
  reads: { outer: Nest },
  reports: [[Nest, ({ nested }, { open }) => (open ? 1 + Math.max(0, ...nested) : 0)]],
  shares: {
    as: Nest,
    value: (_, { open }) => ({ open }),
    collect: (nested) => Msg.ChangedNested({ nested }),
  },
  update: {
    ChangedNested: (model, { nested }) => set(model, { nested }),
    Close: (model, { by }) => set(model, { closedBy: by }),
    // Leaves its own model as it is: the `Close` goes to the dialog above, which notes the name of
    // the sender in `closedBy`.
    ClickedCloseOuter: (model, _, { name }) => [model, tell(Nest, Msg.Close({ by: name }))],
  },
  view: ({ model, props, send }) => (
    <div id={props.name} data-state={`${props.outer?.open ?? 'top'} [${model.nested}] ${model.closedBy}`}>
      <button type="button" onClick={() => send(Msg.ClickedCloseOuter())} />
      {props.children}
    </div>
  ),
})

/** Is not drawn again, so what changes below it was told from further up. */
const Between = memo(({ inner }: { inner: ReadonlyArray<string> }) =>
  inner.map((name) => <Dialog key={name} name={name} open />),
)

test('components read, report to and message the nearest offer above them', async () => {
  // Both lists are made outside `draw`, so `Between` gets the very same one when the scene becomes
  // `shut`.
  const both = ['b', 'c']
  const one = ['c']
  const { element, send } = show(Stage, {
    draw: (scene) => (
      <Dialog name="a" open={scene !== 'shut'}>
        <Between inner={scene === 'one' ? one : both} />
      </Dialog>
    ),
  })
  const states = () =>
    [...element.querySelectorAll<HTMLElement>('[data-state]')].map(({ id, dataset }) => `${id} ${dataset.state}`)
  await drawn()
  // The inner dialogs are open with nothing nested, so each reports 1 + max(0) = 1 and `a`
  // collects [1,1]. The space at the end stands before an empty `closedBy`.
  expect(states()).toEqual(['a top [1,1] ', 'b true [] ', 'c true [] '])
  element.querySelector<HTMLElement>('#c button')?.click()
  send(play('shut'))
  await drawn()
  expect(states()).toEqual(['a top [1,1] c', 'b false [] ', 'c false [] '])
  send(play('one'))
  // The going of `b` and the shorter list, which `a` gets as a `ChangedNested` message, may take a
  // drawing each.
  await drawn()
  await drawn()
  expect(states()).toEqual(['a top [1] c', 'c true [] '])
})
