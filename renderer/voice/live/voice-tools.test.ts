/*
 * Calls the voice tools by name against one made-up app model and compares their answers with what
 * is expected. Every call goes through `run`, which hands over the model and the chats begun by
 * voice; both can be replaced for a single case. The table covers how spoken names find projects
 * and conversations, and which errors come back as answers. The tests below it cover the declared
 * names, a busy chat and a person without an account.
 */
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { type AppModel, initAppModel } from '../../app/model/app-model.ts'
import type { PageFacts } from '../../app/model/page-facts.ts'
import { normalizeProjectRecord } from '../../cloud/records/teams.ts'
import { voiceToolNames } from './voice-tool-names.ts'
import { runVoiceTool, toolDeclarations } from './voice-tools.ts'

/**
 * The cast lets the other page facts stay out, so a start model that reads one of them finds
 * undefined here.
 */
const empty = initAppModel({ desktop: true, narrow: () => false } as PageFacts)
/**
 * One name contains the other on purpose: “garden” fits both but has to open p1. A record that
 * can't be normalized drops out through the empty list.
 */
const projects = [
  { id: 'p1', name: 'Garden' },
  { id: 'p2', name: 'Garden fence' },
].flatMap((project) => normalizeProjectRecord(project) ?? [])
/**
 * Only the workspace of c2 contains “yard”, so the query YARD shows that the search looks beyond
 * titles and ignores case.
 */
const conversations = [
  { id: 'c1', title: 'Paint the fence', workspace: '/garden', updatedMs: 2 },
  { id: 'c2', title: 'Sweep', workspace: '/yard', updatedMs: 1 },
] as unknown as AppModel['conversations']
const model: AppModel = { ...empty, authState: 'signed_in', conversations, tp: { ...empty.tp, projects } }
/**
 * Stands in no list of the model; it's found only because `run` passes it as a chat that was just
 * begun.
 */
const thread = { id: 'thread-7', title: 'Oil the gate', cwd: '' }

const run = (name: string, args = {}, page = model, begun = [thread]) =>
  Effect.runPromise(runVoiceTool({ id: 'call', name, args }, page, begun))

test.each([
  ['open_view', { view: 'project', target: 'garden' }, { messages: [{ _tag: 'TpOpenedProject', projectId: 'p1' }] }],
  ['open_view', { view: 'project', target: 'P2' }, { messages: [{ projectId: 'p2' }] }],
  ['open_view', { view: 'project', target: 'the garden fence project' }, { messages: [{ projectId: 'p2' }] }],
  ['open_view', { view: 'conversation', target: 'the fence' }, { messages: [{}, { id: 'c1' }] }],
  ['open_view', { view: 'project', target: 'moon' }, { error: 'Project “moon” not found.' }],
  ['list_recent_conversations', { query: 'YARD', limit: 0 }, { result: { total: 1, conversations: [{ id: 'c2' }] } }],
  ['open_view', { view: 'conversation', target: 'that one' }, { messages: [{}, { id: thread.id }] }],
  ['read_conversation', { conversation: 'oil the gate' }, { reads: thread }],
  ['read_conversation', { conversation: 'of-another-list-1' }, { reads: { id: 'of-another-list-1' } }],
  ['start_coding_chat', { prompt: ' ' }, { error: 'Prompt is required.' }],
  ['start_coding_chat', { prompt: 'Go on', conversationId: 'Sweep' }, { chat: { conversationId: 'c2' } }],
  ['start_coding_chat', { prompt: 'Go on', conversationId: 'no' }, { chat: { conversationId: '' } }],
  ['message_project_coordinator', { project: 'x', message: 'Hi' }, { title: 'Project not found: x' }],
  [
    'inspect_local_workspace',
    { action: 'read_file', path: 'a.txt' },
    { error: 'Local workspace tools require Vantrel Desktop.' },
  ],
  ['list_projects', {}, { result: { projects: [{ id: 'p1' }, { id: 'p2' }] } }], // though the cloud doesn't answer
  ['get_project_workspace', { project: 'p1' }, { result: { cachedOnly: true, project: { id: 'p1' } } }],
  ['create_project', { name: 'Pond' }, { title: 'Create project: Pond', error: expect.any(String) }],
  ['fly', {}, { error: 'Unknown tool “fly”.' }],
])('%s %j', async (name, args, result) => {
  // Fields that aren't named go unchecked, but lists must have the same length: `[{}, { id: 'c1'
  // }]` asks for exactly two messages and looks only into the second.
  expect(await run(name, args)).toMatchObject(result)
})

test('the assistant is told of all its tools', () => {
  // The order counts as well, so a new tool needs the same place in both lists.
  expect(toolDeclarations.map(({ name }) => name)).toEqual(voiceToolNames)
})

test('a chat that is still taking a prompt gets no other one', async () => {
  const backgroundThreads = {
    c2: { conversationId: 'c2', submitting: true },
  } as unknown as AppModel['backgroundThreads']
  // The title “Sweep” leads to c2, whose background thread is still submitting.
  const goOn = { prompt: 'Go on', conversationId: 'Sweep' }
  expect(await run('start_coding_chat', goOn, { ...model, backgroundThreads })).toMatchObject({
    error: expect.stringContaining('in a moment'),
  })
})

test('who has no account begins chats with models of this machine only', async () => {
  const local = { ...model, authState: 'local_only', selectedModel: 'anthropic/some-model' } as const
  expect(await run('start_coding_chat', { prompt: 'Sweep' }, local)).toMatchObject({
    error: 'Log in to run cloud models, or switch to a local model.',
  })
  const withoutChats = { ...model, conversations: [] }
  expect(await run('read_conversation', { conversation: 'x' }, withoutChats, [])).toMatchObject({
    error: 'No conversation matched “x”.',
  })
})
