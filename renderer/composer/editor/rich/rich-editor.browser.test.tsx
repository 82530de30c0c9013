/*
 * Drives the whole composer in a real browser with keystrokes, composed input and paste events,
 * and mostly checks the prompt that the surface gives as its `value`. That property exists on the
 * first plain field and on the rich editor alike, so the same helpers read both. Nearly all tests
 * wait for the rich editor before they type; the first one holds its loading back to watch the
 * change itself.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { play, Stage, show } from '#platform/page/stage.fixture.tsx'
import { prefillComposer, returnSubmittedDraft } from '../../../session/composer-bridge.ts'
import type { OpenDraft } from '../../../session/drafts.ts'
import { commit, compose } from '../../input-method.fixture.ts'
import { VXComposer } from '../../view/composer.tsx'

const surface = () => page.getByRole('textbox', { name: 'Prompt input' })
const text = () => (surface().element() as HTMLTextAreaElement).value
/**
 * Assigning runs the setter that the rich editor defines on its surface, which replaces the text
 * by a transaction.
 */
const fill = (prompt: string) => Object.assign(surface().element(), { value: prompt })
const isOpen = () => expect.element(surface()).toHaveAttribute('data-vx-editor', 'rich')

async function open(props: Parameters<typeof VXComposer>[0] = {}) {
  show(VXComposer, { autoFocus: true, ...props })
  await isOpen()
}

/** A jump to the start, right after the focus came, is taken for the browser's own and undone. */
const pressControlHome = async () => {
  await new Promise((resolve) => setTimeout(resolve, 200))
  await userEvent.keyboard('{Control>}{Home}{/Control}')
}

test('it takes over where one is writing, but not from an input method', async () => {
  // The stub keeps the callback without running it, so the plain field stays until the test itself
  // schedules the load.
  const whenIdle = vi.spyOn(window, 'requestIdleCallback').mockReturnValue(0)
  show(VXComposer, { autoFocus: true })
  const field = surface().element() as HTMLTextAreaElement
  document.execCommand('insertText', false, 'One\nTwo')
  // Selects the 'w' of 'Two', which the composed sign replaces. The caret behind that sign must
  // survive the change of editor, or the 'x' below lands elsewhere.
  field.setSelectionRange(5, 6)
  await compose('に')
  // Only now the page has time to load it.
  const [[load]] = whenIdle.mock.calls as [[IdleRequestCallback]]
  whenIdle.mockRestore()
  requestIdleCallback(load)
  // The import makes sure that the module is there, and the wait gives a swap time to happen, so
  // the next check would catch one that came during the composition.
  await import('./open-rich-editor.ts')
  await new Promise((resolve) => requestIdleCallback(() => setTimeout(resolve, 100)))
  expect(field.isConnected).toBe(true)
  await commit('二')
  await isOpen()
  await userEvent.keyboard('x')
  expect(text()).toBe('One\nT二xo')
})

test('markdown is shown as what it means while it is typed', async () => {
  await open()
  const shiftEnter = '{Shift>}{Enter}{/Shift}'
  // Shift+Enter, because a plain Enter outside code would send the prompt. Of the two at the end,
  // the first begins an empty item and the second leaves the list.
  await userEvent.keyboard(`# Plan${shiftEnter}- one${shiftEnter}two${shiftEnter}${shiftEnter}`)
  await userEvent.keyboard('```ts let a{Enter}```{Enter}**Go** on')
  expect(text()).toBe('# Plan\n\n* one\n* two\n\n```ts\nlet a\n```\n**Go** on')
  const shown = [...surface().element().querySelectorAll('h1, li, pre span, .vx-typed-emphasis-bold')]
  expect(shown.map(({ textContent }) => textContent)).toEqual(['Plan', 'one', 'two', 'let', 'Go'])

  fill('')
  // Here a new line completes the opening fence instead of a space, and within the code '- ' and
  // '# ' must stay as typed.
  await userEvent.keyboard(['```yaml', '- a: 1', '# note', '```', 'Go'].join(shiftEnter))
  expect(text()).toBe('```yaml\n- a: 1\n# note\n```\nGo')

  // What was pasted ends as it did.
  fill('```\nlet a\n```')
  await userEvent.keyboard(`${shiftEnter}Go`)
  expect(text()).toBe('```\nlet a\n```\nGo')
})

// Splitting an item already gives the next one its sign, so a typed '2. ' or '- ' must not appear
// twice. '3. ' isn't the number due after 1 and stays as text.
test.each([
  ['1. a{Enter}2. b', '1. a\n2. b'],
  ['- a{Enter}- b', '* a\n* b'],
  ['1. a{Enter}3. October', '1. a\n2. 3. October'],
])('in a list, %s gets each sign once', async (keys, expected) => {
  await open()
  await userEvent.keyboard(keys.replace('{Enter}', '{Shift>}{Enter}{/Shift}'))
  expect(text()).toBe(expected)
})

