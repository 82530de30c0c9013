/*
 * Runs commands through the complete set of command layers against a fake desktop, and checks the
 * messages they end with. A table keyed by method name decides what the desktop replies, and
 * prompts sent to the agent are collected in a list. That list is emptied before each test, but
 * the table stays as the last test left it, so a test that depends on answers sets them first.
 */
import { Effect, Layer } from 'effect'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import type { Run } from '#platform/page/index.ts'
import type { PageMessage } from '#shared/ipc/events.ts'
import { CloudSync, withoutCloudSync } from '../../cloud/sync/cloud-sync.ts'
import type { DesktopBridge, HostGlobals } from '../../host-bridge/host-globals.ts'
import { HydrateAppConvex, LoadAppConversation, LoadEarlierMessages } from '../model/commands/conversations.ts'
import { FetchLocalModelState, RunLocalModelAction, SaveSubqConfig } from '../model/commands/providers.ts'
import { SubmitAppPrompt } from '../model/commands/turns.ts'
import { appCommands } from './app-commands.ts'
import { CloudWriter } from './cloud-writer.ts'

/** The desktop: takes every prompt, and answers the page's questions as a test says. */
const posted: PageMessage[] = []
/**
 * An object is returned as it is. A function gets the request, so that its reply can depend on
 * `before`, as reading in pieces needs.
 */
let answers: Readonly<Record<string, object | ((said: { before?: string }) => object)>> = {}
beforeAll(() => {
  let acknowledge = (_: { id: string; accepted: boolean }) => {}
  const silent = () => () => {}
  const desktop = {
    agent: {
      // Acknowledges at once, under the message's own id, through the listener that was registered
      // last. Without this a submitted prompt would get no answer from the fake.
      postMessage(message: PageMessage) {
        posted.push(message)
        acknowledge({ id: message.id ?? '', accepted: true })
      },
      onAck: (listener: typeof acknowledge) => {
        acknowledge = listener
      },
      onEvent: silent,
      onRpc: silent,
    },
    ide: {
      // A method missing from the table is answered with a failure, not a rejection, and the tests
      // of failing actions expect this very text.
      async invoke(method: string, said: object) {
        const answer = answers[method] ?? { ok: false, error: `Unknown IDE method: ${method}` }
        return typeof answer === 'function' ? answer(said) : answer
      },
    },
    window: { onFocus: silent },
    navigation: { onShortcut: silent },
  }
  ;(globalThis as HostGlobals).VantrelDesktop = desktop as unknown as DesktopBridge
})
// Emptied in place, because the fake desktop keeps pushing into this same array.
beforeEach(() => {
  posted.length = 0
})

/**
 * Provides the work with its services and resolves to the message it ends with. The cast drops the
 * work's error and requirement types, so a missing layer would show only at run time. Tests that
 * need a cloud pass their own layer.
 */
const run = <Answer>({ work }: Run<Answer>, cloud = withoutCloudSync) => {
  const services = Layer.provide(appCommands, Layer.merge(cloud, CloudWriter.layer))
  return Effect.runPromise(Effect.provide(work as Effect.Effect<Answer>, services))
}

test('a prompt goes to the host with what is needed of its attachments', async () => {
  const image = { id: 'i', name: 'a.png', mimeType: 'image/png' as const, data: 'AAAA', previewData: 'BBBB', width: 5 }
  const answer = await run(SubmitAppPrompt({ conversationId: ' c ', text: ' ', attachments: [image], model: '' }))
  expect(answer).toEqual({ _tag: 'SubmitAck', accepted: true, conversationId: 'c' })
  // The preview and the width stay behind. What is left goes to the host with its type under two
  // names, `mimeType` and `mime_type`.
  const { previewData: _, width: __, ...sent } = image
  const prompt = {
    method: 'submit',
    text: 'Analyze the attached image.',
    attachments: [{ ...sent, mime_type: sent.mimeType }],
  }
  expect(posted).toEqual([{ ...prompt, id: expect.stringMatching(/^bare_/), conversationId: 'c' }])
  // Blank text without an attachment is refused, and the list still holding one message shows that
  // nothing was posted for it.
  expect(await run(SubmitAppPrompt({ text: ' ' }))).toMatchObject({ accepted: false })
  expect(posted).toHaveLength(1)
})

