/*
 * Runs the panel in a real browser and goes through one session with it: comment on a line, copy a
 * line, then search. The steps build on each other, since the page is shown once and keeps its
 * state.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { component } from '#platform/page/index.ts'
import { show } from '#platform/page/stage.fixture.tsx'
import type { DiffReviewComment } from '../../session/diff-comments.ts'
import type { DiffFile } from '../../session/workspace.ts'
import '../../ui/kit.css'
import { DiffPanel } from './diff-panel.tsx'

const files: readonly DiffFile[] = [
  { path: 'a.ts', status: 'modified', additions: 2, deletions: 1, patch: '@@ -1,2 +1,3 @@\n one\n-two\n+2\n+three' },
]
const find = (testId: string) => document.querySelector<HTMLElement>(`[data-testid="${testId}"]`)
/**
 * Counts the lines of the patch without its hunk header: 0 is one, 1 is -two, 2 is +2 and 3 is
 * +three.
 */
const line = (index: number) => document.querySelectorAll('[data-testid="diff-line-selectable"]')[index]!

test('a change is searched and commented on without leaving the keyboard', async () => {
  const added: DiffReviewComment[] = []
  const Page = component<{ props: {}; model: {}; messages: {}; events: {} }>('Page', {
    init: () => ({}),
    update: {},
    view: () => (
      <>
        <input data-testid="elsewhere" />
        <DiffPanel files={files} onAddedReviewComment={({ chip }) => added.push(chip)} />
      </>
    ),
  })
  show(Page, {})
  await userEvent.click(line(1))
  await userEvent.keyboard('{Shift>}')
  await userEvent.click(line(2))
  await userEvent.keyboard('{/Shift}Why?{Control>}{Enter}{/Control}')
  // The Shift click went from the old side to the new one, so the draft began afresh there instead
  // of growing.
  expect(added).toMatchObject([{ startLine: 2, endLine: 2, side: 'new', codeSnippet: '+2', comment: 'Why?' }])
  expect(find('diff-comment-annotation')!.previousElementSibling).toBe(line(2))

  getSelection()!.selectAllChildren(line(0)) // as when it was dragged over, to copy it
  line(0).dispatchEvent(new MouseEvent('click', { bubbles: true }))
  expect(find('diff-comment-draft')).toBeNull()

  find('elsewhere')!.focus()
  await userEvent.keyboard('{Control>}f{/Control}')
  expect(find('diff-find-bar')).toBeNull()
  find('elsewhere')!.blur()
  await userEvent.keyboard('{Control>}f{/Control}t{Enter}')
  expect([find('diff-find-count')!.textContent, line(3).matches('[data-active-match]')]).toEqual(['2 / 2', true])
  await userEvent.keyboard('{Escape}')
  expect(find('diff-find-bar')).toBeNull()
})