test('a chip in the text and the one above it go together', async () => {
  await open({ models: [{ id: 'm', label: 'One', provider: 'P' }] })
  const chips = () => page.getByTestId('composer-context-chip').elements().length
  const shows = (shown: string, count: number) => expect.poll(() => [text(), chips()]).toEqual([shown, count])
  const mention = async () => {
    await userEvent.keyboard('@one')
    await expect.element(page.getByTestId('composer-mention-popover')).toBeVisible()
    await userEvent.keyboard('{Enter}')
    await expect.poll(chips).toBe(1)
  }
  await mention()
  // The first stroke takes the space, the second selects the chip.
  await userEvent.keyboard('{Backspace}{Backspace}')
  await shows('@One', 1)
  expect(page.getByRole('listbox').query()).toBeNull()
  await userEvent.keyboard('{Backspace}')
  await shows('', 0)
  // The space comes back only when the strokes were quick.
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(() => [text().trim(), chips()]).toEqual(['@One', 1])

  fill('')
  await mention()
  prefillComposer('now', true)
  await expect.poll(text).toBe('@One now')
  await userEvent.click(page.getByTestId('composer-context-chip').getByRole('button'))
  await shows(' now', 0)
  // The removal is an undo step of its own, so one stroke brings back the chip and leaves ' now'
  // in place.
  await userEvent.keyboard('{Control>}z{/Control}')
  await shows('@One now', 1)
  // What was written before is taken back in its own place.
  for (let steps = 0; text() && steps < 20; steps++) {
    expect('@One now @one').toContain(text())
    await userEvent.keyboard('{Control>}z{/Control}')
  }
  await shows('', 0)

  // Behind it, three backticks begin nothing.
  await mention()
  // The chip is read as a sign before the backticks, so the line doesn't begin with them and only
  // a new line comes of it.
  await userEvent.keyboard('{Backspace}```{Shift>}{Enter}{/Shift}')
  await shows('@One```\n', 1)
})

test('a mention in a prompt that comes back is a chip again', async () => {
  await open({ models: [{ id: 'm', label: 'One', provider: 'P' }] })
  await userEvent.keyboard('Ask @one')
  await expect.element(page.getByTestId('composer-mention-popover')).toBeVisible()
  await userEvent.keyboard('{Enter}, now{Enter}')
  await expect.poll(text).toBe('')
  returnSubmittedDraft()
  await expect.poll(text).toBe('Ask @One , now')
  // The click finds its button only if the name is a chip again. The spaces on both sides of it
  // stay.
  await userEvent.click(page.getByTestId('composer-context-chip').getByRole('button'))
  await expect.poll(text).toBe('Ask  , now')
})

test('one can write before, behind and over a chip that begins the text', async () => {
  await open({ models: [{ id: 'm', label: 'One', provider: 'P' }] })
  await userEvent.keyboard('@one')
  await expect.element(page.getByTestId('composer-mention-popover')).toBeVisible()
  await userEvent.keyboard('{Enter}')
  await expect.poll(text).toBe('@One ')
  await compose('ㅎ', '한')
  await commit('한')
  await userEvent.keyboard('{Home}{End}b{Home}a')
  expect(text()).toBe('a@One 한b')

  // Delete takes the 'a' written before the chip. The range selected next covers the chip too, and
  // composing has to replace all of it.
  await userEvent.keyboard('{Home}{Delete}{End}{Shift>}{Home}{/Shift}')
  await compose('n', 'ni')
  await commit('你')
  expect(text()).toBe('你')
})

/**
 * For a scripted event the browser pastes nothing itself, so whatever appears was put there by the
 * editor.
 */
function paste(data: Readonly<Record<string, string>>) {
  const clipboardData = new DataTransfer()
  for (const [type, value] of Object.entries(data)) clipboardData.setData(type, value)
  surface()
    .element()
    .dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
}
const copiedCode = (text: string) => ({ 'text/plain': text, 'text/html': `<pre>${text}</pre>` })

test('copied code keeps its lines and addresses, in a sentence and in code', async () => {
  await open()
  await userEvent.keyboard('Run this: ')
  paste(copiedCode('# Fetch\ncurl https://a.b\nls'))
  await userEvent.keyboard('!')
  expect(text()).toBe('Run this: # Fetch\ncurl https://a.b\nls!')

  fill('')
  paste(copiedCode('curl https://a.b\nls'))
  expect(text()).toBe('```\ncurl https://a.b\nls\n```')
  await pressControlHome()
  // In code the text goes in as it is: no second fence, and the copied line end stays.
  paste(copiedCode('wget https://c.d\n'))
  expect(text()).toBe('```\nwget https://c.d\ncurl https://a.b\nls\n```')
})

