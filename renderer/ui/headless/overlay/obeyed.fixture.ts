import type { ComponentType, Inputs, Message, Shape } from '#platform/page/index.ts'
import { update } from '#platform/page/testing.ts'

interface OpenableShape extends Shape {
  props: { open: boolean }
}

/**
 * A widget whose owner opens and closes it as it asks. Each message returns what it has asked for, as words: the event and
 * its value or reason.
 */
export function obeyed<S extends OpenableShape>(widget: ComponentType<S>, props: Omit<Inputs<S>, 'open' | 'children'>) {
  const inputs = (open: boolean) => ({ ...props, open, children: () => null }) as unknown as Inputs<S>
  let model = widget.definition.init(inputs(false))
  let open = false
  return (message: Message<S>, now = 0): ReadonlyArray<string> => {
    const { model: next, asked } = update(widget, model, message, inputs(open), { now })
    model = next
    return asked.flatMap((request) => {
      if (!('event' in request)) return []
      const { _tag, ...payload } = request.event as { _tag: string }
      if (_tag === 'RequestedOpen') open = true
      if (_tag === 'RequestedClose') open = false
      return [[_tag, ...Object.values(payload)].join(' ')]
    })
  }
}
