/*
 * Checks in a browser where the focus ends when controls are disabled for a moment and then
 * enabled again, with one row for each outcome.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { focusWhenEnabled } from './index.ts'
import { drawn, play, Stage, show } from './stage.fixture.tsx'

test.each([
  ['a control that was disabled for a moment has the focus again', () => {}, 'switch'],
  ['whoever has gone on stays there', () => userEvent.keyboard('{Tab}'), 'next'],
  ['a control that should have had the focus gets it', () => focusWhenEnabled(byId('menu')), 'menu'],
])('%s', async (_, meanwhile, focused) => {
  const { send } = show(Stage, {
    draw: (scene) =>
      ['switch', 'menu', 'next'].map((id) => {
        // `next` stays enabled, so that the Tab key has somewhere to go.
        const disabled = scene === 'working' && id !== 'next'
        return <button key={id} type="button" id={id} disabled={disabled} tabIndex={disabled ? -1 : 0} />
      }),
  })
  byId('switch').focus()
  send(play('working'))
  // The focus must have left the switch before `meanwhile` runs, or the test would not show that
  // it came back.
  await expect.poll(() => document.activeElement).toBe(document.body)
  await meanwhile()
  send(play('done'))
  await drawn()
  await expect.poll(() => document.activeElement?.id).toBe(focused)
})

const byId = (id: string) => document.getElementById(id)!
