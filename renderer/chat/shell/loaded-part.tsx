/*
 * Draws a part only once its code has arrived. An instance that starts without it fires Began
 * once; the command then stores the component in Part and reports through Ended, whose new state
 * makes the view draw again. After a failure the button sends Began, and the same path runs anew.
 */
import { Effect } from 'effect'
import { type ComponentType, command, component, once, set, tagged } from '#platform/page/index.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { LoadingRing } from '../../ui/primitives/status-ring.tsx'
import type { AppPart, AppPartProps } from './app-part.ts'

interface LoadedPartShape {
  props: AppPartProps
  model: { readonly state: 'loading' | 'loaded' | 'failed' }
  messages: { Began: {}; Ended: { isLoaded: boolean } }
  events: {}
}
const Msg = tagged<LoadedPartShape['messages']>()

/**
 * A part of the page that is too large for the first load. Its code comes when it is first shown:
 * `loadedPart(async () => (await import('../../swarm/swarm-screen.tsx')).SwarmScreen)`.
 */
export function loadedPart(load: () => Promise<AppPart>): ComponentType<LoadedPartShape> {
  // Shared by all instances of the returned component, and outlives them: once it is set, a later
  // instance starts as 'loaded' and draws at once.
  let Part: AppPart | undefined
  const Load = command('chat/LoadPart', () =>
    Effect.promise(async () => {
      // Effect.promise takes a rejection for a defect, so it is caught here and reaches the model
      // as isLoaded false.
      try {
        Part = await load()
      } catch (cause) {
        console.error('A part of the page could not be loaded', cause)
      }
      return Part !== undefined
    }),
  )
  return component<LoadedPartShape>('LoadedPart', {
    init: () => ({ state: Part ? 'loaded' : 'loading' }),
    subscriptions: ({ state }) => [state === 'loading' && once('chat/BeginLoading', Msg.Began())],
    update: {
      Began: (model) => [model, Load().as((isLoaded) => Msg.Ended({ isLoaded }))],
      Ended: (model, { isLoaded }) => set(model, { state: isLoaded ? 'loaded' : 'failed' }),
    },
    view: ({ model, props, send }) => {
      if (Part) return <Part {...props} />
      if (model.state === 'loading') return <LoadingRing size={14} label="Loading" />
      return (
        <Button color="secondary" variant="outline" size="sm" onClick={() => send(Msg.Began())}>
          Load again
        </Button>
      )
    },
  })
}
