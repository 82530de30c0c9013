/*
 * Runs ports on real elements in a browser, since focus, caret and composition are the browser's
 * own. The first two tests draw one scene after another with `play`, wait with `drawn`, and
 * compare what the hooks logged or reported. The last two put a port around the input of a small
 * component, so that an edit goes through the update and comes back as the model's text.
 */
import { createRef } from 'preact'
import { expect, test } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { component, HoldValue, Port, port, set } from './index.ts'
import { drawn, hearReports, play, Stage, show } from './stage.fixture.tsx'

test('a port lives and dies with its element, and hears of arguments that differ', async () => {
  const log: Array<string> = []
  const voices: Record<string, (word: string) => void> = {}
  const Track = port<string, { as: string; at: { x: number } }>('Track', (element, { as, at }, emit) => {
    log.push(`attach ${as} to ${element.tagName} at ${at.x}`)
    // Both ports write here, the outer one last because it attaches after the inner. So the voice
    // that stays is the one whose port has an `on`.
    voices[element.tagName] = emit
    return {
      change: (next, before) => log.push(`move ${as} from ${before.at.x} to ${next.at.x}`),
      detach: () => log.push(`detach ${as} from ${element.isConnected ? 'connected' : 'removed'} ${element.tagName}`),
    }
  })
  // biome-ignore lint/suspicious/noExplicitAny: one reference for two kinds of element
  const ref = createRef<any>()
  const { element, send } = show(Stage, {
    draw: (scene) => {
      const Tag = scene === 'replaced' ? 'i' : 'p'
      // A new object at each drawing: from `moved` to `unmoved` only its content is equal, and
      // that must be enough to keep `change` from running.
      const at = { x: scene ? 2 : 1 }
      return (
        <Port of={Track} args={{ as: 'outer', at }} on={(word) => log.push(`${word} in ${scene}`)}>
          <Port of={Track} args={{ as: 'inner', at }}>
            <Tag ref={ref} />
          </Port>
        </Port>
      )
    },
  })
  const logOf = async (scene: string) => {
    send(play(scene))
    await drawn()
    // After `replaced` this also calls the voice from the removed P. A single `word` in the log
    // shows that a detached port isn't heard.
    for (const voice of Object.values(voices)) voice('word')
    return log.splice(0)
  }
  expect(log.splice(0)).toEqual(['attach inner to P at 1', 'attach outer to P at 1'])
  expect(await logOf('moved')).toEqual(['move inner from 1 to 2', 'move outer from 1 to 2', 'word in moved'])
  expect(await logOf('unmoved')).toEqual(['word in unmoved'])
  // The new element starts with `attach` at 2 and not with a move, since detaching dropped the
  // arguments that were bound.
  expect(await logOf('replaced')).toEqual([
    'detach inner from connected P',
    'detach outer from connected P',
    'attach inner to I at 2',
    'attach outer to I at 2',
    'word in replaced',
  ])
  // Each port puts its own reference on its child and passes the element on, so the caller's must
  // still arrive through both.
  expect(ref.current).toBe(element.firstChild)
})

test('a port that throws leaves its element usable', async () => {
  // Must come before `show`, during which the first port already fails to attach.
  const reported = hearReports()
  const Broken = port<never, { in: string }>('Broken', (_, { in: where }) => {
    const breakIn = (here: string) => {
      if (where === here) throw new Error(here)
    }
    breakIn('attach')
    return { change: () => breakIn('change'), detach: () => breakIn('detach') }
  })
  const { element, send } = show(Stage, {
    draw: (scene) =>
      scene !== 'end' &&
      ['attach', 'change', 'detach'].map((where) => (
        <Port key={where} of={Broken} args={{ in: where, scene }}>
          <b>{scene}</b>
        </Port>
      )),
  })
  // The scene is among the arguments, so this calls `change`. The port that failed to attach has
  // no hooks but stays bound, so it isn't attached again and reports only once.
  send(play('x'))
  await drawn()
  expect(element.textContent).toBe('xxx')
  send(play('end'))
  await drawn()
  expect(element.textContent).toBe('')
  expect(reported()).toEqual(['Port Broken failed.', 'Port Broken failed.', 'Port Broken failed.'])
})

interface FieldShape {
  props: { accept: (text: string) => string }
  model: { text: string; drawings: number }
  messages: { Typed: { text: string }; Redrawn: {} }
  events: {}
}
const Field = component<FieldShape>('Field', {
  init: () => ({ text: '', drawings: 0 }),
  update: {
    Typed: (model, { text }, { accept }) => set(model, { text: accept(text) }),
    Redrawn: (model) => set(model, { drawings: model.drawings + 1 }),
  },
  view: ({ model, send }) => {
    const field = (
      <Port key="field" of={HoldValue} args={{ value: model.text }}>
        <input value={model.text} onInput={(event) => send({ _tag: 'Typed', text: event.currentTarget.value })} />
      </Port>
    )
    const other = <i key="other">{model.drawings}</i>
    // Each `Redrawn` swaps the two, and the keys let Preact keep the same input wherever it
    // stands.
    return <p>{model.drawings % 2 ? [field, other] : [other, field]}</p>
  },
})

test('a field keeps focus, caret and composition across redraws', async () => {
  const { element, send } = show(Field, { accept: (text) => text })
  const input = element.querySelector('input')!
  const browser = cdp() as { send?(method: string, params: object): Promise<unknown> }
  const redraw = async () => {
    send({ _tag: 'Redrawn' })
    await drawn()
  }
  // Leaves the caret at 1, between `a` and `c`; the `b` typed after a redraw makes `abc` with the
  // caret at 2.
  await userEvent.type(input, 'ac{ArrowLeft}')
  await redraw()
  await userEvent.keyboard('b')
  // Opens a composition that shows `ni` for now. If the redraw leaves it open, `に` takes its
  // place, which gives `abにc` and the caret at 3.
  await browser.send?.('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 })
  await redraw()
  await browser.send?.('Input.insertText', { text: 'に' })
  expect([input.value, input.selectionStart, document.activeElement]).toEqual(['abにc', 3, input])
})

test('a field shows what the update made of an edit, with the caret where it was', async () => {
  const { element } = show(Field, { accept: (text) => text.replaceAll(/\D/g, '') })
  const input = element.querySelector('input')!
  // The `x` leaves the model at `1` while the input has `1x`, so the field must be put right
  // though the model's text is the same. After `13` and the arrow the caret is at 1; `y` is
  // dropped and leaves it there, and `2` moves it to 2.
  await userEvent.type(input, '1x3{ArrowLeft}y2')
  expect([input.value, input.selectionStart]).toEqual(['123', 2])
})
