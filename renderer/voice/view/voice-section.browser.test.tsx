/*
 * Takes one key through saving, replacing and clearing in the voice settings, and compares what
 * the page says with what is stored.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { show } from '#platform/page/stage.fixture.tsx'
import { local } from '../../app/update/tell.fixture.ts'
import '../../ui/kit.css'
import { keepWebKey, readWebKey } from '../live/web-key.ts'
import { VoiceSection } from './voice-section.tsx'

test('a key is saved once, said to be, and cleared only by its own button', async () => {
  // The stored key would outlive this test and show up in others.
  onTestFinished(() => keepWebKey(''))
  show(VoiceSection, { model: local, onMessage: () => {} })
  const field = page.getByTestId('voice-key')
  const said = page.getByRole('status')
  await expect.element(said).toHaveTextContent('')

  await userEvent.type(field, 'my-key{Enter}')
  await expect.element(said).toHaveTextContent('Saved')
  // The field is empty after a save. Enter on it must not count as saving an empty key, which
  // would forget the stored one.
  await userEvent.keyboard('{Enter}{Enter}')
  expect(readWebKey()).toBe('my-key')

  await userEvent.type(field, 'newer')
  // Typing again takes "Saved" away, as the new text isn't stored yet.
  await expect.element(said).toHaveTextContent('')
  await userEvent.click(page.getByRole('button', { name: 'Save' }))
  await expect.element(field).toHaveFocus()
  expect(readWebKey()).toBe('newer')

  await userEvent.click(page.getByRole('button', { name: 'Clear' }))
  await expect.element(field).toHaveFocus()
  expect(readWebKey()).toBe('')
})
