/*
 * Checks in a browser how components handle messages, when they draw, and what follows a drawing
 * or a removal. Most tests write to a log or count drawings, and compare the whole order at once,
 * so an extra step fails as surely as a missing one. Where a test needs a parent that changes, it
 * sends `play(scene)` to a `Stage`, whose `draw` turns the scene into elements. Outside an event
 * the result is there only after `drawn()` or a poll; after a click it can be read at once, unless
 * the click never reaches the window.
 */
import { Effect } from 'effect'
import type { ComponentChildren } from 'preact'
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { afterDraw, command, component, focus, memo, mount, Port, port, set, subscription, tagged } from './index.ts'
import { drawn, hearReports, play, Stage, show } from './stage.fixture.tsx'

interface StepperShape {
  props: { by: number }
  model: { count: number }
  messages: { Clicked: {}; Broke: {} }
  events: { Stepped: { count: number } }
}
const Step = tagged<StepperShape['messages']>()

test('handles one message at a time and carries out its requests in order', () => {
  const log: Array<string> = []
  const Note = command('Note', ({ text }: { text: string }) => Effect.sync(() => void log.push(text)))
  const Stepped = tagged<StepperShape['events']>().Stepped
  const Stepper = component<StepperShape>('Stepper', {
    init: () => ({ count: 0 }),
    update: {
      // The requests are carried out in the order of this list. The event between the two notes
      // shows that commands and events share one order and aren't sorted by kind.
      Clicked: ({ count }, _, { by }) => [
        { count: count + by },
        Note({ text: 'first request' }),
        Stepped({ count: count + by }),
        Note({ text: 'last request' }),
      ],
      Broke: () => {
        throw new Error('broken')
      },
    },
    // `Broke` goes first: its handler throws, and `Clicked` must be handled all the same.
    view: ({ send }) => <button type="button" onClick={() => [Step.Broke(), Step.Clicked()].forEach(send)} />,
  })
  interface TotalShape {
    props: {}
    model: { total: number }
    messages: { Heard: { count: number } }
    events: {}
  }
  const Total = component<TotalShape>('Total', {
    init: () => ({ total: 0 }),
    update: {
      Heard: (_, { count }) => {
        log.push(`parent hears ${count}`)
        return { total: count }
      },
    },
    view: ({ model, send }) => (
      <p>
        {model.total}
        <Stepper
          by={model.total + 1}
          onStepped={({ count }) => {
            // The callback runs in the middle of the child's requests, but the message it sends to
            // the parent waits until the child has finished them. So `last request` comes before
            // `parent hears 1`.
            log.push('callback')
            send({ _tag: 'Heard', count })
          }}
        />
      </p>
    ),
  })
  const reported = hearReports()
  const { element } = show(Total, {})
  element.querySelector('button')?.click()
  expect(log).toEqual(['first request', 'callback', 'last request', 'parent hears 1'])
  expect(reported()).toEqual(['Stepper at Broke failed.'])
  element.querySelector('button')?.click()
  // The first click adds 1 and makes the total 1, so `by` becomes 2. The second click adds 2 to
  // the child's own count of 1, which gives 3.
  expect(element.textContent).toBe('3') // the step grew with the total
})

interface LampShape {
  props: {}
  model: { on: boolean; seen: boolean }
  messages: { Toggled: {}; Seen: {} }
  events: {}
}
const Lamp = tagged<LampShape['messages']>()
const lampUpdate = {
  Toggled: (model: LampShape['model']) => set(model, { on: !model.on }),
  // `set` gives back the same model when nothing differs, so a second `Seen` changes nothing and
  // must not cause a drawing.
  Seen: (model: LampShape['model']) => set(model, { seen: true }),
}

test('draws at the end of an event, and everything else with the next frame', async () => {
  let drawings = 0
  const Program = component<LampShape>('Lamp', {
    init: () => ({ on: false, seen: false }),
    update: lampUpdate,
    view: ({ model, send }) => {
      drawings++
      return <div>{model.on ? <b>on</b> : <button type="button" onClick={() => send(Lamp.Toggled())} />}</div>
    },
  })
  const { element, send } = show(Program, {})
  let stillThere = false
  // This listener sits above the button. It must still find the button in the element, so the
  // drawing that removes it has to come after the listeners on the way up.
  element.addEventListener('click', ({ target }) => {
    stillThere = element.contains(target as Node)
  })
  await userEvent.click(element.querySelector('button')!)
  expect([stillThere, element.textContent, drawings]).toEqual([true, 'on', 2])

  // From here on clicks stop at the element. A drawing that waits for the event to reach the
  // window would never come, so a later one has to make up for it.
  element.addEventListener('click', (event) => event.stopPropagation(), { capture: false })
  send(Lamp.Toggled())
  send(Lamp.Seen())
  // Both messages were sent outside an event, so nothing is drawn yet. They share the next
  // drawing, which takes the count from 2 to 3.
  expect(element.textContent).toBe('on')
  await drawn()
  expect([element.textContent, drawings]).toEqual(['', 3])
  send(Lamp.Seen())
  await drawn()
  expect(drawings).toBe(3) // nothing changed

  element.querySelector('button')?.click() // the window never hears of this one
  await expect.poll(() => element.textContent).toBe('on')

  // The callback given to `requestAnimationFrame` is never called now. The change must still be
  // drawn, so drawing can't depend on frames alone.
  const noFrames = vi.spyOn(window, 'requestAnimationFrame').mockReturnValue(0)
  onTestFinished(() => noFrames.mockRestore())
  send(Lamp.Toggled())
  await expect.poll(() => element.textContent).toBe('')
})

