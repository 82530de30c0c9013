import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { type AppModel, initAppModel } from '../../app/model/app-model.ts'
import type { PageFacts } from '../../app/model/page-facts.ts'
import { normalizeProjectRecord } from '../../cloud/records/teams.ts'
import { runVoiceTool } from './voice-tools.ts'

const empty = initAppModel({ desktop: true, narrow: () => false } as PageFacts)
const projects = [
  { id: 'p1', name: 'Garden' },
  { id: 'p2', name: 'Garden fence' },
].flatMap((project) => normalizeProjectRecord(project) ?? [])
const conversations = [
  { id: 'c1', title: 'Paint the fence', workspace: '/garden', updatedMs: 2 },
  { id: 'c2', title: 'Sweep', workspace: '/yard', updatedMs: 1 },
] as unknown as AppModel['conversations']
const model: AppModel = { ...empty, conversations, tp: { ...empty.tp, projects } }

const run = (name: string, args = {}) => Effect.runPromise(runVoiceTool({ id: 'call', name, args }, model))

test.each([
  ['open_view', { view: 'project', target: 'garden' }, { messages: [{ _tag: 'TpOpenedProject', projectId: 'p1' }] }],
  ['open_view', { view: 'project', target: 'P2' }, { messages: [{ projectId: 'p2' }] }],
  ['open_view', { view: 'conversation', target: 'the fence' }, { messages: [{}, { id: 'c1' }] }],
  ['open_view', { view: 'project', target: 'moon' }, { error: 'Project “moon” not found.' }],
  ['list_recent_conversations', { query: 'YARD', limit: 0 }, { result: { total: 1, conversations: [{ id: 'c2' }] } }],
  ['read_conversation', { conversation: 'x' }, { result: { availableConversations: [{ id: 'c1' }, { id: 'c2' }] } }],
  ['start_coding_chat', { prompt: ' ' }, { error: 'Prompt is required.' }],
  ['start_coding_chat', { prompt: 'Go on', conversationId: 'Sweep' }, { chat: { conversationId: 'c2' } }],
  ['message_project_coordinator', { project: 'x', message: 'Hi' }, { result: { availableProjects: [{}, {}] } }],
  ['inspect_local_workspace', { action: 'read_file', path: 'a.txt' }, { error: expect.stringContaining('bridge') }],
  ['fly', {}, { error: 'Unknown tool “fly”.' }],
])('%s %j', async (name, args, result) => {
  expect(await run(name, args)).toMatchObject(result)
})
