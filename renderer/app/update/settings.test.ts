/*
 * Checks how settings move between the page and the host: which changes show at once, what is
 * sent, and who wins when both have a value. Drafts typed into provider forms get the longest
 * test, since a status from the host must not overwrite them while untouched fields have to follow
 * it. The rest covers failed prompts, folded sections, the chosen model and numbers typed as free
 * text.
 */
import { expect, test } from 'vitest'
import { decodeLocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { decodeErgoStatus, decodeSubqStatus } from '#shared/contracts/status.ts'
import { modelIsAway } from '#shared/text/turn-refusals.ts'
import { AppMsg } from '../model/messages.ts'
import { decodeClaudeDelegateSettings } from '../model/providers.ts'
import { local, message, namesOf, signedIn, tell } from './tell.fixture.ts'

const AGENT = 'agent-tavik/agent-tavik'
const CLOUD = 'google/gemini-4-neon'

const image = { id: 'i', name: 'a.png', mimeType: 'image/png' as const, data: 'AAAA' }

test('a failed prompt says what is wrong with the model now, unless it names the way on', () => {
  const server = { state: 'failed', error: 'No room.' }
  const snapshot = decodeLocalModelSnapshot({ hardware: { supported: true }, variants: [], qwen4: { server } })!
  // Builds a chat whose last reply has failed with the given text, then lets a snapshot with a
  // failed server arrive.
  const shown = (errorText: string) => {
    const messages = [message('a', 'user', 'Hi'), message('b', 'assistant', '', { errorText })]
    const told = tell({ ...signedIn, selectedModel: AGENT, messages }, AppMsg.LocalModelSnapshotReceived({ snapshot }))
    return told.model.messages.at(-1)?.errorText
  }
  // "Not loaded." gives way to the server's current error. The text of `modelIsAway` stays,
  // although the same snapshot came.
  expect([shown('Not loaded.'), shown(modelIsAway)]).toEqual(['No room.', modelIsAway])
})

test('a changed setting is shown at once and kept; the host has the last word', () => {
  const changed = tell(local, AppMsg.ChangedSettings({ changes: { notificationsEnabled: false } }))
  // The untouched `fontSize` shows that a change is merged into the settings and doesn't replace
  // them.
  expect(changed.model.settings).toMatchObject({ notificationsEnabled: false, fontSize: 13 })
  expect(changed.asked).toEqual([['SavePreferences', { notificationsEnabled: false }]])
  const settings = { notificationsEnabled: true }
  const synced = { selectedModel: AGENT, interactiveApprovals: false, settings, delegates: [], models: [] }
  // The host still reports true after the page has set false, and the page gives in.
  expect(tell(changed.model, AppMsg.IdePreferencesSynced(synced)).model.settings).toMatchObject(settings)
})

test('the settings open with their forms folded, but for the one that is asked for', () => {
  const unfolded = { ...local, settingsAdvancedOpen: ['provider-subq'] }
  const openIds = (model: typeof local, message: AppMsg = AppMsg.RequestedOpenSettings()) =>
    tell(model, message).model.settingsAdvancedOpen
  // Opening from closed settings folds what was unfolded. With the settings already open, the same
  // message leaves the sections alone.
  expect([openIds(unfolded), openIds({ ...unfolded, settingsOpen: true })]).toEqual([[], ['provider-subq']])
  expect(openIds(unfolded, AppMsg.RequestedOpenVoiceSettings())).toEqual(['voice'])
})

test('a chosen model is told and remembered; images that it cannot see are dropped', () => {
  const model = { ...signedIn, attachments: [image], recentModels: ['a', 'b', 'c', 'd'] }
  const choose = (id: string) => tell(model, AppMsg.SettingsSelectedModel({ model: id }))
  // This model can't see images, so the attachment is dropped and `attachmentGen` moves on.
  // `CLOUD` below can, and keeps it.
  const chosen = choose('quorlix/zuzurav-2-mini')
  expect(chosen.model).toMatchObject({ attachments: [], attachmentGen: 1, sessionModelExplicitlyChanged: true })
  // The new id goes to the front and "d" falls off the end, which keeps the list at four.
  expect(chosen.model.recentModels).toEqual(['quorlix/zuzurav-2-mini', 'a', 'b', 'c'])
  expect(namesOf(chosen)).toEqual(['PostToHost', 'StoreList', 'ReplaceAttachments'])
  expect(choose(CLOUD).model.attachments).toEqual([image])
})

test('what was typed into settings outlives what the host tells', () => {
  const ergo = (url: string) => decodeErgoStatus({ url })!
  const push = (model: typeof signedIn, url: string) =>
    tell(model, AppMsg.ErgoStatusReceived({ status: ergo(url) })).model
  const told = push(signedIn, 'http://a')
  expect([told, push(told, 'http://b'), push({ ...told, ergoUrlDraft: 'http://mine' }, 'http://b')]).toMatchObject([
    { ergoUrlDraft: 'http://a' },
    { ergoUrlDraft: 'http://b' },
    { ergoUrlDraft: 'http://mine' },
  ])
  const ergoSettled = (savedUrl?: string) => {
    const settled = { ok: true, status: ergo('http://b/v1'), error: null, savedUrl }
    return tell({ ...told, ergoUrlDraft: 'http://b' }, AppMsg.ErgoActionSettled(settled)).model.ergoUrlDraft
  }
  // Without `savedUrl` the draft stays as typed. With it, the draft takes the address in the form
  // that the status has, here with "/v1" added.
  expect([ergoSettled(), ergoSettled('http://b')]).toEqual(['http://b', 'http://b/v1'])

  const typed = { ...signedIn, subqApiKeyDraft: 'key' }
  const settle = (ok: boolean) => {
    const settled = { ok, status: decodeSubqStatus({ baseUrl: '' }), clearDraft: true, error: null }
    return tell(typed, AppMsg.SubqActionSettled(settled)).model.subqApiKeyDraft
  }
  // `clearDraft` is true both times, but a failed action keeps the key, so that nobody has to type
  // it again.
  expect([settle(false), settle(true)]).toEqual(['key', ''])

  const prefs = (told: object) => decodeClaudeDelegateSettings({ claudeDelegateEnabled: true, ...told })
  const claude = (model: typeof signedIn, told: object) => {
    const settled = { ok: true, status: null, prefs: prefs(told), error: null }
    return tell(model, AppMsg.ClaudeDelegateActionSettled(settled)).model
  }
  const known = claude(signedIn, { claudeDelegateModel: 'a', claudeDelegateMaxBudgetUsd: 2.5 })
  // The budget is a number in the preferences and text in the draft: 2.5 becomes "2.5".
  expect(known).toMatchObject({ claudeDelegateModelDraft: 'a', claudeDelegateMaxBudgetDraft: '2.5' })
  // Each field is judged by itself. The edited model stays "mine", while the untouched budget
  // follows the host from "2.5" to "5", the value decoded when none is given.
  const edited = claude({ ...known, claudeDelegateModelDraft: 'mine' }, { claudeDelegateModel: 'b' })
  expect(edited).toMatchObject({ claudeDelegateModelDraft: 'mine', claudeDelegateMaxBudgetDraft: '5' })
  // A negative budget can't be used: 5 is sent in its place, and the draft is corrected to "5" as
  // well.
  const saved = tell({ ...edited, claudeDelegateMaxBudgetDraft: '-3' }, AppMsg.ClaudeDelegateClickedSaveConfig())
  expect(saved.asked[0]?.[1]).toMatchObject({ model: 'mine', maxBudgetUsd: 5 })
  // A decimal comma is read like a point, so "0,50" is sent as 0.5.
  const few = tell({ ...edited, claudeDelegateMaxBudgetDraft: '0,50' }, AppMsg.ClaudeDelegateClickedSaveConfig())
  expect(few.asked[0]?.[1]).toMatchObject({ maxBudgetUsd: 0.5 })
  const tooMuch = tell({ ...edited, claudeDelegateMaxBudgetDraft: '1e9' }, AppMsg.ClaudeDelegateClickedSaveConfig())
  // The saved model counts as untouched again, so the draft takes the 500 that the host reports.
  const kept = claude(tooMuch.model, { claudeDelegateModel: 'mine', claudeDelegateMaxBudgetUsd: 500 })
  expect([saved.model, kept].map((model) => model.claudeDelegateMaxBudgetDraft)).toEqual(['5', '500'])
})

// Each row holds the two typed texts and the numbers that are to be sent. Trailing words are
// ignored and 2.6 is rounded up to 3. An empty upload limit means 0, but one that can't be used,
// such as "-5" or "fast", becomes 10. For the context, whatever isn't a positive number becomes 0.
test.each([
  ['65536 tokens', '2.6', { localModelContextTokens: 65_536 }, { maxUploadMbps: 3 }],
  ['auto', '', { localModelContextTokens: 0 }, { maxUploadMbps: 0 }],
  ['-5', '-5', { localModelContextTokens: 0 }, { maxUploadMbps: 10 }],
  ['', 'fast', { localModelContextTokens: 0 }, { maxUploadMbps: 10 }],
])('numbers typed for the models here: %j and %j', (context, limit, prefs, config) => {
  const tokens = tell(signedIn, AppMsg.LocalModelSelectedContext({ value: context }))
  const speed = tell(signedIn, AppMsg.LocalModelSelectedSwarmUploadLimit({ value: limit }))
  // Both messages start from `signedIn`, so neither sees the other's change. The context comes
  // first in the joined list.
  expect([tokens, speed].flatMap((step) => step.asked)).toMatchObject([
    ['RunLocalModelAction', { params: prefs }],
    ['RunLocalModelAction', { params: config }],
  ])
})
