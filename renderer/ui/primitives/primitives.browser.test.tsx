/*
 * Draws the buttons, links and rings in a browser and checks what a user or a screen reader meets:
 * clicks, focus, link targets, clipboard and labels. Most cases draw one element on a fresh stage
 * and read its attributes, while the focus test sends scenes to a stage that stays, because there
 * the same button has to change its state.
 */
import type { VNode } from 'preact'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { drawn, play, Stage, show } from '#platform/page/stage.fixture.tsx'
import { Button } from './button.tsx'
import { CopyButton } from './copy-button.tsx'
import { LinkButton } from './link-button.tsx'
import { LoadingRing, StatusRing } from './status-ring.tsx'

const draw = (element: VNode) => show(Stage, { draw: () => element }).element.firstElementChild as HTMLElement

test('a button that works or is disabled takes no clicks, and says which it is', () => {
  const clicked = vi.fn()
  const states = [{}, { loading: true }, { disabled: true }, { loading: true, disabled: true }].map((state) => {
    const button = draw(<Button {...state} onClick={clicked} />) as HTMLButtonElement
    button.click()
    // `splice(0)` takes the calls out of the mock's record, so each state counts only its own
    // click.
    return [clicked.mock.calls.splice(0).length, button.ariaBusy, button.ariaDisabled, 'disabled' in button.dataset]
  })
  // Loading outweighs disabled in `data-disabled`: with both set, the button is busy and blocked
  // but lacks that mark.
  expect(states).toEqual([
    [1, null, null, false],
    [0, 'true', 'true', false],
    [0, null, 'true', true],
    [0, 'true', 'true', false],
  ])
  expect(draw(<Button size="xs" attrs={{ 'data-size': 'own' }} />).dataset.size).toBe('own')
})

test('a button that has worked is where the focus was', async () => {
  const { element, send } = show(Stage, { draw: (scene) => <Button loading={scene === 'working'}>Save</Button> })
  const button = element.querySelector('button')!
  button.focus()
  send(play('working'))
  // The browser takes the focus from a button that becomes disabled, but not at once, hence the
  // poll.
  await expect.poll(() => document.activeElement).toBe(document.body)
  send(play('done'))
  await drawn()
  // It has to be the same element, focused again without a click or a key.
  expect(document.activeElement).toBe(button)
})

// The address alone decides here, as neither `external` nor `native` is given. `/chat?id=1` counts
// as native, but `/chatter` doesn't: after `/chat` the pattern allows only the end, a last slash
// or a question mark.
test.each([
  ['https://example.org', '_blank', 'noopener noreferrer', undefined],
  ['HTTPS://example.org', '', '', undefined],
  ['/api/login', '_top', '', 'true'],
  ['/chat?id=1', '_top', '', 'true'],
  ['/chatter', '', '', undefined],
])('a link to %s opens in the window %j', (href, target, rel, native) => {
  const link = draw(<LinkButton href={href} />) as HTMLAnchorElement
  expect([link.target, link.rel, link.dataset.nativeNav]).toEqual([target, rel, native])
  // An anchor without `href` leads nowhere, which is how a link is disabled.
  expect(draw(<LinkButton href={href} disabled />).hasAttribute('href')).toBe(false)
})

test('a copy button says "Copied" for a moment, and only when the text is on the clipboard', async () => {
  // The refusal becomes `false` in the copy command, so no message follows and the label stays as
  // it was.
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValueOnce(new Error('refused'))
  const button = draw(<CopyButton copyValue="key" copiedLabel="Copied key" />)
  await userEvent.click(button)
  expect([write.mock.calls, button.textContent]).toEqual([[['key']], 'Copy'])

  write.mockResolvedValue()
  await userEvent.click(button)
  await vi.waitFor(() => expect(button.textContent).toBe('Copied key'))
  await vi.waitFor(() => expect(button.textContent).toBe('Copy'))
})

test('beside the text, programs that take HTML find what was drawn', async () => {
  const toHtml = (button: HTMLElement) => `<div class="vx-transcript"><b>${button.ariaLabel}</b></div>`
  const button = draw(<CopyButton copyValue="**Copy**" copyHtml={toHtml} />)
  const field = draw(<textarea />)
  // The listener has to be in place before the paste below.
  const pasted = new Promise<DataTransfer>((take) => {
    field.onpaste = ({ clipboardData }) => take(clipboardData!)
  }).then((data) => [data.getData('text/plain'), data.getData('text/html')])
  await userEvent.click(button)
  await vi.waitFor(() => expect(button.ariaLabel).toBe('Copied'))
  await userEvent.click(field)
  await userEvent.keyboard('{Control>}v{/Control}')
  // The HTML is made at the click, when the button was still labelled `Copy`, though it says
  // `Copied` by the time of the paste.
  expect(await pasted).toEqual(['**Copy**', expect.stringContaining(toHtml({ ariaLabel: 'Copy' } as HTMLElement))])
})

test('a status ring says what it shows', () => {
  // Gives the label, or for a decorative ring, which has none, the two attributes that stand in
  // its place.
  const name = (ring: VNode) => {
    const { ariaLabel, ariaHidden, role } = draw(ring)
    return ariaLabel ?? [ariaHidden, role]
  }
  expect(
    [
      <StatusRing />,
      <StatusRing settled />,
      <StatusRing state="working" tone="warn" settled />,
      <StatusRing state="semantic" />,
      <StatusRing state="semantic" tone="warn" />,
      <StatusRing state="phase" phases={5} />,
      <StatusRing state="phase" label="Planned" />,
      <StatusRing decorative label="Planned" />,
      <LoadingRing size={18} />,
    ].map(name),
  ).toEqual([
    ...['Idle', 'Done', 'Working', 'Connected', 'Waiting', '5 phases done', 'Planned'],
    ['true', null],
    'Loading',
  ])
  // The drawing stops at three phases, though the label above still says five. At size 10 the
  // outer radius is 5 - 1.25 / 2 = 4.375, and the inner ones are two thirds and one third of it.
  const phases = draw(<StatusRing state="phase" phases={5} />)
  const radii = [...phases.querySelectorAll('circle')].map((circle) => circle.getAttribute('r'))
  expect([phases.dataset.phases, radii]).toEqual(['3', ['4.375', '2.917', '1.458']])
})
