/*
 * Sends messages to the page's program with tell and checks both halves of a step: the model that
 * follows and the commands asked for. The cases go through the preview of a file (its changes, its
 * whole text, a link to it) and through the panes that share the right side with the panel.
 */
import { expect, test } from 'vitest'
import type { AppModel } from '../model/app-model.ts'
import { AppMsg } from '../model/messages.ts'
import { signedIn, tell } from './tell.fixture.ts'

const changed = { path: 'src/a.ts', additions: 2, deletions: 1, patch: null }
const model: AppModel = { ...signedIn, conversationId: 'c', chatInfoDiffFiles: [changed] }
const choose = (path: string) => AppMsg.ChatInfoSelectedFile({ path, name: path, source: 'diff' })
/**
 * Leaving out patch stands for a file whose changes the host couldn't give; content null for one
 * where only the changes came.
 */
const loaded = (path: string, content: string | null, patch?: string) =>
  AppMsg.ChatInfoFilePreviewLoaded({ path, ok: true, content, truncated: false, error: null, patch })

test('a changed file opens with its changes, and is read once when somebody wants to see it whole', () => {
  const chosen = tell(model, choose('src/a.ts'))
  expect(chosen.asked).toEqual([['LoadAppChatInfoFile', { path: 'src/a.ts', mode: 'diff', hasChanges: true }]])
  // Whole text without a patch has no changes to show, so the preview turns from diff to file by
  // itself.
  expect(tell(chosen.model, loaded('src/a.ts', 'text')).model.chatInfoPreview).toMatchObject({ mode: 'file' })
  const opened = tell(chosen.model, loaded('src/a.ts', null, '@@ -1 +1 @@'))
  expect(opened.model.chatInfoPreview).toMatchObject({ mode: 'diff', loading: false, patch: '@@ -1 +1 @@' })

  const changes = AppMsg.ChatInfoDiffLoaded({ branch: null, files: [{ ...changed, additions: 3 }] })
  // The count rises from 2 to 3 at once, while the old patch stays visible until the same load
  // that opened the file answers again.
  const grown = tell(opened.model, changes)
  expect(grown.model.chatInfoPreview).toMatchObject({ additions: 3, patch: '@@ -1 +1 @@' })
  expect(grown.asked).toEqual(chosen.asked)

  const whole = tell(opened.model, AppMsg.ChatInfoSwitchedPreviewMode({ mode: 'file' }))
  expect(whole.asked).toEqual([['LoadAppChatInfoFile', { path: 'src/a.ts', mode: 'file', hasChanges: false }]])
  // An answer for another path is dropped, and the very same model comes back.
  expect(tell(whole.model, loaded('b.ts', 'other')).model).toBe(whole.model)
  const read = tell(whole.model, loaded('src/a.ts', 'text')).model
  expect(read.chatInfoPreview).toMatchObject({ loading: false, content: 'text' })
  const back = tell(read, AppMsg.ChatInfoSwitchedPreviewMode({ mode: 'diff' })).model
  // The text was kept while the changes were shown, so nothing is read again.
  expect(tell(back, AppMsg.ChatInfoSwitchedPreviewMode({ mode: 'file' })).asked).toEqual([])

  expect(tell(read, choose('src/a.ts')).model.chatInfoPreview).toBeNull()
  expect(tell(read, AppMsg.StartedNewConversation()).model.chatInfoPreview).toBeNull()
})

test('a link to a file opens it in the panel, wherever that was hidden, and never closes it', () => {
  const follow = (path: string) => AppMsg.ChatInfoSelectedFile({ path, name: 'a.ts', source: 'message', isLink: true })
  const hidden: AppModel = { ...model, chatInfoOpen: false, focusMode: true, rightPaneMode: 'approvals' }
  const opened = tell(hidden, follow('/p/src/a.ts'))
  expect(opened.model).toMatchObject({ chatInfoOpen: true, focusMode: false, rightPaneMode: 'closed' })
  expect(opened.asked).toEqual([['LoadAppChatInfoFile', { path: 'src/a.ts', mode: 'file', hasChanges: true }]])
  // The link now names the path relative to the folder, yet it is the same file. Where a second
  // press on a row would close it, a second link loads it anew.
  const again = tell(tell(opened.model, loaded('src/a.ts', 'text')).model, follow('src/a.ts'))
  expect(again.asked).toEqual(opened.asked)
  expect(again.model.chatInfoPreview).toMatchObject({ path: 'src/a.ts', loading: true })
  const narrow = { desktop: true, narrow: () => true }
  expect(tell({ ...hidden, focusMode: false, sidebarOpen: true }, follow('a'), narrow).model.sidebarOpen).toBe(false)
})

test.each([
  ['approvals', AppMsg.ToggledApprovalsDrawer()],
  ['surgery_studio', AppMsg.ToggledViz({ pane: 'surgery_studio' })],
] as const)('the pane of %s opens from any screen, and closes where it is seen', (pane, toggle) => {
  const opened = tell({ ...model, activeView: 'mesh' }, toggle).model
  expect(opened).toMatchObject({ activeView: 'chat', rightPaneMode: pane })
  // Behind the settings the pane is open but not seen, so the toggle uncovers it instead of
  // closing it.
  expect(tell({ ...opened, settingsOpen: true }, toggle).model).toEqual(opened)
  expect(tell(opened, toggle).model.rightPaneMode).toBe('closed')
})
