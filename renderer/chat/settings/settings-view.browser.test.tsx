/*
 * Runs SettingsView in a browser, inside a small program with the app's own handlers, and checks
 * what a person sees, what Escape does and what a screen reader is told. The tests share `open`,
 * which starts with the settings open. No host answers here, so a test that needs an answer sends
 * the message itself.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { component, set } from '#platform/page/index.ts'
import { show } from '#platform/page/stage.fixture.tsx'
import { decodeSubqStatus } from '#shared/contracts/status.ts'
import type { AppShape } from '../../app/model/app-shape.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { appHandlers } from '../../app/update/app-handlers.ts'
import { desktop, local } from '../../app/update/tell.fixture.ts'
import '../../ui/kit.css'
import { SettingsView } from './settings-view.tsx'

function open(isDesktop: boolean) {
  // Not configured yet, so the form starts without a saved key.
  const subqStatus = decodeSubqStatus({ configured: false })
  const program = component<AppShape>('Program', {
    // The subq form is unfolded from the start, so the tests can reach its password field without
    // a click.
    init: () => ({ ...local, subqStatus, settingsOpen: true, settingsAdvancedOpen: ['provider-subq'] }),
    update: { ...appHandlers, SubqClickedSaveAndTest: (model) => set(model, { subqActionBusy: true }) },
    // Once the settings are closed nothing is rendered, which is how the Escape test sees that
    // they are gone.
    view: ({ model, send }) =>
      model.settingsOpen && <SettingsView model={model} desktop={isDesktop} onMessage={send} />,
  })
  return show(program, { page: desktop })
}

test('what stands on the host is shown when the host has told everything', async () => {
  // As a desktop app the view waits for the host's statuses. The other tests pass false, which
  // skips the waiting.
  open(true)
  await expect.element(page.getByText('Own servers and keys')).not.toBeVisible()
  await expect.element(page.getByText('Permissions')).toBeVisible()
})

test('Escape leaves a field before it leaves the settings', async () => {
  open(false)
  await userEvent.fill(page.getByTestId('app-settings-subq-password'), 'half a key')
  await userEvent.keyboard('{Escape}')
  // The first Escape must neither close the settings nor lose what was typed.
  await expect.element(page.getByTestId('app-settings-subq-password')).toHaveValue('half a key')
  document.querySelector<HTMLElement>(':focus')!.blur() // as when a pressed button goes with its row
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByTestId('app-settings')).not.toBeInTheDocument()
})

test('who can’t see the page hears that a key is saved', async () => {
  const { element, send } = open(false)
  const field = page.getByTestId('app-settings-subq-password')
  // Reads the text of the status region that is a direct child of the form.
  const heard = () => element.querySelector('form > [role=status]')!.textContent
  // Plays the host's answer. The save handler above only sets the busy flag, so without this the
  // action would never end.
  const settle = (error: string | null) => {
    const status = decodeSubqStatus({ configured: true, reachable: error === null, error })
    send(AppMsg.SubqActionSettled({ ok: error === null, status, clearDraft: true, error }))
  }
  await userEvent.fill(field, 'a key')
  await userEvent.keyboard('{Enter}')
  settle('Refused')
  await expect.element(page.getByText('Refused')).toBeVisible()
  // The visible alert shows that the failure has been rendered, so an empty region now means
  // silence and not a text still to come.
  expect(heard()).toBe('')
  await userEvent.click(field)
  // A second Enter while the first is still under way must not keep the success from being spoken.
  await userEvent.keyboard('{Enter}{Enter}')
  settle(null)
  await expect.poll(heard).toMatch(/^Saved. Connected · /)
  await expect.element(field).toHaveValue('')
})
