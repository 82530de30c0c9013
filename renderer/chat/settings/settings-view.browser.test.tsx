import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { component } from '#platform/page/index.ts'
import { show } from '#platform/page/stage.fixture.tsx'
import { decodeSubqStatus } from '#shared/contracts/status.ts'
import type { AppShape } from '../../app/model/app-shape.ts'
import { appHandlers } from '../../app/update/app-handlers.ts'
import { desktop, local } from '../../app/update/tell.fixture.ts'
import '../../ui/kit.css'
import { SettingsView } from './settings-view.tsx'

function open(isDesktop: boolean) {
  const subqStatus = decodeSubqStatus({ configured: false })
  const program = component<AppShape>('Program', {
    init: () => ({ ...local, subqStatus, settingsOpen: true, settingsAdvancedOpen: ['provider-subq'] }),
    update: appHandlers,
    view: ({ model, send }) =>
      model.settingsOpen && <SettingsView model={model} desktop={isDesktop} onMessage={send} />,
  })
  show(program, { page: desktop })
}

test('what stands on the host is shown when the host has told everything', async () => {
  open(true)
  await expect.element(page.getByText('Own servers and keys')).not.toBeVisible()
  await expect.element(page.getByText('Permissions')).toBeVisible()
})

test('Escape leaves a field before it leaves the settings', async () => {
  open(false)
  await userEvent.fill(page.getByTestId('app-settings-subq-password'), 'half a key')
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByTestId('app-settings-subq-password')).toHaveValue('half a key')
  document.querySelector<HTMLElement>(':focus')!.blur() // as when a pressed button goes with its row
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByTestId('app-settings')).not.toBeInTheDocument()
})
