import type { Layer } from 'effect'
import type { ComponentChildren } from 'preact'
import { onTestFinished, vi } from 'vitest'
import {
  afterDraw,
  type ComponentType,
  component,
  type EventProps,
  type Mounted,
  mount,
  type Shape,
  set,
} from './index.ts'

/** Mounts a component for the length of a test. */
export function show<S extends Shape>(
  Program: ComponentType<S>,
  props: S['props'] & EventProps<S>,
  services?: Layer.Layer<never>,
): Mounted<S> & { readonly element: HTMLElement } {
  const element = document.body.appendChild(document.createElement('main'))
  const mounted = mount(Program, element, props, services)
  onTestFinished(async () => {
    await mounted.unmount()
    element.remove()
  })
  return { ...mounted, element }
}

export const drawn = () => new Promise<void>(afterDraw)

/** Keeps reports off the console during a test and returns what they say. */
export function hearReports(): () => ReadonlyArray<unknown> {
  const spy = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => spy.mockRestore())
  return () => spy.mock.calls.map(([what]) => what)
}

/** A program that draws what the test says, again at each message. */
interface StageShape {
  props: { draw: (scene: string, play: (scene: string) => void) => ComponentChildren }
  model: { scene: string }
  messages: { Played: { scene: string } }
  events: {}
}
export const Stage = component<StageShape>('Stage', {
  init: () => ({ scene: '' }),
  update: { Played: (model, { scene }) => set(model, { scene }) },
  view: ({ model, props, send }) => props.draw(model.scene, (scene) => send({ _tag: 'Played', scene })),
})
/** The message that sets another scene. */
export const play = (scene: string) => ({ _tag: 'Played', scene }) as const
