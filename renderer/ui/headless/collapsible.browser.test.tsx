/*
 * Plays a collapsible in a browser whose owner grants every request to toggle, and looks at the
 * panel's size and attributes on the way. Only the scene `open` counts as open, so the stage
 * starts closed. The log gets a word when the panel has come to rest: tests wait for it to see the
 * end of a movement, and look right after a click to catch the movement itself.
 */
import { expect, test, vi } from 'vitest'
import { drawn, Stage, show } from '#platform/page/stage.fixture.tsx'
import '../kit.css'
import { Collapsible } from './collapsible.tsx'

/** A panel whose owner does as it is asked. */
function showCollapsible(
  props: { keepMounted?: boolean | 'css'; hiddenUntilFound?: boolean; disabled?: boolean } = {},
) {
  const log: Array<string> = []
  const stage = show(Stage, {
    draw: (scene, play) => (
      <Collapsible
        {...props}
        open={scene === 'open'}
        onToggled={({ open }) => play(open ? 'open' : 'closed')}
        onSettled={({ open }) => log.push(open ? 'open' : 'closed')}
      >
        {({ trigger, panel }) => [
          trigger(<button type="submit">More</button>),
          panel(
            <div id="panel" class="vx-collapsible-panel">
              <div style="height:80px" />
            </div>,
          ),
        ]}
      </Collapsible>
    ),
  })
  const button = stage.element.querySelector('button')!
  /** Clicks from within the page: a real click is told of late, when the panel may have stopped moving. */
  const click = () => {
    button.click()
    return drawn()
  }
  // The panel is looked up at each call, because by default it leaves the document when it has
  // closed.
  return { ...stage, log, button, click, panel: () => stage.element.querySelector<HTMLElement>('#panel') }
}

test('the panel grows to its size, and is gone once it has shrunk', async () => {
  const { button, click, panel, log } = showCollapsible()
  expect([panel(), button.getAttribute('aria-expanded')]).toEqual([null, 'false'])

  await click()
  // The panel's own id is used for `aria-controls`; one is made up only when it has none.
  expect([panel()!.clientHeight < 80, button.getAttribute('aria-controls')]).toEqual([true, 'panel'])
  await vi.waitFor(() => expect(log).toEqual(['open']))
  expect(panel()!.clientHeight).toBe(80)

  await click()
  expect([panel()!.inert, button.hasAttribute('aria-controls')]).toEqual([true, false])
  await vi.waitFor(() => expect(log).toEqual(['open', 'closed']))
  await drawn()
  expect(panel()).toBeNull()
})

test('opened again on its way out, it comes back', async () => {
  const { click, panel, log } = showCollapsible()
  await click()
  await vi.waitFor(() => expect(log).toEqual(['open']))
  await click()
  // Waits until the panel is really shrinking, not just measured for it, before turning it round.
  while (!('endingStyle' in panel()!.dataset)) await drawn()
  await click()
  // No `closed` in between: a way out that is cut short never settles.
  await vi.waitFor(() => expect(log).toEqual(['open', 'open']))
  expect([panel()!.clientHeight, panel()!.inert]).toEqual([80, false])

  await click()
  expect(panel()!.clientHeight, 'it shrinks from its full size').toBeGreaterThan(40)
})

test('a closed panel that stays is hidden by its attribute, or by the style sheet alone', () => {
  const hidden = ([true, 'css'] as const).map((keepMounted) => showCollapsible({ keepMounted }).panel()!.hidden)
  expect(hidden).toEqual([true, false])
})

test('what is searched for on the page is found in a closed panel, and opens it', async () => {
  const { panel, log } = showCollapsible({ hiddenUntilFound: true })
  // With `open` and `mounted` false, `inert` is `true && (false || !true)`, thus false.
  expect([panel()!.getAttribute('hidden'), panel()!.inert]).toEqual(['until-found', false])
  panel()!.dispatchEvent(new Event('beforematch', { bubbles: true }))
  await drawn()
  // Full height at once: the find sets `started` before the owner opens the panel, so it doesn't
  // grow.
  expect([panel()!.hidden, panel()!.clientHeight]).toEqual([false, 80])
  await vi.waitFor(() => expect(log).toEqual(['open']))

  const { panel: locked } = showCollapsible({ hiddenUntilFound: true, disabled: true })
  locked()!.dispatchEvent(new Event('beforematch', { bubbles: true }))
  locked()!.removeAttribute('hidden') // as the browser does then
  // No redraw brings the attribute back here, as nothing in the model has changed; the port sets
  // it itself, a timeout and a frame later.
  await vi.waitFor(() => expect(locked()!.getAttribute('hidden')).toBe('until-found'))
})
