/*
 * Checks the pane and panel for jobs and subagents by sending messages to a signed-in model and
 * comparing both the new model and the commands asked for. The cases chain: the model that one
 * message leaves is the start of the next.
 */
import { expect, test } from 'vitest'
import type { BackgroundJobState } from '#shared/contracts/agent-work.ts'
import type { AppModel } from '../model/app-model.ts'
import { AppMsg } from '../model/messages.ts'
import { signedIn, tell } from './tell.fixture.ts'

/**
 * The end time is 5 even for a running job, so a test can tell whether it was kept or replaced.
 */
const job = (id: string, status: string) => ({ id, status, endedAtMs: 5 }) as BackgroundJobState

test('a pane shows what runs, or what ran last', () => {
  const toggle = (model: AppModel) => tell(model, AppMsg.ToggledJobPane())
  // Without jobs there is nothing to show, and the very same object comes back.
  expect(toggle(signedIn).model).toBe(signedIn)
  // The running job is chosen although the finished one stands first.
  const open = toggle({ ...signedIn, jobs: [job('a', 'completed'), job('b', 'running')], settingsOpen: true })
  expect(open.model).toMatchObject({ activeJobId: 'b', jobLoadingId: 'b', rightPaneMode: 'jobs', settingsOpen: false })
  expect(open.asked).toEqual([['FetchAppJobDetail', { jobId: 'b' }]])
  expect(toggle(open.model).model).toMatchObject({ activeJobId: null, rightPaneMode: 'closed' })
})

test('a message to a subagent stays in its field until it is taken', () => {
  const opened = tell({ ...signedIn, rightPaneMode: 'approvals' }, AppMsg.OpenedSubagent({ id: 's' }))
  expect(opened.model).toMatchObject({
    chatInfoOpen: true,
    rightPaneMode: 'closed',
    subagents: [{ title: 'Subagent' }],
  })
  const typed = { ...opened.model, subagentDraft: ' Stop there ' }
  const sent = tell(typed, AppMsg.SubmittedSubagentMessage())
  expect(sent.asked).toEqual([['SendAppSubagentMessage', { subagentId: 's', text: 'Stop there' }]])
  const settle = (ok: boolean, model = sent.model) =>
    tell(model, AppMsg.SubagentMessageSettled({ id: 's', text: 'Stop there', ok })).model.subagentDraft
  const typedOn = { ...sent.model, subagentDraft: 'And then' }
  // In order: refused, taken, and taken after something else was typed. Only the second empties
  // the field.
  expect([settle(false), settle(true), settle(true, typedOn)]).toEqual([' Stop there ', '', 'And then'])
})

test('a job that was stopped shows its last output', () => {
  const shown = { ...signedIn, chatInfoOpen: true, activeJobId: 'a', jobStoppingId: 'a', jobs: [job('a', 'running')] }
  const stopped = tell(shown, AppMsg.StopJobSettled({ id: 'a', ok: true }))
  expect(stopped.model).toMatchObject({ jobStoppingId: null, jobs: [{ status: 'stopped', endedAtMs: 5 }] })
  expect(stopped.asked).toEqual([['FetchAppJobDetail', { jobId: 'a' }]])
  // The job is still shown but no longer runs, so polling asks for nothing.
  expect(tell(stopped.model, AppMsg.JobPollTick({ jobId: 'a' })).asked).toEqual([])
})
