/*
 * Pins down what rights and budget a module definition ends up with, which modules a profile has
 * by default, and how the event bus passes values to its listeners. The module tests run on the
 * real list, so a module added there changes the counts they expect. Each bus test builds a bus of
 * its own, so no listener carries over into the next.
 */
import { Effect, Fiber, Schema, Stream } from 'effect'
import { expect, test } from 'vitest'
import { TavikEventBus } from './event-bus.ts'
import {
  defaultTavikModuleIds,
  defineTavikModule,
  TavikProfile,
  TavikProfileOverride,
  tavikModules,
} from './modules.ts'

const module = { id: 'tavik.x', tier: 'Core', description: '' } as const

test('a module may do no more than its role', () => {
  const judge = { ...module, stepRole: 'Judgment' } as const
  expect(defineTavikModule(judge)).toMatchObject({
    canExecuteEffects: false,
    canAuthorizePolicy: false,
    tokenBudget: 0,
  })
  expect(() => defineTavikModule({ ...judge, canExecuteEffects: true })).toThrow('Judgment plugin "tavik.x"')
  const operation = { ...module, stepRole: 'Operation', tokenBudget: 12.7 } as const
  // The budget is rounded down, 12.7 to 12, and an Operation that says nothing about effects may
  // have them.
  expect(defineTavikModule(operation)).toMatchObject({ canExecuteEffects: true, tokenBudget: 12 })
  expect(() => defineTavikModule({ ...operation, canAuthorizePolicy: true })).toThrow('(Operation) cannot authorize')
  expect(tavikModules.filter(({ canAuthorizePolicy }) => canAuthorizePolicy)).toHaveLength(6)
})

test('a profile has all modules but those to switch on and those of pages, each with what it needs', () => {
  const others = tavikModules.filter(({ id }) => !defaultTavikModuleIds.includes(id)).map(({ id }) => id)
  // The list holds 25 modules, and exactly these three are left out of the defaults, in list
  // order.
  expect([tavikModules.length, ...others]).toEqual([
    ...[25, 'tavik.sidecar.brevlet', 'tavik.delegate.sovereign', 'tavik.ui.slots'],
  ])
  const needed = tavikModules.flatMap(({ dependsOn }) => dependsOn)
  // No default module may need one that is off, or a default profile would lack something it
  // depends on.
  expect(needed.filter((id) => !defaultTavikModuleIds.includes(id))).toEqual([])
  const [profileId, executionWorldId, enabledPluginIds] = ['tavik-desktop', 'local', defaultTavikModuleIds]
  const profile = { profileId, description: 'This program', executionWorldId, enabledPluginIds }
  expect(Schema.decodeUnknownSync(TavikProfile)(profile)).toEqual(profile)
  const override = { name: 'quiet', disablePlugins: ['tavik.fastpath.router'] }
  expect(Schema.decodeUnknownSync(TavikProfileOverride)(override)).toEqual(override)
})

test('everybody hears a copy of their own, whatever others do with theirs', async () => {
  const bus = new TavikEventBus()
  const heard: unknown[] = []
  const streamed = Effect.runFork(Stream.runCollect(Stream.take(bus.eventStream('step'), 1)))
  // Gives the forked fiber a turn to start listening, since the stream has to catch the first
  // `step` emitted below.
  await new Promise((resolve) => setTimeout(resolve))
  bus.onEmit('step', (payload) => Object.assign(payload as object, { count: 2 }))
  bus.onEmit('step', () => {
    throw new Error('broken')
  })
  const stop = bus.onEmit('step', (payload) => heard.push(payload))
  bus.emit('other', { count: 0 })
  bus.emit('step', { count: 1 })
  // A function can't be copied: `emit` lets that pass without reaching a listener, while
  // `emitEffect` below fails with it.
  bus.emit('step', () => 'no copy')
  stop()
  stop()
  bus.emit('step', { count: 3 })
  expect(heard).toEqual([{ count: 1 }])
  expect(await Effect.runPromise(Fiber.join(streamed))).toEqual([{ topic: 'step', payload: { count: 1 } }])
  await expect(Effect.runPromise(bus.emitEffect('step', () => {}))).rejects.toThrow()
})

test('handlers work one after the other, and may end the chain', async () => {
  const bus = new TavikEventBus()
  expect(await bus.runWaterfall('name', 'a')).toBe('a')
  bus.onWaterfall('name', async (value, next) => `${await next(`${value}b`)}d`)
  const stop = bus.onWaterfall('name', (value) => `${value}c`)
  bus.onWaterfall('name', () => 'never')
  const running = bus.runWaterfall('name', 'a')
  // A handler removed during a run still does its part: `a` becomes `ab`, then `abc`, and the
  // first handler adds `d` on the way back. The second never calls `next`, so the third isn't
  // reached.
  stop()
  expect(await running).toBe('abcd')

  const order: string[] = []
  bus.onSerial('end', async (payload) => void order.push(`first ${payload}`))
  bus.onSerial('end', () => Promise.reject(new Error('stopped')))
  bus.onSerial('end', () => void order.push('second'))
  await expect(bus.runSerial('end', 1)).rejects.toThrow('stopped')
  expect(order).toEqual(['first 1'])
})
