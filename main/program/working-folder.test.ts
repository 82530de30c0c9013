import { mkdirSync, rmdirSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { folderIsAway } from '#shared/text/turn-refusals.ts'
import { openWorkspace } from '../base/env/launch-workspace.ts'
import { hearFrom, isSilent } from '../base/files/resolve-directory.ts'
import { openDesktopStore } from '../base/settings/desktop-store.ts'
import { desktopShell } from '../base/shell.ts'
import type { PdfText } from './prompts/attached-pdfs.ts'
import { startTestRuntime, TestPage } from './runtime.fixture.ts'
import { WorkingFolder } from './working-folder.ts'

const drive = vi.hoisted(() => ({ isBack: Promise.withResolvers<void>() }))

/** A network drive that has fallen silent. */
vi.mock('node:fs/promises', async (load) => {
  const actual = await load<typeof import('node:fs/promises')>()
  const stat = async (place: string) => {
    if (place.endsWith('/silent')) await drive.isBack.promise
    return actual.stat(place)
  }
  return { ...actual, stat }
})

test('what is said for a folder that does not answer is done in no other, until it does or one is chosen', async () => {
  const { model, page, runtime, say } = await startTestRuntime({ answers: [['Done.'], ['Done.']] })
  const blog = runtime.activeCwd
  const silent = path.join(blog, 'silent')
  mkdirSync(silent)
  for (const known of [silent, blog]) runtime.applyWorkingDirectory(known)
  say({ method: 'setConversation', conversationId: 'old' })
  say({ method: 'submit', conversationId: 'old', text: 'Plant a tree.' })
  await page.hears({ kind: 'ended', conversationId: 'old' })
  say({ method: 'setCwd', path: silent })
  const refused = { kind: 'error', message: `The drive of ${silent} doesn't answer.` }
  // The first one still waits for the drive, the others come when the page shows the former folder again.
  for (const conversationId of ['new', 'newer', 'old']) {
    say({ method: 'submit', conversationId, text: 'Plant a tree.' })
    await page.hears({ ...refused, conversationId })
  }
  expect([model.requests.length, runtime.activeCwd]).toEqual([1, blog])

  const store = openDesktopStore(':memory:')
  store.saveWorkspaceState(blog, [silent])
  expect(openWorkspace(store, ['--cwd', silent])).toEqual({
    cwd: blog,
    recentCwds: [blog, silent],
    missingFolder: silent,
  })
  const atStart = new WorkingFolder(() => runtime, { cwd: blog, recentCwds: [blog], missingFolder: silent })
  await expect(atStart.hearingFor('new')).rejects.toThrow(refused.message)

  drive.isBack.resolve()
  await vi.waitFor(() => expect(isSilent(silent)).toBe(false))
  // The window turns to it. Whoever reads that sends once more.
  await expect(runtime.folderHearing('new')).rejects.toThrow(`${silent} is there again.`)
  expect(runtime.activeCwd).toBe(silent)
  say({ method: 'submit', conversationId: 'old', text: 'Plant a tree.' })
  expect((await model.request(2)).body.messages[0].content).toContain(silent)

  await vi.waitUntil(() => !runtime.engine.isTurnActive('old'))
  drive.isBack = Promise.withResolvers()
  await vi.waitUntil(async () => hearFrom(silent).then(() => isSilent(silent)))
  const undone = await runtime.engine.revertLastTurn({ conversationId: 'old' })
  expect(undone).toEqual({ ok: false, error: refused.message })
  drive.isBack.resolve()
})

test('a folder that answers late takes the place of none that was chosen since', async () => {
  const { runtime } = await startTestRuntime()
  const blog = runtime.activeCwd
  const silent = path.join(blog, 'silent')
  mkdirSync(silent)
  const folder = new WorkingFolder(() => runtime, { cwd: blog, recentCwds: [blog, silent] })
  drive.isBack = Promise.withResolvers()
  const former = folder.request(silent)
  await folder.request(blog)
  drive.isBack.resolve()
  await former
  expect(folder.active).toBe(blog)
})

test('a folder that is chosen for a new chat is that of what was said there, and of no chat behind it', async () => {
  const reading = Promise.withResolvers<PdfText>()
  const answers = [['One.'], ['Two.'], ['Three.']]
  const { model, page, runtime, say } = await startTestRuntime({ answers, readPdf: () => reading.promise })
  const shop = runtime.activeCwd
  const blog = path.join(shop, 'blog')
  mkdirSync(blog)
  runtime.applyWorkingDirectory(blog)
  runtime.applyWorkingDirectory(shop)
  const placeOf = async (conversationId: string) => (await runtime.engine.findPlace(conversationId)).folder
  say({ method: 'submit', conversationId: 'queued', text: 'Plant a tree.', isBehind: true })
  await page.hears({ kind: 'ended', conversationId: 'queued' })
  say({ method: 'submit', conversationId: 'left', text: 'Plant a tree.' })
  say({ method: 'setConversation', conversationId: '', isBack: true })
  await page.hears({ kind: 'ended', conversationId: 'left' })
  say({ method: 'setCwd', path: blog })
  await vi.waitFor(() => expect(runtime.activeCwd).toBe(blog))
  expect([await placeOf('queued'), await placeOf('left')]).toEqual([shop, shop])

  const pdf = { id: 'f1', name: 'plan.pdf', mimeType: 'application/pdf', dataBase64: 'JVBERi0=', status: 'ready' }
  say({ method: 'submit', id: 'a', conversationId: 'new', text: 'Read this.', fileAttachments: [pdf] })
  await page.hears({ id: 'a', accepted: true })
  say({ method: 'setCwd', path: shop })
  await vi.waitFor(async () => expect(await placeOf('new')).toBe(shop))
  reading.resolve({ text: 'Plant trees.', truncated: false, pageCount: 1, likelyVisualOrScanned: false })
  await page.hears({ kind: 'ended', conversationId: 'new' })
  expect((await model.request(3)).body.messages[0].content).not.toContain(blog)
})

test('without the last project nothing is done elsewhere, until it is back or another one is chosen', async () => {
  const { model, page, runtime, say } = await startTestRuntime({ answers: [['Done.']], missing: 'shop' })
  const home = runtime.activeCwd
  const shop = path.join(home, 'shop')
  const ask = (conversationId: string) => say({ method: 'submit', conversationId, text: 'Plant a tree.' })
  ask('c1')
  await page.hears({ kind: 'error', message: `${shop} isn't there. ${folderIsAway}`, conversationId: 'c1' })
  mkdirSync(shop)
  say({ method: 'setConversation', conversationId: 'c2' })
  ask('c2')
  await page.hears({ kind: 'error', message: `${shop} is there again.`, conversationId: 'c2' })
  expect([runtime.activeCwd, model.requests]).toEqual([shop, []])
  ask('c3')
  expect((await model.request(1)).body.messages[0].content).toContain(shop)

  const store = openDesktopStore(':memory:')
  store.saveWorkspaceState(shop, [])
  rmdirSync(shop)
  expect(openWorkspace(store, [])).toMatchObject({ missingFolder: shop })
})

test('a page hears the real path of a folder, as with its files and branch', async () => {
  const { page, runtime, say } = await startTestRuntime()
  const [shop, link] = [path.join(runtime.activeCwd, 'shop'), path.join(runtime.activeCwd, 'link')]
  mkdirSync(shop)
  symlinkSync(shop, link)
  say({ method: 'setConversation', conversationId: 'shop' })
  await page.hears({ kind: 'cwd', conversationId: 'shop' })
  runtime.engine.moveConversation('shop', link) // so older versions have stored it
  say({ method: 'getCwd' })
  await page.hears({ kind: 'cwd', cwd: shop, conversationId: 'shop' })
})

test('a person hears that the folder of their draft is gone', async () => {
  const { page, runtime, say } = await startTestRuntime({})
  const gone = path.join(runtime.activeCwd, 'gone')
  say({ method: 'setConversation', conversationId: '', cwd: gone })
  await page.hears({ kind: 'error', message: `${gone} isn't there. ${folderIsAway}`, conversationId: '' })
})

test('a chat of another device works here once its person says yes to its folder, and moves no other chat', async () => {
  const { model, page, runtime, say } = await startTestRuntime({ answers: [['Done.'], ['Done.']] })
  const blog = runtime.activeCwd
  const shop = path.join(blog, 'shop')
  mkdirSync(shop)
  const chat = { id: 'shop', title: 'Shop', workspace: shop, updatedMs: 1, text: '' }
  await runtime.engine.syncCloudConversationsToSearchIndex([chat])
  const dialog = vi.spyOn(desktopShell.dialogs, 'message').mockResolvedValue(0)
  onTestFinished(() => dialog.mockRestore())
  const ask = async (conversationId: string, members = {}) => {
    page.told.length = 0
    say({ method: 'submit', conversationId, text: 'Plant a tree.', isRetry: true })
    await page.hears({ kind: 'ended', conversationId, ...members })
    return model.requests.at(-1)?.body.messages[0].content.includes(shop)
  }

  say({ method: 'setConversation', conversationId: 'shop' })
  await vi.waitFor(() => expect(dialog).toHaveBeenCalledOnce())
  await page.hears({ kind: 'cwd', cwd: shop, conversationId: 'shop' })
  expect(runtime.activeCwd).toBe(blog)
  await ask('shop', { text: `${folderIsAway}\nIt works in ${shop} on another computer.` })

  const answer = Promise.withResolvers<number>()
  dialog.mockReturnValue(answer.promise)
  say({ method: 'setCwd', path: shop })
  await vi.waitFor(() => expect(dialog).toHaveBeenCalledTimes(2))
  say({ method: 'setConversation', conversationId: 'blog' })
  answer.resolve(1)
  await vi.waitFor(async () => expect((await runtime.engine.findPlace('shop')).isForeign).toBe(false))
  expect(await ask('shop')).toBe(true)
  expect(await ask('blog')).toBe(false)
})

test('a model here reads ahead what it has to know of a project, as soon as that is chosen', async () => {
  const read: string[] = []
  const routes = { 'POST /v1/chat/completions': (said: object) => ({ read: read.push(JSON.stringify(said)) }) }
  const { runtime, say } = await startTestRuntime({ routes })
  const blog = path.join(runtime.activeCwd, 'blog')
  mkdirSync(blog)
  runtime.applyWorkingDirectory(blog)
  runtime.applyWorkingDirectory(path.dirname(blog))
  say({ method: 'setCwd', path: blog })
  await vi.waitFor(() => expect(read).toEqual([expect.stringContaining(blog)]))
})

test('a folder that a second start names opens with a new chat', async () => {
  const { page, runtime, say } = await startTestRuntime({ answers: [['Done.']] })
  const blog = runtime.activeCwd
  const shop = path.join(blog, 'shop')
  mkdirSync(shop)
  say({ method: 'submit', conversationId: 'blog', text: 'Plant a tree.' })
  await page.hears({ kind: 'ended', conversationId: 'blog' })
  const dialog = vi.spyOn(desktopShell.dialogs, 'message').mockResolvedValue(0)
  onTestFinished(() => dialog.mockRestore())
  await runtime.beginChatIn(shop)
  expect([runtime.activeCwd, runtime.engine.getActiveConversationId()]).toEqual([blog, 'blog'])
  dialog.mockResolvedValue(1)
  await runtime.beginChatIn(shop)
  expect([runtime.activeCwd, runtime.engine.getActiveConversationId()]).toEqual([shop, ''])
  expect((await runtime.engine.findPlace('blog')).folder).toBe(blog)
  expect(page.told).toContain('new-chat')
})

test('who asks for a folder again gets the same dialog in front, for the chat that is shown then', async () => {
  const { runtime, say } = await startTestRuntime()
  const answer = Promise.withResolvers<string[]>()
  const dialog = vi.spyOn(desktopShell.dialogs, 'open').mockReturnValueOnce(answer.promise).mockResolvedValue([])
  const again = vi.spyOn(desktopShell.dialogs, 'bringForward').mockReturnValue()
  onTestFinished(() => [dialog, again].forEach((spy) => void spy.mockRestore()))
  const project = path.join(runtime.activeCwd, 'project')
  mkdirSync(path.join(project, '.git'), { recursive: true })
  const first = runtime.pickWorkingDirectory()
  say({ method: 'setConversation', conversationId: 'blog' })
  expect(await runtime.pickWorkingDirectory()).toBe(false)
  expect([dialog.mock.calls.length, again.mock.calls.length]).toEqual([1, 1])
  answer.resolve([path.join(project, '.git')]) // so GTK completes the typed path
  expect(await first).toBe(true)
  expect([runtime.activeCwd, (await runtime.engine.findPlace('blog')).folder]).toEqual([project, project])
  await runtime.pickWorkingDirectory()
  expect(dialog).toHaveBeenCalledTimes(2)
})

test('a question about a folder comes to the front for who chooses one, not for who opens a chat', async () => {
  const { runtime, say } = await startTestRuntime()
  const shop = path.join(runtime.activeCwd, 'shop')
  mkdirSync(shop)
  const chats = ['one', 'two'].map((id) => ({ id, title: id, workspace: shop, updatedMs: 1, text: '' }))
  await runtime.engine.syncCloudConversationsToSearchIndex(chats)
  const answer = Promise.withResolvers<number>()
  const dialog = vi.spyOn(desktopShell.dialogs, 'message').mockReturnValue(answer.promise)
  const again = vi.spyOn(desktopShell.dialogs, 'bringForward').mockReturnValue()
  const refused = vi.spyOn(runtime.logger, 'warn')
  onTestFinished(() => [dialog, again].forEach((spy) => void spy.mockRestore()))
  say({ method: 'setConversation', conversationId: 'one' })
  await vi.waitFor(() => expect(dialog).toHaveBeenCalledOnce())
  say({ method: 'setConversation', conversationId: 'two' })
  await vi.waitFor(() => expect(refused).toHaveBeenCalledOnce())
  expect(again).not.toHaveBeenCalled()
  say({ method: 'setConversation', conversationId: '' })
  say({ method: 'setCwd', path: shop })
  await vi.waitFor(() => expect(again).toHaveBeenCalledOnce())
  answer.resolve(1)
  await vi.waitFor(() => expect(runtime.activeCwd).toBe(shop))
  expect((await runtime.engine.findPlace('one')).isForeign).toBe(true)
})

test('who comes back to a window finds the folder that was chosen there, though its page may not know it yet', async () => {
  const { page, runtime, say } = await startTestRuntime()
  const before = runtime.activeCwd
  const shop = path.join(before, 'shop')
  mkdirSync(shop)
  runtime.applyWorkingDirectory(shop)
  const comeBack = () => say({ method: 'setConversation', conversationId: '', cwd: before, isBack: true })
  comeBack()
  await page.hears({ kind: 'git' }) // what a change would bring has time to come
  expect(runtime.activeCwd).toBe(shop)
  const answer = Promise.withResolvers<string[]>()
  const dialog = vi.spyOn(desktopShell.dialogs, 'open').mockReturnValue(answer.promise)
  onTestFinished(() => dialog.mockRestore())
  const choice = runtime.pickWorkingDirectory()
  runtime.windowBus.attachWindowListeners(new TestPage().window) // the person goes there before they choose
  comeBack()
  await vi.waitFor(() => expect(runtime.activeCwd).toBe(before))
  answer.resolve([shop])
  await choice
  expect(runtime.activeCwd).toBe(before)
  runtime.windowBus.attachWindowListeners(page.window)
  comeBack()
  await vi.waitFor(() => expect(runtime.activeCwd).toBe(shop))

  dialog.mockResolvedValue([before])
  const next = runtime.pickWorkingDirectory()
  say({ method: 'setConversation', conversationId: 'shop' })
  await next
  expect(runtime.activeCwd).toBe(shop)
  say({ method: 'setConversation', conversationId: '' }) // the new chat, for which it was
  await vi.waitFor(() => expect(runtime.activeCwd).toBe(before))
})
