/*
 * Checks how the lists of background jobs and subagents take in new records, and how the status of
 * subagents reaches the rows of a transcript. The steps of a test build on each other: each merge
 * starts from the list that the one before returned, so their order matters. Partly filled records
 * stand for news that tells less than what is already known.
 */
import { expect, test } from 'vitest'
import type { BackgroundJobRecord, SubagentState } from '#shared/contracts/agent-work.ts'
import { mergeJobList, upsertJob, upsertJobSummary } from './jobs.ts'
import { applySubagentStatusToActivity, upsertSubagent, upsertSubagentDetail } from './subagents.ts'
import type { AppMessage } from './transcript.ts'

const job: BackgroundJobRecord = {
  id: 'a',
  sessionId: 'ses_1',
  conversationId: 'c1',
  kind: 'shell',
  status: 'running',
  title: 'Build',
  command: 'make',
  shellId: '',
  cwd: '/p',
  outputPath: '',
  pid: 7,
  exitCode: null,
  signal: '',
  path: '',
  model: '',
  startedAtMs: 10,
  endedAtMs: null,
  outputPreview: '',
}

test('jobs: running ones first, and what a record leaves out stays known', () => {
  // Running jobs come first and the newer start leads: c began at 20 and a at 10, while b is last
  // despite its start at 30, as it has completed.
  const jobs = [job, { ...job, id: 'b', status: 'completed', startedAtMs: 30 }, { ...job, id: 'c', startedAtMs: 20 }]
  const list = mergeJobList([], jobs as BackgroundJobRecord[])
  expect(list.map(({ id }) => id)).toEqual(['c', 'a', 'b'])

  const fetched = upsertJob(list, { ...list[1]!, output: 'ok', outputBytes: 2 })
  // The empty command and the null pid count as not told, so 'make' and 7 stay, while the new
  // title replaces the old one.
  const pushed = upsertJobSummary(fetched, { ...job, title: 'Rebuild', command: '', pid: null })
  expect(pushed[1]).toMatchObject({ title: 'Rebuild', command: 'make', pid: 7, output: 'ok', detailLoaded: true })
  // An empty output with 5000 bytes counted is text that was left out, so 'ok' stays; with 0 bytes
  // the output really is empty.
  const withoutText = (outputBytes: number) => upsertJob(pushed, { ...pushed[1]!, output: '', outputBytes })[1]?.output
  expect([5000, 0].map(withoutText)).toEqual(['ok', ''])
  // A whole list decides which jobs exist, so b and c go, but the output fetched for a is kept.
  expect(mergeJobList(pushed, [job])).toMatchObject([{ id: 'a', output: 'ok' }])
})

const subagent: SubagentState = {
  id: 'ses_a',
  parentSessionId: 'ses_1',
  agent: 'general',
  title: 'Look',
  description: 'Look around',
  prompt: 'Look',
  directory: '/p',
  status: 'running',
  startedAtMs: 100,
  endedAtMs: null,
  toolCount: 2,
  currentAction: '',
  waitingPermission: false,
  reply: '',
  errorText: '',
  activity: [],
}

test('a subagent keeps what a later record lacks', () => {
  // Neither the empty prompt, the lower count nor the later start may win: the prompt 'Look', 2
  // tools and the start at 100 remain.
  const record = { ...subagent, prompt: '', toolCount: 1, startedAtMs: 150 }
  expect(upsertSubagent([subagent], record)).toEqual([subagent])
  const earlier = { ...subagent, id: 'ses_b', startedAtMs: 50 }
  expect(upsertSubagent([subagent], earlier).map(({ id }) => id)).toEqual(['ses_b', 'ses_a'])
  const activity = [{ id: '1', kind: 'said', text: 'Hi' }] as const
  const [detailed] = upsertSubagentDetail([subagent], { ...subagent, activity })
  expect(upsertSubagentDetail([detailed!], subagent)).toEqual([detailed])
})

test('only the rows of subagents that changed are made anew', () => {
  const row = (subagentId: string) => ({ id: subagentId, kind: 'subagent', subagentId }) as const
  const reply = (id: string, subagentId: string) =>
    ({ id, role: 'assistant', text: '', activity: [row(subagentId)] }) as unknown as AppMessage
  const messages = [reply('m1', 'ses_a'), reply('m2', 'ses_unknown')]
  const first = applySubagentStatusToActivity(messages, [subagent], 500)
  expect(first[0]?.activity[0]).toMatchObject({ running: true, toolCount: 2, durationMs: 400 })
  expect(first[1]).toBe(messages[1])
  // At an unchanged time the very same array comes back; at 600 the duration grows from 400 to 500
  // ms, which needs a new one.
  expect(applySubagentStatusToActivity(first, [subagent], 500)).toBe(first)
  expect(applySubagentStatusToActivity(first, [subagent], 600)).not.toBe(first)
  const waiting = { ...subagent, status: 'failed', endedAtMs: 400, resumesAtMs: 9000 } as const
  const planned = applySubagentStatusToActivity(first, [waiting], 500)
  expect(planned[0]?.activity[0]).toMatchObject({ resumesAtMs: 9000 })
  // Zero is told news here, not a gap: it must overwrite the 9000 planned before.
  const [cancelled] = applySubagentStatusToActivity(planned, [{ ...waiting, resumesAtMs: 0 }], 500)
  expect(cancelled?.activity[0]).toMatchObject({ resumesAtMs: 0 })
})