test('draws a component or pure view again for new props, but not for new callbacks, which it reaches all the same', async () => {
  const drawings: Array<string> = []
  interface ChildShape {
    props: { label: string; children?: ComponentChildren }
    model: {}
    messages: { Clicked: {} }
    events: { Picked: {} }
  }
  const Child = component<ChildShape>('Child', {
    init: () => ({}),
    update: { Clicked: (model) => [model, { _tag: 'Picked' }] },
    view: ({ props, send }) => {
      drawings.push(`component ${props.label}`)
      return <button type="button" onClick={() => send({ _tag: 'Clicked' })} />
    },
  })
  // Whether there is a callback shows in what this view draws. A callback that comes or goes must
  // therefore draw it again, while one that is merely replaced must not.
  const Pure = memo(({ label, onPicked }: { label: string; onPicked?: () => void }) => {
    drawings.push(`${onPicked ? '' : 'idle '}view ${label}`)
    return <button type="button" onClick={onPicked} />
  })
  const picked: Array<string> = []
  const { element, send } = show(Stage, {
    draw: (scene) => {
      const label = scene === 'relabelled' ? 'new' : 'old'
      return (
        <>
          <Child label={label} onPicked={() => picked.push(`component in ${scene}`)} />
          <Pure label={label} onPicked={scene === 'idle' ? undefined : () => picked.push(`view in ${scene}`)} />
          <Child label="with children">{[]}</Child>
        </>
      )
    },
  })
  const drawingsFor = async (scene: string) => {
    drawings.length = 0
    send(play(scene))
    await drawn()
    for (const button of element.querySelectorAll('button')) button.click()
    return drawings
  }
  // Both callbacks are new in this scene while the labels are the same, so neither `Child` nor
  // `Pure` with a label alone draws. The third one does, because `[]` is a new array each time.
  expect(await drawingsFor('second')).toEqual(['component with children'])
  expect(await drawingsFor('relabelled')).toEqual(['component new', 'view new', 'component with children'])
  // The clicks in `second` reach that scene's callbacks although nothing was drawn for them: a
  // callback is looked up when it is called, not fixed at the last drawing.
  expect(picked).toEqual(['component in second', 'view in second', 'component in relabelled', 'view in relabelled'])
  expect(await drawingsFor('idle')).toEqual(['component old', 'idle view old', 'component with children'])
})

test('after a redraw come references, ports from the inside out, focus and callbacks', async () => {
  const log: Array<string> = []
  const Noted = port<string, { as: string }>('Noted', (element, { as }, emit) => {
    // `true` in the log means that the element is already in the document when its port starts.
    log.push(`${as} ${element.isConnected}`)
    emit(as)
  })
  interface FormShape {
    props: {}
    model: { open: boolean; ports: string }
    messages: { Opened: {}; Noted: { name: string } }
    events: {}
  }
  const Form = component<FormShape>('Form', {
    init: () => ({ open: false, ports: '' }),
    update: {
      Opened: (model) => [set(model, { open: true }), focus('field')],
      Noted: (model, { name }) => set(model, { ports: `${model.ports} ${name}` }),
    },
    view: ({ model, send, ref }) =>
      model.open ? (
        <Port of={Noted} args={{ as: 'outer' }} on={(name) => send({ _tag: 'Noted', name })}>
          <form>
            <Port of={Noted} args={{ as: 'inner' }} on={(name) => send({ _tag: 'Noted', name })}>
              <input ref={ref('field')} title={model.ports} onFocus={() => log.push('focus')} />
            </Port>
          </form>
        </Port>
      ) : (
        <button type="button" onClick={() => send({ _tag: 'Opened' })} />
      ),
  })
  const { element } = show(Form, {})
  // Registered after the first drawing, so it waits for the one that the click causes.
  afterDraw(() => log.push(`drawn with${element.querySelector('input')?.title}`))
  element.querySelector('button')?.click()
  // The title holds both names, so what the ports emitted has been handled and drawn before the
  // callback runs. That second drawing makes new `args` objects with the same content, and the
  // ports don't start again.
  expect(log).toEqual(['inner true', 'outer true', 'focus', 'drawn with inner outer'])
})

