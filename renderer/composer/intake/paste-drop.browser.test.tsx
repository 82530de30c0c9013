/*
 * Drives the mounted composer with files that are dropped, handed over, uploaded and pasted, and
 * looks at what it shows. The events are built by hand and dispatched at the text field, so they
 * pass through the composer's listeners on their way. Whether the composer claimed an event is
 * read from its prevented default, and what it did with the files from the attachments on the
 * page. Those are awaited or polled, because files are read asynchronously.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { show } from '#platform/page/stage.fixture.tsx'
import { handFilesToComposer } from '../../session/composer-bridge.ts'
import { VXComposer } from '../view/composer.tsx'

test('files dropped onto the composer or beside it go into the prompt, where one can write on', async () => {
  const { element } = show(VXComposer, {})
  const field = page.getByTestId('vx-composer-textarea')
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(new File(['x'], 'notes.txt'))
  // `dispatchEvent` returns false once a listener has prevented the default, so false here means
  // that the composer claimed the event.
  const drag = (type: string) =>
    field.element().dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }))
  const isLit = () => element.querySelector('[data-dragging]') !== null

  // Array items are evaluated from left to right, so each `isLit()` sees the state just after the
  // drag before it. The made-up `dragleave` has no `relatedTarget`, which counts as leaving the
  // composer.
  expect([drag('dragenter'), isLit(), drag('dragleave'), isLit()]).toEqual([false, true, true, false])
  expect([drag('dragover'), isLit(), drag('drop'), isLit()]).toEqual([false, true, false, false])
  await expect.element(page.getByTestId('composer-file-attachment')).toHaveTextContent('notes.txt1 B')
  await expect.element(field).toHaveFocus()

  // The way in for files dropped beside the composer. A count of two shows that they join the
  // earlier file instead of replacing it.
  handFilesToComposer([new File(['x'], 'more.txt')])
  await expect.poll(() => page.getByTestId('composer-file-attachment').elements().length).toBe(2)
})

test('documents can be attached where images can not', async () => {
  show(VXComposer, { attachDisabledReason: 'Text only.' })
  await expect.element(page.getByTestId('vx-attach-image-btn')).toBeEnabled()
  // Both come in one selection, so refusing the image must not cost the document.
  const files = [new File(['x'], 'notes.txt'), new File(['x'], 'shot.png', { type: 'image/png' })]
  await userEvent.upload(page.getByTestId('vx-attach-image-input'), files)
  await expect.element(page.getByTestId('composer-file-attachment')).toHaveTextContent('notes.txt1 B')
  await expect.element(page.getByTestId('vx-attachment-error')).toHaveTextContent('Text only.')
})

// Each clipboard also gets a PNG. The last column says whether that file wins: it does where the
// text is blank and the markup holds just a picture, or where there is a path and no markup.
test.each([
  ['cells of a spreadsheet', 'a\tb', '<table><tr><td>a<td>b</table>', false],
  ['a sentence of a letter', 'Dear Ruth', '<style>p { color: red }</style><p>Dear Ruth</p>', false],
  ['a picture of a web page', '', '<img src="https://example.org/roof.png" alt="Roof">', true],
  ['a picture of a letter', '\n', '<html><head><style>p {}</style></head><body><p><img src="a.png"></p></body>', true],
  ['a file', '/home/ada/roof.png', '', true],
])('%s is pasted as what it is, whatever stands beside it', (_, text, html, isFile) => {
  show(VXComposer, { editorEngine: 'textarea' })
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', text)
  clipboardData.setData('text/html', html)
  clipboardData.items.add(new File(['x'], 'image.png', { type: 'image/png' }))
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  page.getByTestId('vx-composer-textarea').element().dispatchEvent(paste)
  expect(paste.defaultPrevented).toBe(isFile)
})