test('without an account a conversation of this machine is loaded: that of before a reload, or the newest', async () => {
  const said = { id: 'm', role: 'user', text: 'Hi', turn: 1, thinking: '', tools: [], ending: null }
  answers = {
    ideListLocalConversations: {
      ok: true,
      conversations: [
        { id: 'old', workspace: '/shop', updatedMs: 1 },
        { id: 'new', updatedMs: 2 },
      ],
    },
    ideLoadLocalConversation: { ok: true, messages: [{ ...said, streaming: false }, { text: 'nothing else' }] },
  }
  // `toMatchObject` compares array lengths, so the second record, which has nothing but a text,
  // must have been dropped. The conversation with updatedMs 2 wins although it is listed last.
  expect(await run(HydrateAppConvex({ accountId: '' }))).toMatchObject({
    result: { conversationId: 'new', conversations: [{}, {}], messages: [{ id: 'm', text: 'Hi' }] },
  })
  const reopened = async (conversationId: string) => {
    const before = { conversationId, turnId: '', draft: '' }
    return (await run(HydrateAppConvex({ accountId: '', before }))).result.conversationId
  }
  // A listed id is opened again and an empty one stays empty, but an id that the list doesn't have
  // falls back to the newest.
  expect(await Promise.all(['old', '', 'archived'].map(reopened))).toEqual(['old', '', 'new'])
  const openedIn = async (folder: string) =>
    (await run(HydrateAppConvex({ accountId: '', folder }))).result.conversationId
  // A folder narrows the choice: `/shop` opens its own conversation although it is older, and
  // `/blog`, which has none, opens nothing instead of the newest.
  expect(await Promise.all(['/shop', '/blog'].map(openedIn))).toEqual(['old', ''])
  // Two pieces of one conversation. Without `before` comes the later one, pointing back with
  // `earlier: 'last'`; with it comes the first one, which points no further.
  const piece = ({ before }: { before?: string }) => {
    const [id, earlier] = before ? ['first', undefined] : ['last', 'last']
    return { ok: true, earlier, messages: [{ ...said, id, streaming: false }] }
  }
  answers = { ...answers, ideLoadLocalConversation: piece }
  const { result } = await run(HydrateAppConvex({ accountId: '' }))
  expect(result).toMatchObject({ earlier: 'last', messages: [{ id: 'last' }] })
  // With `shown: 2` the single message of the last piece isn't enough, so the earlier piece is
  // read as well and put in front.
  const again = await run(LoadAppConversation({ accountId: '', conversationId: 'c', gen: 1, shown: 2 }))
  expect(again.result.messages.map(({ id }) => id)).toEqual(['first', 'last'])
  const front = await run(LoadEarlierMessages({ conversationId: 'c', before: 'last', wanted: 0 }))
  expect(front).toMatchObject({ before: 'last', earlier: '', messages: [{ id: 'first' }] })

  // Now even the list of conversations fails, and loading still ends with an empty result, not an
  // error.
  answers = {}
  const failed = await run(HydrateAppConvex({ accountId: '' }))
  expect(failed.result).toMatchObject({ accountId: '', conversationId: '', messages: [] })
})

