/*
 * Checks the panel's update functions without drawing anything, and the path patterns that tell
 * tests from other files. Messages are fed in one after another, and the resulting model and the
 * events for the parent are compared.
 */
import { expect, test } from 'vitest'
import { update } from '#platform/page/testing.ts'
import type { DiffFile } from '../../session/workspace.ts'
import { DiffPanel } from './diff-panel.tsx'
import { isTestPath } from './file-purpose.ts'
import { type DiffPanelShape, Msg } from './shape.ts'

type Model = DiffPanelShape['model']

const file = (path: string, ...lines: string[]): DiffFile => ({
  path,
  status: 'modified',
  additions: 1,
  deletions: 0,
  patch: ['@@ -1,2 +1,2 @@', ...lines].join('\n'),
})
/**
 * Searching for one finds three lines here: one in a.ts and two in a.test.ts, where +none counts
 * because it contains the word. The second file goes away when tests are hidden.
 */
const files = [file('a.ts', ' one', '+two'), file('a.test.ts', ' One more', '+none')]

/** What one message after another makes of the panel, and what it tells its parent. */
function tell(
  messages: readonly ReturnType<(typeof Msg)[keyof typeof Msg]>[],
  model = DiffPanel.definition.init({ files }),
) {
  const events: object[] = []
  for (const message of messages) {
    // The clock stands at 36, which is 10 in base 36, hence the id drc_1_10 below.
    const step = update(DiffPanel, model, message, { files }, { now: 36 })
    model = step.model
    // A step can ask for other things too, such as focus, and those are dropped here.
    events.push(...step.asked.flatMap((asked) => ('event' in asked ? [asked.event] : [])))
  }
  return { model, events }
}

const click = (lineNum: number, snippet: string, shift = false, side: 'old' | 'new' = 'new') =>
  Msg.ClickedDiffLine({ path: 'a.ts', lineNum, side, shift, snippet })

test('a comment covers the lines that were clicked with Shift, on one side', () => {
  const written = [click(12, ' b'), click(10, ' a', true), Msg.UpdatedDraftText({ value: ' Why? ' })]
  // The second submission finds no draft, so one event is expected and not two.
  const { model, events } = tell([...written, Msg.SubmittedDraft(), Msg.SubmittedDraft()])
  const comment = { id: 'drc_1_10', path: 'a.ts', startLine: 10, endLine: 12, side: 'new', comment: 'Why?' }
  expect(events).toEqual([{ _tag: 'AddedReviewComment', chip: { ...comment, codeSnippet: 'b\n a' } }])
  expect(model).toMatchObject({ draftComment: null, savedComments: [comment] })

  expect(tell([...written, click(3, '-c', true, 'old')]).model.draftComment).toMatchObject({ startLine: 3, text: '' })
  expect(tell([...written, Msg.SelectedSource({ source: 'turn' })]).model.draftComment).toBeNull()
  expect(tell([click(1, ' a'), Msg.UpdatedDraftText({ value: ' ' }), Msg.SubmittedDraft()]).events).toEqual([])
})

test('the search goes round, through the files that are shown', () => {
  const search = [Msg.OpenedFind(), Msg.UpdatedFindQuery({ value: ' ONE ' })]
  const step = (delta: number) => Msg.SteppedFind({ delta })
  const at = (...messages: Parameters<typeof tell>[0]) => tell([...search, ...messages]).model.activeMatchIdx
  // With three matches, one step back from 0 gives (0 - 1 + 3) % 3 = 2, and three steps forward
  // lead back to 0.
  expect([at(), at(step(1)), at(step(-1)), at(step(1), step(1), step(1))]).toEqual([0, 1, 2, 0])
  expect(at(Msg.ToggledHideTests(), step(1))).toBe(0)
  expect(tell([...search, Msg.ClosedFind()]).model).toMatchObject({
    findOpen: false,
    findQuery: '',
  } satisfies Partial<Model>)
})

test('tests are known by the habits of many languages', () => {
  const tests = ['src/__tests__/a.ts', 'Test\\a.c', 'a.Spec.tsx', 'x_test.go', 'lib/test_x.py', 'FooTests.swift']
  const others = ['latest/a.ts', 'contest.ts', 'test_x.rb', 'footests.swift', 'src/testing.ts']
  // The negative examples come first, so one that is wrongly matched would show up at the head of
  // the list.
  expect([...others, ...tests].filter(isTestPath)).toEqual(tests)
})
