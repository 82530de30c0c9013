import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { show } from '#platform/page/stage.fixture.tsx'
import { VXComposer } from '../../composer.tsx'
import type { ComposerProps } from '../../model.ts'

const surface = () => page.getByRole('textbox')
const text = () => (surface().element() as HTMLTextAreaElement).value

async function open(props: ComposerProps = {}) {
  const shown = show(VXComposer, { editorEngine: 'rich', autoFocus: true, ...props })
  await expect.element(surface()).toHaveAttribute('data-vx-editor', 'rich')
  return shown
}

test('it takes over in the midst of a word', async () => {
  show(VXComposer, { editorEngine: 'rich', autoFocus: true })
  await userEvent.keyboard('One{Shift>}{Enter}{/Shift}Two{ArrowLeft>2/}')
  await expect.element(surface()).toHaveAttribute('data-vx-editor', 'rich')
  await userEvent.keyboard('x')
  expect(text()).toBe('One\nTxwo')
  await expect.element(surface()).toHaveFocus()
})
