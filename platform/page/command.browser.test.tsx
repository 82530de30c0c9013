/*
 * Runs commands inside real components in a browser and checks when their work starts, ends, stops
 * and answers. `caller` builds a component whose work waits at a gate, so that a test decides when
 * a call may end, and it keeps a log from which the order of starts and stops can be read. A
 * message makes a handler return a command, and the result, where there is one, comes back as a
 * message and shows in the element's text. The last two tests take the work of a command or a
 * query from layers passed to `show`.
 */
import { Context, Deferred, Effect, Layer } from 'effect'
import { expect, test } from 'vitest'
import { cancel, command, component, hostCommand, type Mode, query, queryTag, set, watch } from './index.ts'
import { drawn, hearReports, play, Stage, show } from './stage.fixture.tsx'

interface CallerShape {
  props: {}
  model: { calls: number; answers: ReadonlyArray<number> }
  messages: { Called: {}; Cancelled: {}; Answered: { call: number } }
  events: {}
}

/** A component that calls a command; `log` tells what its work does, and `answer` lets the oldest one go on. */
function caller(mode: Mode) {
  const log: Array<string> = []
  // The gates of the calls that have started, oldest first. An interrupted call leaves its gate
  // here, so `answer` has to be spent on it before it reaches the next one.
  const open: Array<() => void> = []
  const Work = command(
    'Work',
    ({ call }: { call: number }) =>
      Effect.gen(function* () {
        log.push(`start ${call}`)
        const go = yield* Deferred.make<void>()
        open.push(() => Effect.runSync(Deferred.succeed(go, undefined)))
        yield* Deferred.await(go)
        log.push(`end ${call}`)
        return { _tag: 'Answered', call } as const
      }).pipe(
        Effect.onInterrupt(() =>
          Effect.gen(function* () {
            // The clean-up lasts 5 ms. Until it is over the interrupted call still counts as
            // running, so a call made meanwhile in `queue` or `switch` starts only after
            // `stopped`.
            log.push(`stopping ${call}`)
            yield* Effect.sleep(5)
            log.push(`stopped ${call}`)
          }),
        ),
      ),
    { mode },
  )
  const Caller = component<CallerShape>('Caller', {
    init: () => ({ calls: 0, answers: [] }),
    update: {
      // The number comes from the model, and dropped calls count too: after two calls and a
      // cancel, the next one is 3.
      Called: (model) => [set(model, { calls: model.calls + 1 }), Work({ call: model.calls + 1 })],
      Cancelled: (model) => [model, cancel(Work)],
      Answered: (model, { call }) => set(model, { answers: [...model.answers, call] }),
    },
    view: ({ model, send }) => (
      <>
        <output>{model.answers.join()}</output>
        <button type="button" name="call" onClick={() => send({ _tag: 'Called' })} />
        <button type="button" name="cancel" onClick={() => send({ _tag: 'Cancelled' })} />
      </>
    ),
  })
  // With no gate open, `answer` does nothing, so a test may call it repeatedly while it waits for
  // a start.
  return { Caller, log, answer: () => open.shift()?.() }
}

test('a new call runs beside, after or instead of the one that runs', async () => {
  const outcomes: Partial<Record<Mode, unknown>> = {}
  for (const mode of ['concurrent', 'queue', 'switch'] as const) {
    const { Caller, log, answer } = caller(mode)
    const { element, send } = show(Caller, {})
    for (let call = 0; call < 3; call++) send({ _tag: 'Called' })
    log.push('—')
    // Ends at three answers, or at answer 3 alone, which is all that `switch` ever shows.
    while (element.textContent?.split(',').length !== 3 && !element.textContent?.endsWith('3')) {
      answer()
      await drawn()
    }
    outcomes[mode] = [log.join(', '), element.textContent]
  }
  // In `switch`, call 2 interrupts call 1 but must wait for its clean-up. Call 3 then drops the
  // waiting call 2, which is why `start 2` is missing from the log.
  expect(outcomes).toEqual({
    concurrent: ['start 1, start 2, start 3, —, end 1, end 2, end 3', '1,2,3'],
    queue: ['start 1, —, end 1, start 2, end 2, start 3, end 3', '1,2,3'],
    switch: ['start 1, stopping 1, —, stopped 1, start 3, end 3', '3'],
  })
})

test('what an answer asks for waits behind the calls of its queue', async () => {
  interface WriterShape {
    props: {}
    model: {}
    messages: { Began: {}; Wrote: { text: string } }
    events: {}
  }
  const log: Array<string> = []
  const Write = command(
    'Write',
    ({ text }: { text: string }) =>
      Effect.gen(function* () {
        log.push(`start ${text}`)
        yield* Effect.sleep(1)
        log.push(`end ${text}`)
        return { _tag: 'Wrote', text } as const
      }),
    { mode: 'queue' },
  )
  const Writer = component<WriterShape>('Writer', {
    init: () => ({}),
    update: {
      Began: (model) => [model, Write({ text: 'a' }), Write({ text: 'b' })],
      // The answer to `a` asks for `c` while `b` is still waiting, and `c` must not overtake it.
      // The answers to `b` and `c` give `false` in place of a request, which ends the chain.
      Wrote: (model, { text }) => [model, text === 'a' && Write({ text: 'c' })],
    },
    view: () => null,
  })
  show(Writer, {}).send({ _tag: 'Began' })
  await expect.poll(() => log.join(', ')).toBe('start a, end a, start b, end b, start c, end c')
})