test('what the cloud doesn’t know of is read on this machine, also for an account', async () => {
  const said = { id: 'm', role: 'user', text: 'Hi', turn: 1, thinking: '', tools: [], ending: null, streaming: false }
  answers = {
    ideListLocalConversations: { ok: true, conversations: [{ id: 'here' }, { id: 'archived', accountId: 'a' }] },
    ideLoadLocalConversation: { ok: true, messages: [said], canPutBack: true },
  }
  const nothing = { lastEventSeq: 0, messages: [] }
  const told = [{ id: 't', role: 'user' as const, text: 'Told', activity: [], errorText: '', createdMs: 1 }]
  // Replaces just the two loading methods; the others stay those of the service without a cloud.
  // That service has to be provided to this layer, since it is read while the layer is built.
  const loads = CloudSync.use((none) =>
    Effect.succeed({
      ...none,
      // Only `told` has messages in the cloud. The empty answer for other ids is what sends the
      // command to this machine.
      loadConversationSnapshot: async (_: string, conversationId: string) => ({
        lastEventSeq: 0,
        messages: conversationId === 'told' ? told : [],
        conversationId,
      }),
      loadLatestConversation: async () => ({ ...nothing, conversationId: 'newest', conversations: [], since: 0 }),
    }),
  )
  const cloud = Layer.provide(Layer.effect(CloudSync, loads), withoutCloudSync)
  const opened = await run(LoadAppConversation({ accountId: 'a', conversationId: 'here', gen: 1 }), cloud)
  expect(opened.result).toMatchObject({ ok: true, canPutBack: true, messages: [{ text: 'Hi' }] })
  // Of what the cloud has, it doesn't know what was taken back on this machine.
  const ofCloud = await run(LoadAppConversation({ accountId: 'a', conversationId: 'told', gen: 1 }), cloud)
  // The text is the cloud's, not the `Hi` of this machine, while `canPutBack` can only come from
  // the local answer.
  expect(ofCloud.result).toMatchObject({ canPutBack: true, messages: [{ text: 'Told' }] })
  const reloaded = async (conversationId: string) =>
    (await run(HydrateAppConvex({ accountId: 'a', before: { conversationId, turnId: 't' } }), cloud)).result
  expect(await reloaded('here')).toMatchObject({ conversationId: 'here', messages: [{ text: 'Hi' }] })
  // `before` names turn `t`, but the only message loaded is the finished `m`, and no turn is
  // resumed.
  expect(await reloaded('here')).not.toHaveProperty('resumedTurnId')
  // This one is listed locally under the account's id and has no messages in the cloud, so the
  // newest conversation opens in its place.
  expect(await reloaded('archived')).toMatchObject({ conversationId: 'newest' })
})

test('a turn goes on after a reload, unless another window has said something since', async () => {
  const reply = { id: 'm', role: 'assistant', text: 'Half', turn: 1, thinking: '', tools: [], streaming: true }
  answers = { ideLoadLocalConversation: { ok: true, messages: [{ ...reply, ending: null }] } }
  // Loads a cloud conversation whose prompts have the given turn ids, oldest first, for a page
  // that was busy with turn `own` before the reload.
  const resumed = async (...turnIds: readonly string[]) => {
    const messages = turnIds.map((id) => {
      return { id: `convex-u-${id}`, role: 'user' as const, text: id, activity: [], errorText: '', createdMs: 1 }
    })
    const latest = { conversationId: 'c', messages, conversations: [], since: 0, lastEventSeq: 1 }
    const loads = CloudSync.use((none) => Effect.succeed({ ...none, loadLatestConversation: async () => latest }))
    const cloud = Layer.provide(Layer.effect(CloudSync, loads), withoutCloudSync)
    const before = { conversationId: 'c', turnId: 'own' }
    return (await run(HydrateAppConvex({ accountId: 'a', before }), cloud)).result.resumedTurnId
  }
  // The turn resumes when its prompt is the last one. Once `other` follows it, the result has no
  // turn to resume.
  expect([await resumed('other', 'own'), await resumed('own', 'other')]).toEqual(['own', undefined])
})

test('actions end with the reason when they fail, and quietly when the person changed their mind', async () => {
  const act = (answer: object) => {
    answers = { localModelImportGguf: answer }
    return run(RunLocalModelAction({ method: 'localModelImportGguf', clearHfDraft: true }))
  }
  // The host gave no reason, so the text is made from the method's name.
  expect(await act({ ok: false })).toMatchObject({ error: 'Local model action "localModelImportGguf" failed.' })
  // A cancelled action counts as done, although the host's answer says `ok: false`.
  expect(await act({ ok: false, canceled: true })).toMatchObject({ ok: true, error: null })
  expect(await act({ ok: true })).toMatchObject({ clearHfDraft: true })

  answers = {
    subqSetConfig: { ok: true, subqStatus: { configured: true, error: 'Wrong key.' }, models: [{ id: 'a' }] },
  }
  // Saving worked but the status carries an error: the error is passed on, and the draft is
  // cleared all the same.
  const saved = await run(SaveSubqConfig({ apiKey: 'k' }))
  expect(saved).toMatchObject({ error: 'Wrong key.', clearDraft: true, models: [{ id: 'a' }] })
  answers = {}
  expect(await run(SaveSubqConfig({ apiKey: 'k' }))).toMatchObject({
    ok: false,
    error: 'Unknown IDE method: subqSetConfig',
  })
  expect(await run(FetchLocalModelState())).toMatchObject({ error: 'Unknown IDE method: localModelGetState' })
})