test('an instance belongs to its place and key; its subscriptions stop before its ports detach', async () => {
  const log: Array<string> = []
  const Listen = subscription<void, { as: string }>(
    'Listen',
    (_, { as }) =>
      () =>
        log.push(`${as} stops listening`),
  )
  const Fixed = port<never, { as: string }>('Fixed', (element, { as }) => ({
    detach: () => log.push(`${as} detaches from a ${element.isConnected ? 'connected' : 'removed'} element`),
  }))
  interface PanelShape {
    props: { name: string }
    model: { first: string }
    messages: { Late: {} }
    events: {}
  }
  let sendLate = () => {}
  const Panel = component<PanelShape>('Panel', {
    // `first` keeps the name from the instance's birth, while `props.name` follows the parent.
    // Together they tell a kept instance from a new one.
    init: ({ name }) => ({ first: name }),
    subscriptions: (_, { name }) => [Listen({ as: name }).as(() => null)],
    update: {
      Late: (model) => {
        log.push('late message')
        return model
      },
    },
    view: ({ model, props, send }) => {
      sendLate = () => send({ _tag: 'Late' })
      return (
        <section>
          <Port of={Fixed} args={{ as: props.name }}>
            <p>
              {model.first} {props.name}
            </p>
          </Port>
        </section>
      )
    },
  })
  const { element, send } = show(Stage, {
    // The key is the first word: `a` and `a again` share an instance, and `b` gets a new one.
    draw: (scene) => scene !== 'none' && <Panel key={scene.split(' ')[0]} name={scene} />,
  })
  for (const scene of ['a', 'a again', 'b']) {
    send(play(scene))
    await drawn()
  }
  // An instance kept from `a` would show `a b`.
  expect(element.textContent).toBe('b b')
  log.length = 0
  send(play('none'))
  await drawn()
  // The view's last `send` outlives the instance. A message sent through it now must reach no
  // handler, so `late message` stays out of the log.
  sendLate()
  expect(log).toEqual(['b stops listening', 'b detaches from a connected element'])
})

test('a kept model outlives the instance', async () => {
  interface DraftShape {
    props: { chat: string }
    model: { text: string; sending: boolean }
    messages: { Typed: {} }
    events: {}
  }
  const Draft = component<DraftShape>('Draft', {
    init: ({ chat }) => ({ text: chat, sending: true }),
    keep: { as: ({ chat }) => chat, restore: (model) => ({ ...model, sending: false }) },
    update: { Typed: (model) => set(model, { text: `${model.text}!` }) },
    view: ({ model, send }) => (
      <button type="button" onClick={() => send({ _tag: 'Typed' })}>
        {model.text} {model.sending ? 'sending' : ''}
      </button>
    ),
  })
  // The key changes with the chat, so each switch removes one instance and starts another. Only
  // the kept model can bring the text back.
  const { element, send } = show(Stage, { draw: (chat) => <Draft key={chat} chat={chat || 'first'} /> })
  element.querySelector('button')?.click()
  const texts = [element.textContent]
  for (const chat of ['second', 'first']) {
    send(play(chat))
    await drawn()
    texts.push(element.textContent)
  }
  // On the return to `first`, the typed `!` is still there and `restore` has cleared `sending`.
  // `second` has no kept model yet, so it starts from `init` and shows `sending`.
  expect(texts).toEqual(['first! sending', 'second sending', 'first! '])
})

test('a view that throws leaves a gap until the next change', async () => {
  const reported = hearReports()
  const Fragile = ({ scene }: { scene: string }) => {
    if (scene === 'pure view breaks') throw new Error(scene)
    return <i>view</i>
  }
  interface PartShape {
    props: { scene: string }
    model: {}
    messages: {}
    events: {}
  }
  const Part = component<PartShape>('Part', {
    init: () => ({}),
    update: {},
    view: ({ props: { scene } }) => {
      if (scene === 'component breaks') throw new Error(scene)
      return <Fragile scene={scene} />
    },
  })
  const Unborn = component<PartShape>('Unborn', {
    init: () => {
      throw new Error('no model')
    },
    update: {},
    view: () => 'never',
  })
  const { element, send } = show(Stage, {
    draw: (scene) => (
      <>
        <b>rest</b>
        <Part scene={scene} />
        <Unborn scene="" />
        <b>rest</b>
      </>
    ),
  })
  const texts: Array<string | null> = []
  for (const scene of ['component breaks', 'well', 'pure view breaks', 'well again']) {
    send(play(scene))
    await drawn()
    texts.push(element.textContent)
  }
  // The gap is as wide as the component, even when the error comes from the pure view inside it,
  // and the neighbours stay. Each good scene after a broken one fills the gap again.
  expect(texts).toEqual(['restrest', 'restviewrest', 'restrest', 'restviewrest'])
  // `Unborn` fails at the first drawing, before any scene is played, and is reported once although
  // the stage draws four more times.
  expect(reported()).toEqual([
    'The first model of Unborn failed.',
    'The view of Part failed.',
    'A view in Part failed.',
  ])

  const outside = document.createElement('div')
  // A component mounted by itself has no parent to leave a gap in: the error goes to the caller,
  // and the element stays empty.
  expect(() => mount(Part, outside, { scene: 'component breaks' })).toThrow('component breaks')
  expect(outside.innerHTML).toBe('')
})