test('commands run on when their component is removed, but not when they are cancelled or the program ends', async () => {
  const { Caller, log, answer } = caller('queue')
  const { element, send, unmount } = show(Stage, { draw: (scene) => scene !== 'closed' && <Caller key={scene} /> })
  const press = (name: string) => element.querySelector<HTMLElement>(`[name=${name}]`)?.click()
  // Call 1 starts and call 2 waits. The cancel interrupts 1 and drops 2, and call 3 waits until 1
  // has stopped.
  for (const name of ['call', 'call', 'cancel', 'call']) press(name)
  await expect.poll(() => log).toEqual(['start 1', 'stopping 1', 'stopped 1', 'start 3'])
  // Call 4 is still waiting behind call 3 when the component goes, so the test covers waiting
  // calls as well as running ones.
  press('call')
  send(play('closed'))
  await drawn()
  answer() // the cancelled one
  answer()
  await expect.poll(() => log.slice(4)).toEqual(['end 3', 'start 4'])
  await unmount()
  // Read without polling: `unmount` has to wait for the interrupted work's clean-up, or `stopped
  // 4` would be missing.
  expect(log.slice(6)).toEqual(['stopping 4', 'stopped 4'])
})

test('a host command finds its work and other services in the layer of the page', async () => {
  class Greeting extends Context.Service<Greeting, string>()('test/Greeting') {}
  const Greet = hostCommand<{ name: string }, string>('test/Greet').hosts({
    // This work needs `Greeting`, so its layer does too, and whoever builds the page must provide
    // it. The silent host needs nothing.
    layerPolite: ({ name }) => Effect.map(Greeting, (greeting) => `${greeting}, ${name}`),
    layerSilent: () => Effect.succeed(''),
  })
  interface GuestShape {
    props: {}
    model: { heard: string }
    messages: { Came: {}; Heard: { words: string } }
    events: {}
  }
  const Guest = component<GuestShape>('Guest', {
    init: () => ({ heard: 'nothing' }),
    update: {
      Came: (model) => [model, Greet({ name: 'Ada' }).as((words) => ({ _tag: 'Heard', words }))],
      Heard: (_, { words }) => ({ heard: words }),
    },
    view: ({ model }) => model.heard,
  })
  const reported = hearReports()
  const heard = async (services?: Layer.Layer<never>) => {
    const { element, send } = show(Guest, {}, services)
    send({ _tag: 'Came' })
    await drawn()
    return element.textContent
  }
  expect(await heard(Layer.provide(Greet.layerPolite, Layer.succeed(Greeting)('Good day')))).toBe('Good day, Ada')
  expect(await heard(Greet.layerSilent)).toBe('')
  // No layer supplies the work here, so the command fails, no `Heard` arrives and the first model
  // stays. The two calls before it add nothing to the reports.
  expect(await heard()).toBe('nothing')
  expect(reported()).toEqual(['Command test/Greet failed.'])
})

test('a command that has ended has the queries of its tags read again', async () => {
  const Names = queryTag('names')
  const stored = ['Ada']
  const NamesQuery = query<{}, string>('test/Names', { tags: [Names] })
  // `void` drops the number that `push` returns. The command's result is sent as a message, and
  // this one has none to send.
  const AddName = command('test/AddName', ({ name }: { name: string }) => Effect.sync(() => void stored.push(name)), {
    invalidates: [Names],
  })
  interface GuestsShape {
    props: {}
    model: { names: string | undefined }
    messages: { Came: { name: string }; Read: { names: string | undefined } }
    events: {}
  }
  const Guests = component<GuestsShape>('Guests', {
    init: () => ({ names: '' }),
    subscriptions: () => [watch(NamesQuery()).as(({ value }) => ({ _tag: 'Read', names: value }))],
    update: {
      // The model isn't touched here. The new name can reach the view only when the command's end
      // has the watched query read again.
      Came: (model, { name }) => [model, AddName({ name })],
      Read: (_, { names }) => ({ names }),
    },
    view: ({ model }) => model.names,
  })
  const { element, send } = show(
    Guests,
    {},
    NamesQuery.layer(() => Effect.sync(() => stored.join())),
  )
  await expect.poll(() => element.textContent).toBe('Ada')
  send({ _tag: 'Came', name: 'Grace' })
  await expect.poll(() => element.textContent).toBe('Ada,Grace')
})