test('Backspace at its start makes text of a heading, of code and of an item', async () => {
  await open()
  await userEvent.keyboard('```ts {Backspace}a')
  expect(text()).toBe('a')
  fill('')
  await userEvent.keyboard('# {ArrowRight}{Backspace}a')
  expect(text()).toBe('a')
  fill('')
  await userEvent.keyboard('```ts a{Enter}b')
  await pressControlHome()
  await userEvent.keyboard('{Backspace}c')
  expect(text()).toBe('ca\nb')
  fill('')
  await userEvent.keyboard('- a{Home}{Control>}{Backspace}{/Control}b')
  expect(text()).toBe('ba')
})

test('keys that mean nothing in the text are left to the page', async () => {
  const hear = vi.fn(({ key, defaultPrevented }: KeyboardEvent) => [key, defaultPrevented])
  window.addEventListener('keydown', hear)
  await open()
  // The first Ctrl+B comes with a bare caret and is left to the page; the second finds 'a'
  // selected and makes it bold.
  await userEvent.keyboard('a{Escape}{Control>}b{/Control}{Shift>}{ArrowLeft}{/Shift}{Control>}b{/Control}')
  window.removeEventListener('keydown', hear)
  const heard = hear.mock.results.map(({ value }) => value)
  expect(heard.filter(([key]) => key.length === 1 || key === 'Escape')).toEqual([
    ['a', false],
    ['Escape', false],
    ['b', false],
    ['b', true],
  ])
  expect(text()).toBe('**a**')
})

test('a long block has its colours too, without being cut at each word', async () => {
  await open()
  const words = (kind: string) => {
    const ranges = [...(CSS.highlights.get(`vx-${kind}`) ?? [])]
    return ranges.map((range) => String(range))
  }
  fill(`!${'echo "b"; '.repeat(1000)}`)
  await expect.poll(() => words('syn-keyword').length).toBe(1000)
  expect([words('syn-keyword')[999], words('syn-string')[999]]).toEqual(['echo', '"b"'])
  // The colours are ranges in `CSS.highlights`, so the paragraph needs no spans around its words.
  expect(surface().element().querySelector('p span')).toBeNull()
  const paragraph = surface().element().querySelector('p')!
  paragraph.style.setProperty('--vx-code-5', 'rgb(1, 2, 3)')
  expect(getComputedStyle(paragraph, '::highlight(vx-syn-keyword)').color).toBe('rgb(1, 2, 3)')
  fill('short')
  await expect.poll(() => words('syn-keyword')).toEqual([])
})

test('a click beside the text goes on at its end', async () => {
  await open()
  await userEvent.keyboard('One{Home}')
  const beside = surface().element().closest('.vx-composer-main')!
  // Sent to the surroundings themselves, since a press with another target is ignored.
  beside.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }))
  await userEvent.keyboard('!')
  expect(text()).toBe('One!')
})

test('each conversation has its own caret, and its own steps to undo', async () => {
  // Holds each draft as the composer reports it and hands it back as `begun` when its conversation
  // returns. A report under another `chatGen` is dropped.
  const drafts = new Map<string, OpenDraft>()
  const { send } = show(Stage, {
    draw: (scene) => {
      const [sessionId = '', gen] = (scene || 'a 0').split(' ')
      return (
        <VXComposer
          autoFocus
          sessionId={sessionId}
          chatGen={Number(gen)}
          begun={drafts.get(sessionId)}
          onChangedDraft={({ draft, chatGen }) => chatGen === Number(gen) && drafts.set(sessionId, draft)}
        />
      )
    },
  })
  await isOpen()
  // On a busy machine each letter is a step of its own.
  const undoAll = '{Control>}z{/Control}'.repeat(9)
  const go = async (scene: string, expected: string) => {
    send(play(scene))
    await expect.poll(text).toBe(expected)
  }
  await userEvent.keyboard('For a{ArrowLeft}')
  await go('b 1', '')
  await userEvent.keyboard('For b')
  await go('a 2', 'For a')
  // The 'n ' lands before the 'a', where the caret was left. Seven characters were typed here in
  // all, so nine undos reach the beginning.
  await userEvent.keyboard(`n ${undoAll}`)
  expect(text()).toBe('')
  await userEvent.keyboard('{Control>}y{/Control}'.repeat(9))
  expect(text()).toBe('For n a')
  await go('b 3', 'For b')
  // Nine are more than the five characters of 'For b', and none of them may lead into the text of
  // the other conversation.
  await userEvent.keyboard(undoAll)
  expect(text()).toBe('')
})
