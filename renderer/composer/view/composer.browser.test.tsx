/*
 * Drives the mounted composer in a browser with keys, pastes and input method events, then checks
 * the text, the chips and what was submitted. The first group runs once for each editor engine,
 * through helpers that find the field by its test id and so fit both. The tests after it cover
 * kept drafts, the measuring of PDFs and text typed before the page was ready. Where a result may
 * take time it is polled; a plain expect demands it at once.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { play, Stage, show } from '#platform/page/stage.fixture.tsx'
import type { JsonRecord } from '#shared/json/fields.ts'
import { hostGlobals } from '../../host-bridge/host-globals.ts'
import { prefillComposer, returnSubmittedDraft } from '../../session/composer-bridge.ts'
import { commit, compose, pressForMethod } from '../input-method.fixture.ts'
import { VXComposer } from './composer.tsx'

const field = () => page.getByTestId('vx-composer-textarea')
/**
 * Null means that there is no field, an empty string that the field is empty. The test with the
 * settings relies on the difference.
 */
const text = () => (field().query() as HTMLTextAreaElement | null)?.value ?? null

/**
 * A scripted paste event inserts nothing by itself, so whatever appears afterwards was put there
 * by the composer.
 */
function paste(data: Record<string, string | File>) {
  const clipboardData = new DataTransfer()
  for (const [type, value] of Object.entries(data)) {
    // Strings are stored under their key as the type. For a File the key is not used, as it brings
    // its own name and type.
    if (typeof value === 'string') clipboardData.setData(type, value)
    else clipboardData.items.add(value)
  }
  // It has to bubble to reach handlers around the field, and to be cancelable for preventDefault
  // to have an effect.
  field()
    .element()
    .dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
}

describe.each(['textarea', 'rich'] as const)('in the %s editor', (editorEngine) => {
  // Waits until the chosen editor stands in the field, or the first keys could go elsewhere. The
  // given props come last and can replace the defaults.
  async function open(props: Parameters<typeof VXComposer>[0] = {}) {
    const shown = show(VXComposer, { editorEngine, autoFocus: true, ...props })
    await expect.element(field()).toHaveAttribute('data-vx-editor', editorEngine)
    return shown
  }

  test('Enter sends, Shift+Enter breaks the line, and a refused prompt comes back', async () => {
    const onSubmitted = vi.fn()
    await open({ onSubmitted })
    await userEvent.keyboard('One{Shift>}{Enter}{/Shift}Two{Enter}')
    expect(onSubmitted).toHaveBeenCalledExactlyOnceWith({ prompt: 'One\nTwo', attachments: [] })
    expect(text()).toBe('')
    // Stands for the refusal: the submitted prompt returns to the field that was emptied.
    returnSubmittedDraft()
    await expect.poll(text).toBe('One\nTwo')
    // With true the text is added after a space instead of replacing the prompt.
    prefillComposer('Three', true)
    await expect.poll(text).toBe('One\nTwo Three')
    // The click takes the focus to the button. "Four" arrives only if the focus is back in the
    // field after sending.
    await userEvent.click(page.getByTestId('vx-send-btn'))
    await userEvent.keyboard('Four')
    expect(text()).toBe('Four')
  })

  test('an input method has its keys for itself, and its text arrives once', async () => {
    const onSubmitted = vi.fn()
    await open({ onSubmitted, models: [{ id: 'm', label: '日本', provider: 'P' }] })
    // Four steps left from the end of six characters put the caret right after "Go".
    await userEvent.keyboard('Go now{ArrowLeft>4/}')
    await compose('に', 'にほん', '日本')
    await pressForMethod('Enter')
    await commit('日本')
    expect(text()).toBe('Go日本 now')

    await userEvent.keyboard('{End} @')
    await expect.element(page.getByTestId('composer-mention-popover')).toBeVisible()
    await compose('日')
    // The popover is open, yet these keys belong to the input method: they must neither move the
    // choice, nor pick, nor send.
    for (const key of ['ArrowDown', 'Tab', 'Enter']) await pressForMethod(key)
    await commit('日')
    expect([text(), onSubmitted.mock.calls]).toEqual(['Go日本 now @日', []])
    // Escape closes the popover first; otherwise Enter would pick from it instead of sending.
    await userEvent.keyboard('{Escape}{Enter}')
    expect(onSubmitted).toHaveBeenCalledExactlyOnceWith({ prompt: 'Go日本 now @日', attachments: [] })
  })

  test('pastes are cleaned, can be undone, and become files when they are long', async () => {
    await open()
    // The caret ends up between the two spaces, so the pasted code has one on each side.
    await userEvent.keyboard('Run  now{ArrowLeft>4/}')
    // The zero-width space is dropped and counted in the notice. The result is set in backticks,
    // as the editor data says that it is code.
    paste({ 'text/plain': 'go\u200b()', 'vscode-editor-data': '{"mode":"go"}' })
    await expect.poll(text).toBe('Run `go()` now')
    await expect
      .element(page.getByTestId('composer-paste-notice'))
      .toHaveTextContent('Stripped 1 hidden/invisible character from paste')
    // A single undo takes back the whole paste, with its cleaning and its backticks.
    await userEvent.keyboard('{Control>}z{/Control}')
    expect(text()).toBe('Run  now')

    // 40,000 characters of one byte each are 39.06 KB, shown as 39.
    paste({ 'text/plain': 'x'.repeat(40_000) })
    await expect.element(page.getByTestId('composer-file-attachment')).toHaveTextContent('pasted-text-1.txt39 KB')
    paste({ 'text/plain': 'y'.repeat(40_000) })
    await expect
      .element(page.getByTestId('composer-file-attachment').nth(1))
      .toHaveTextContent('pasted-text-2.txt39 KB · only its beginning is read')
    paste({ 'image/heic': new File(['no image'], 'shot.heic', { type: 'image/heic' }) })
    await expect
      .element(page.getByTestId('vx-attachment-error'))
      .toHaveTextContent('Could not decode "shot.heic". Try PNG, JPEG, WebP, or GIF.')
    // The two long pastes and the broken image have left the text alone.
    expect(text()).toBe('Run  now')
  })

  test('suggestions are walked through and picked with the keyboard', async () => {
    const model = (label: string) => ({ id: label, label, provider: 'P' })
    const { element } = await open({ models: [model('One'), model('Two')] })
    await userEvent.keyboard('Ask @model')
    const popover = page.getByTestId('composer-mention-popover')
    await expect.element(popover).toBeVisible()
    await userEvent.keyboard('{ArrowDown}{Enter} this')
    await expect.element(page.getByTestId('composer-context-chip')).toHaveTextContent('@Two')
    // The rich editor keeps the chip within the text, followed by a space. The textarea takes the
    // typed reference out and shows the chip outside. Both have two spaces because " this" brings
    // its own.
    expect(text()).toBe(editorEngine === 'rich' ? 'Ask @Two  this' : 'Ask  this')
    expect(element.contains(document.activeElement)).toBe(true)
  })
})

