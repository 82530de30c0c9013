/*
 * Mounts a small component whose model names what it should listen to, and changes that list by
 * message. What is heard comes back as `Heard` messages and is drawn as text joined by commas, so
 * order and repetition can be read from the page. The first test follows starting, keeping and
 * stopping by name and arguments; the second covers effects, timers, single messages and DOM
 * events.
 */
import { Effect, Stream } from 'effect'
import { expect, test } from 'vitest'
import {
  component,
  every,
  once,
  onDocument,
  onWindow,
  registerModal,
  type Subscription,
  set,
  subscription,
} from './index.ts'
import { drawn, hearReports, show } from './stage.fixture.tsx'

interface ListenerShape {
  props: {}
  model: { list: string; heard: ReadonlyArray<string> }
  messages: { Listed: { list: string }; Heard: { what: string } }
  events: {}
}
type Heard = { readonly _tag: 'Heard'; readonly what: string }
const heard = (what: string): Heard => ({ _tag: 'Heard', what })

/** A component that listens to what the test lists. */
const listener = (subscriptions: (list: string) => ReadonlyArray<Subscription<Heard | null> | false>) =>
  component<ListenerShape>('Listener', {
    init: () => ({ list: '', heard: [] }),
    subscriptions: ({ list }) => subscriptions(list),
    update: {
      Listed: (model, { list }) => set(model, { list }),
      Heard: (model, { what }) => set(model, { heard: [...model.heard, what] }),
    },
    view: ({ model }) => model.heard.join(),
  })

test('a subscription runs as long as its name and arguments are listed, with its newest function', async () => {
  const log: Array<string> = []
  const speak: Record<string, (word: string) => void> = {}
  // Keeps `emit` in `speak` even after the stop, so that the test can speak through subscriptions
  // that have ended.
  const Talk = subscription<string, { on: { topic: string } }>('Talk', (emit, { on: { topic } }) => {
    log.push(`start ${topic}`)
    speak[topic] = emit
    return () => log.push(`stop ${topic}`)
  })
  const reported = hearReports()
  // Arguments and function are new objects at each listing, so a topic runs on only because its
  // arguments are compared by content.
  const Listener = listener((list) =>
    [...list].map((topic) => Talk({ on: { topic } }).as((word) => (word ? heard(`${list}: ${word}`) : null))),
  )
  const { element, send } = show(Listener, {})
  for (const list of ['ab', 'bcda', 'dc', 'cc']) {
    send({ _tag: 'Listed', list })
    log.push('—')
  }
  // With `bcda`, `a` and `b` run on and only `c` and `d` start. `cc` stops `d`, keeps the first
  // `c` and reports the second as a duplicate.
  expect(log.join(' ')).toBe('start a start b — start c start d — stop b stop a — stop d —')
  expect(reported()).toEqual(['Subscription Talk failed.'])
  for (const topic of 'abcd') speak[topic]?.(`word of ${topic}`)
  speak.c?.('')
  await drawn()
  // `c` started under `bcda`, yet its word is read by the function from `cc`. The stopped topics
  // are ignored, and the empty word becomes null, which sends nothing.
  expect(element.textContent).toBe('cc: word of c')
})

test('effects, timers and events are heard until they leave the list', async () => {
  const ended: Array<string> = []
  const Count = subscription<number>('Count', (emit) =>
    Stream.fromIterable([1, 2]).pipe(
      Stream.runForEach((count) => Effect.sync(() => emit(count))),
      Effect.andThen(Effect.never),
      Effect.onInterrupt(() => Effect.sync(() => ended.push('count'))),
    ),
  )
  const Listener = listener((list) => [
    list !== 'none' && Count().as((count) => heard(`${count}`)),
    once('Hello', heard('hello')),
    list === 'ticking' && every('Clock', 1, () => heard('tick')),
    list !== 'none' && onWindow('keydown', ({ event, modalOpen }) => (modalOpen ? null : heard(event.key))),
    list !== 'none' && onDocument('keydown', ({ event }) => heard(`document ${event.key}`), { capture: true }),
  ])
  const { element, send } = show(Listener, {})
  // Bubbles, so that the listener on the window hears it too, after the capturing one on the
  // document.
  const press = () => element.dispatchEvent(new KeyboardEvent('keydown', { key: 'x', bubbles: true }))
  press()
  const letGo = registerModal(element)
  press()
  letGo()
  await drawn()
  // The second key comes while a modal is registered: the window's function answers null, but the
  // document's doesn't look at `modalOpen`.
  expect(element.textContent).toBe('1,2,hello,document x,x,document x')
  send({ _tag: 'Listed', list: 'ticking' })
  await expect.poll(() => element.textContent).toContain('tick,tick')
  send({ _tag: 'Listed', list: 'none' })
  press()
  await drawn()
  // `Hello` is still listed and isn't sent again, and the key press adds nothing, so a tick stays
  // last.
  expect(element.textContent).toMatch(/tick$/)
  expect(ended).toEqual(['count'])
})
