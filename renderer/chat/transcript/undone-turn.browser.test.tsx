/*
 * Opens the app with a turn that was undone and checks the list of files left alone, in a real
 * browser because focus and layout matter. The first test walks through the list by keyboard until
 * no file is left; the second measures where a button lies beside a very long name.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { message } from '../../app/update/tell.fixture.ts'
import { find, open } from '../shell/app-view.fixture.tsx'

test('what may be the person’s own is named, and kept or shown in full by keys alone', async () => {
  const messages = [message('a', 'user', 'Format it'), message('b', 'assistant', 'Done')]
  // Five files, so that two are folded away, and two of the same name, which need their folder to
  // be told apart.
  const unclearFiles = ['/p/draft.md', '/p/a/index.ts', '/p/b/index.ts', '/p/c.ts', '/p/d.ts']
  open({
    conversationId: 'c',
    sidebarOpen: false,
    chatInfoOpen: false,
    messages,
    undone: { after: 'b', unclearFiles, keptFiles: [] },
    leftByUndo: { conversationId: 'c', files: ['/p/e.ts'], commands: [] },
  })
  // The entry that unfolds the rest has no title, so it isn't counted as a name.
  const names = () => [...find('app-undone-turn')!.querySelectorAll('li[title]')].map(({ textContent }) => textContent)
  const focused = () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent
  await expect.poll(names).toEqual(['draft.md', 'a/index.ts', 'b/index.ts'])
  expect(find('app-undone-turn')!.textContent).toMatch(/^Turn undone, except what may be yours:.*and 2 more/)
  // Nothing that undoes them comes to lie where a name was.
  const placeOf = (part: string) => find('app-undone-turn')!.querySelector(part)!.getBoundingClientRect()
  expect(placeOf('div').bottom).toBeLessThanOrEqual(placeOf('ul').top)

  find('app-undone-turn')!.querySelector('button')!.focus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(focused).toBe('Keep a/index.ts as it is')
  // With draft.md kept, c.ts moves up into the three places shown.
  expect(names()).toEqual(['a/index.ts', 'b/index.ts', 'c.ts'])
  // Two tabs pass the buttons of b/index.ts and c.ts, the third reaches "and 1 more". Unfolding
  // moves the focus to the first name that was hidden.
  await userEvent.keyboard('{Tab}{Tab}{Tab}{Enter}')
  await expect.poll(focused).toBe('Keep d.ts as it is')
  // d.ts is last, so the focus goes backwards from here: c.ts, b/index.ts, a/index.ts, and then to
  // the button that remains.
  await userEvent.keyboard('{Enter}{Enter}{Enter}{Enter}')
  await expect.poll(focused).toBe('Put back')
  expect(find('app-undone-turn')!.textContent).toBe('Turn undonePut backNot undone: e.ts')
})

test('one can keep a file as it is, however long its name', () => {
  // The name is over 400 characters long, with the button still expected inside the window.
  const unclearFiles = [`/p/${'long-'.repeat(80)}name.md`]
  open({ messages: [message('a', 'user', 'Format it')], undone: { after: 'a', unclearFiles, keptFiles: [] } })
  expect(find('app-undone-turn')!.querySelector('li button')!.getBoundingClientRect().right).toBeLessThan(innerWidth)
})