test('what is written is there again after the settings, for the same person', async () => {
  // The scene serves as the draft key. In "settings" no composer is drawn, which makes the text
  // null.
  const { send } = show(Stage, {
    draw: (scene) => scene !== 'settings' && <VXComposer draftKey={scene} autoFocus />,
  })
  await userEvent.keyboard('Draft')
  for (const [scene, expected] of [
    ['settings', null],
    ['', 'Draft'],
    ['settings', null],
    ['another person', ''],
  ]) {
    send(play(scene ?? ''))
    await expect.poll(text).toBe(expected)
  }
})

test('the chip of a PDF tells what is read of it, and sending waits for no answer', async () => {
  // Collects the resolvers, so that the test decides when, and if, a measurement is answered.
  const answers: Array<(answer: { ok: boolean } & JsonRecord) => void> = []
  hostGlobals.__vxIdeBridge = { platform: 'desktop', invokeIde: () => new Promise((answer) => answers.push(answer)) }
  // The bridge is global and would otherwise still be there for later tests.
  onTestFinished(() => {
    hostGlobals.__vxIdeBridge = undefined
  })
  const onSubmitted = vi.fn()
  show(VXComposer, { editorEngine: 'textarea', autoFocus: true, onSubmitted })
  await expect.element(field()).toHaveFocus()
  const chip = (name: string) => page.getByTestId('composer-file-attachment').filter({ hasText: name })
  for (const name of ['locked.pdf', 'long.pdf', 'silent.pdf']) {
    // "%PDF" is four bytes long, hence "4 B" until the number of pages is known.
    paste({ file: new File(['%PDF'], name) })
    await expect.element(chip(name)).toHaveTextContent(`${name}4 B`)
  }
  answers[0]?.({ ok: false, error: 'It has a password.', errorTag: 'DesktopIpcError' })
  await expect.element(chip('locked.pdf')).toHaveTextContent("locked.pdf4 B · won't be read")
  // The files are measured one at a time: the second request goes out after the first was
  // answered, even with a failure.
  await expect.poll(() => answers.length).toBe(2)
  answers[1]?.({ ok: true, pageCount: 80, extractedChars: 60_000, truncated: true })
  await expect.element(chip('long.pdf')).toHaveTextContent('long.pdf80 pages · 4 B · only its beginning is read')
  await userEvent.keyboard('{Enter}')
  // The third file was never answered, and Enter sent it all the same, without any text in the
  // prompt. The empty object matches whatever the first one holds.
  expect(onSubmitted.mock.lastCall?.[0].fileAttachments).toMatchObject([{}, { pageCount: 80 }, { name: 'silent.pdf' }])
})

test('what was typed while the page was loading is in the prompt before the next key', () => {
  const early = document.body.appendChild(document.createElement('textarea'))
  Object.assign(early, { className: 'vx-early-text', value: 'Hel' })
  show(VXComposer, { autoFocus: true })
  // Goes to whatever has the focus, with no wait after mounting. "Hello" thus shows that the focus
  // and the caret behind "Hel" were taken over in the same step.
  document.execCommand('insertText', false, 'lo')
  expect([text(), early.isConnected]).toEqual(['Hello', false])
})
