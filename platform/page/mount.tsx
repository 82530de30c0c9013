import { Layer } from 'effect'
import { Component, type ComponentChildren, render } from 'preact'
import type { ComponentType, EventProps, Message } from './component.tsx'
import { takeDoubleClicksForOne } from './double-click.ts'
import type { Place, Program } from './instance.ts'
import { drawTree, post } from './loop.ts'
import type { AnyMessage, Shape } from './message.ts'
import { openPage } from './page.ts'
import { returnFocus } from './return-focus.ts'

export interface Mounted<S extends Shape> {
  /** Sends a message from code outside the page's components. */
  readonly send: (message: Message<S>) => void
  /** Stops everything, also running commands. */
  readonly unmount: () => Promise<void>
}

/** Draws a component into an element, as a program with services of its own. */
export function mount<S extends Shape>(
  Program: ComponentType<S>,
  element: Element,
  props: S['props'] & EventProps<S>,
  services: Layer.Layer<never> = Layer.empty,
): Mounted<S> {
  const { page, close } = openPage(services)
  const program: Program = { page, kept: new Map(), root: null }
  const habits = [returnFocus(element), takeDoubleClicksForOne()]
  const unmount = () => {
    for (const stop of habits) stop()
    drawTree(() => render(null, element))
    return close()
  }
  try {
    drawTree(() =>
      render(
        <Root program={program}>
          <Program {...props} />
        </Root>,
        element,
      ),
    )
  } catch (error) {
    unmount()
    throw error
  }
  return {
    send: (message) => post(() => program.root?.receive(message as AnyMessage), 'frame'),
    unmount,
  }
}

/** Tells the components of a program where they stand. */
class Root extends Component<{ program: Program; children: ComponentChildren }> {
  override getChildContext(): Place {
    return { program: this.props.program, offering: null }
  }
  override render() {
    return this.props.children
  }
}
