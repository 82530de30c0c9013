import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { folderIsAway } from '#shared/text/turn-refusals.ts'
import { openWorkspace } from '../base/env/launch-workspace.ts'
import { isSilent } from '../base/files/resolve-directory.ts'
import { openDesktopStore } from '../base/settings/desktop-store.ts'
import { desktopShell } from '../base/shell.ts'
import { startTestRuntime } from './runtime.fixture.ts'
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

test('what is said for a folder that does not answer is done in no other, until one is chosen', async () => {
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
    silentFolder: silent,
  })
  const atStart = new WorkingFolder(() => runtime, { cwd: blog, recentCwds: [blog], silentFolder: silent })
  await expect(atStart.hearingFor('new')).rejects.toThrow(refused.message)

  drive.isBack.resolve()
  await vi.waitFor(() => expect(isSilent(silent)).toBe(false))
  await expect(runtime.folderHearing('new')).rejects.toThrow(refused.message)
  say({ method: 'setCwd', path: silent })
  say({ method: 'submit', conversationId: 'old', text: 'Plant a tree.' })
  expect((await model.request(2)).body.messages[0].content).toContain(silent)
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
  await ask('shop', { text: `${folderIsAway}\n${shop}` })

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
