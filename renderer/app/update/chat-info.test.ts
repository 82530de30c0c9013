import { expect, test } from 'vitest'
import type { AppModel } from '../model/app-model.ts'
import { AppMsg } from '../model/messages.ts'
import { local, namesOf, signedIn, tell } from './tell.fixture.ts'

const changed = { path: 'src/a.ts', additions: 2, deletions: 1, patch: null }
const model: AppModel = { ...signedIn, conversationId: 'c', chatInfoDiffFiles: [changed] }
const choose = (path: string) => AppMsg.ChatInfoSelectedFile({ path, name: path, source: 'diff' })
const loaded = (path: string, content: string | null, patch?: string) =>
  AppMsg.ChatInfoFilePreviewLoaded({ path, ok: true, content, truncated: false, error: null, patch })

test('a changed file opens with its changes, and is read once when somebody wants to see it whole', () => {
  const chosen = tell(model, choose('src/a.ts'))
  expect(chosen.asked).toEqual([['LoadAppChatInfoFile', { path: 'src/a.ts', mode: 'diff', hasChanges: true }]])
  expect(tell(chosen.model, loaded('src/a.ts', 'text')).model.chatInfoPreview).toMatchObject({ mode: 'file' })
  const opened = tell(chosen.model, loaded('src/a.ts', null, '@@ -1 +1 @@'))
  expect(opened.model.chatInfoPreview).toMatchObject({ mode: 'diff', loading: false, patch: '@@ -1 +1 @@' })

  const whole = tell(opened.model, AppMsg.ChatInfoSwitchedPreviewMode({ mode: 'file' }))
  expect(whole.asked).toEqual([['LoadAppChatInfoFile', { path: 'src/a.ts', mode: 'file', hasChanges: false }]])
  expect(tell(whole.model, loaded('b.ts', 'other')).model).toBe(whole.model)
  const read = tell(whole.model, loaded('src/a.ts', 'text')).model
  expect(read.chatInfoPreview).toMatchObject({ loading: false, content: 'text' })
  const back = tell(read, AppMsg.ChatInfoSwitchedPreviewMode({ mode: 'diff' })).model
  expect(tell(back, AppMsg.ChatInfoSwitchedPreviewMode({ mode: 'file' })).asked).toEqual([])

  expect(tell(read, choose('src/a.ts')).model.chatInfoPreview).toBeNull()
  expect(tell(read, AppMsg.StartedNewConversation()).model.chatInfoPreview).toBeNull()
})

test('a fork opens, unless the person has gone elsewhere or it has failed', () => {
  const fork = AppMsg.RequestedForkFromTurn({ sessionId: ' c ', replySeq: 2, turnId: 't' })
  const asked = tell(model, fork)
  const request = { scope: 'account', scopeId: 'acc', sessionId: 'c', replySeq: 2, turnId: 't' }
  expect(asked.asked).toEqual([['ForkSessionFromTurn', request]])
  expect(tell({ ...model, authAccountId: '' }, fork).asked).toEqual([])
  const known = { id: 'c', title: 'Roof', workspace: '', sourceDevice: '', updatedMs: 1 }
  expect(tell({ ...local, conversationId: 'c', conversations: [known] }, fork).asked).toEqual([
    ['ForkHere', { conversationId: 'c', forkId: 'id-1', title: 'Roof (fork)' }],
  ])

  const forked = { sessionId: 'c', ok: true, forkedSessionId: 'd', forkedTitle: '', copiedTurns: 2, error: null }
  const settled = tell(asked.model, AppMsg.SettledForkFromTurn(forked))
  expect(settled.model).toMatchObject({ conversationId: 'd', conversations: [{ id: 'd', title: 'Forked session' }] })
  expect(namesOf(settled)).toContain('LoadAppConversation')

  const elsewhere = { ...asked.model, conversationId: 'e' }
  expect(tell(elsewhere, AppMsg.SettledForkFromTurn(forked)).model).toBe(elsewhere)
  const failed = tell(asked.model, AppMsg.SettledForkFromTurn({ ...forked, ok: false, error: 'No credits.' }))
  expect(failed.model).toMatchObject({ conversationId: 'c', loadingConversationId: '', toastNotice: 'No credits.' })
})

test.each([
  ['approvals', AppMsg.ToggledApprovalsDrawer()],
  ['surgery_studio', AppMsg.ToggledViz({ pane: 'surgery_studio' })],
] as const)('the pane of %s opens from any screen, and closes where it is seen', (pane, toggle) => {
  const opened = tell({ ...model, activeView: 'mesh' }, toggle).model
  expect(opened).toMatchObject({ activeView: 'chat', rightPaneMode: pane })
  expect(tell({ ...opened, settingsOpen: true }, toggle).model).toEqual(opened)
  expect(tell(opened, toggle).model.rightPaneMode).toBe('closed')
})
