/*
 * Selects text in real replies on a page that holds both toolbar and composer, and follows one
 * citation from the selection to a chip and a focused prompt.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Stage, show } from '#platform/page/stage.fixture.tsx'
import { VXComposer } from '../view/composer.tsx'
import { AssistantSelectionToolbar } from './assistant-selection-toolbar.tsx'

test('a passage of one reply goes into the prompt, unless it is too long', async () => {
  // The second reply has 2500 characters, enough to select more than the limit of 2000.
  const replies = { a: 'Short reply', b: 'long '.repeat(500) }
  show(Stage, {
    draw: () => (
      <>
        <div style={{ position: 'relative', width: '300px' }}>
          {Object.entries(replies).map(([id, text]) => (
            <p key={id} id={id} data-assistant-citation-source={id}>
              {text}
            </p>
          ))}
          <AssistantSelectionToolbar />
        </div>
        <VXComposer />
      </>
    ),
  })
  const textOf = (id: string) => document.getElementById(id)!.firstChild!
  const button = page.getByTestId('assistant-cite-btn')

  getSelection()!.setBaseAndExtent(textOf('b'), 0, textOf('b'), 2400)
  await expect.element(button).toHaveTextContent('Shorten selection')
  await expect.element(button).toBeDisabled()
  // The two ends lie in different replies, so the reading is null and the toolbar goes.
  getSelection()!.setBaseAndExtent(textOf('a'), 0, textOf('b'), 4)
  await expect.poll(() => button.query()).toBeNull()

  getSelection()!.setBaseAndExtent(textOf('a'), 0, textOf('a'), 5)
  // Both values are the lower bounds: the middle of "Short" lies left of 80px, and 40px above the
  // first line is less than 8px.
  await expect.element(page.getByRole('toolbar')).toHaveStyle({ left: '80px', top: '8px' })
  // Padding leaves the selection as it is, so only the resize observer can bring about the new
  // reading.
  document.getElementById('a')!.style.paddingTop = '100px'
  await expect.element(page.getByRole('toolbar')).not.toHaveStyle({ top: '8px' })
  await userEvent.click(button)
  await expect.element(page.getByTestId('composer-context-chip')).toHaveTextContent('“Short”')
  expect([getSelection()!.toString(), button.query()]).toEqual(['', null])
  await expect.element(page.getByRole('textbox', { name: 'Prompt input' })).toHaveFocus()
})
