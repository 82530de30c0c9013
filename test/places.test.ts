/*
 * Checks in which folder a chat works when it is continued on a second computer. Both computers
 * are home folders under one temporary root and run one after the other, sharing a backend, a
 * cloud and a model that answers "Write x" by writing x into index.html. The file's content
 * therefore shows which project a turn has reached. The tests build on each other: the second one
 * uses the homes that the first has signed in.
 */
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, realpath, rename, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openDesktopStore } from '#main/base/settings/desktop-store.ts'
import { folderIsAway } from '#shared/text/turn-refusals.ts'
import { type BackendPeer, startBackendPeer } from '#test/peers/backend.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { type CloudPeer, startCloudPeer } from '#test/peers/cloud.ts'
import { type OpenProgram, openProgram } from './person.ts'

/** Two computers of one person. Folders lie in the same place on both. */
let root: string
let backend: BackendPeer
let cloud: CloudPeer
let model: ChatModelPeer
let program: OpenProgram | undefined
/**
 * Counts the requests that reach the model, so a test can show that a refused turn never got
 * there.
 */
let asked = 0
const folder = (name: string) => path.join(root, name)
const page = (name: string) => readFile(path.join(folder(name), 'index.html'), 'utf8').catch(() => '')

beforeAll(async () => {
  // The temporary folder may lie behind a symbolic link; the real path keeps the folder names the
  // same wherever they are compared.
  root = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-places-')))
  backend = await startBackendPeer()
  cloud = await startCloudPeer({ routes: { 'POST /api/auth/sync-token': () => backend.grant() } })
  model = await startChatModelPeer({
    routes: { 'POST /v1/prefix/prewarm': {} },
    aside({ body }) {
      asked++
      const { role, content } = body.messages.at(-1)
      // For "Write one" the model calls the write tool with "one". The request that follows the
      // tool ends with a message of another role, finds no word and gets "Done."
      const [, wanted] = role === 'user' ? (/Write (\w+)/.exec(JSON.stringify(content)) ?? []) : []
      return wanted ? [{ call: 'write', input: { path: 'index.html', content: wanted } }] : ['Done.']
    },
  })
})
afterAll(async () => {
  await program?.quit()
  await Promise.all([backend.close(), cloud.close(), model.close()])
  await rm(root, { recursive: true, maxRetries: 5 })
})

/** Starts one of the computers, which shows the first of these folders and has opened the others before. */
async function start(computer: string, ...folders: string[]) {
  // The one before has to quit first, since program holds a single process and the cleanup ends
  // only that one.
  await program?.quit()
  const home = folder(computer)
  // Without folders the computer starts with the settings it already has, as after a plain
  // restart.
  if (folders.length > 0) {
    for (const name of folders) await mkdir(folder(name), { recursive: true })
    await mkdir(path.join(home, '.config/vantrel'), { recursive: true })
    const store = openDesktopStore(path.join(home, '.config/vantrel/desktop.db'))
    store.saveWorkspaceState(folder(folders[0]!), folders.map(folder))
    store.savePrefs({ interactiveApprovals: false })
    store.close()
  }
  const env = { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, ''), VANTREL_API_ORIGIN: cloud.origin }
  program = await openProgram(home, env)
  return program
}

/** The folder of the chat that is shown. */
const choose = (name: string) =>
  program!.run(`VantrelDesktop.agent.postMessage({ method: 'setCwd', path: '${folder(name)}' })`)

/** Ends once the cloud has the answer: what its computer still has when it quits arrives only after the next start there. */
async function ask(words: string) {
  await program!.say(words)
  // The prompt and the output may come in different writes, so they are joined by their turn.
  // Calls pile up over the whole file, and each prompt must therefore be worded differently.
  const kept = () => backend.calls.flatMap(({ path, args }) => (path === 'sync:applySync' ? args : []))
  const turn = () => kept().find(({ userText }) => userText === words)?.turn
  await expect.poll(() => kept().find((write) => write.output && write.turn === turn())?.output).toBe('Done.')
}

test('a chat that began on one computer goes on in its own project on the other', async () => {
  const desktop = await start('desktop', 'shop')
  await desktop.signIn('ada@example.org')
  await desktop.waitFor('app-sidebar', 'Ada')
  await ask('Write one')
  await expect.poll(() => page('shop')).toBe('one')

  // The laptop shows blog, but shop is among its opened folders, so the second turn must write to
  // shop and leave blog empty.
  const laptop = await start('laptop', 'blog', 'shop')
  await laptop.signIn('ada@example.org')
  await laptop.openChat('Write one')
  await laptop.waitFor('app-thread', 'Done.')
  await laptop.say('Write two')
  await expect.poll(() => page('shop')).toBe('two')
  expect(await page('blog')).toBe('')
})

test('where its folder is missing or was never opened, nothing changes until one is chosen', async () => {
  // Attic will be missing later, while barn stays on disk but is never opened on the laptop.
  for (const name of ['attic', 'barn']) {
    const desktop = await start('desktop', name)
    await desktop.waitForChat()
    await desktop.click('app-new-chat')
    await choose(name)
    await ask(`Write ${name}`)
    await expect.poll(() => page(name)).toBe(name)
  }
  await rename(folder('attic'), folder('attic-of-the-desktop'))

  for (const name of ['attic', 'barn']) {
    const laptop = await start('laptop', 'blog')
    const before = asked
    await laptop.openChat(`Write ${name}`)
    await laptop.waitFor('app-thread', 'Done.')
    await laptop.say('Write three')
    await laptop.waitFor('app-thread', folderIsAway)
    await laptop.waitFor('app-thread', folder(name))
    // The refusal must still be in the chat after a restart.
    await start('laptop')
    await program!.openChat(`Write ${name}`)
    await program!.waitFor('app-thread', folderIsAway)
    expect(asked).toBe(before)
    // The turn may neither fall back to the folder that is shown nor create the missing one again.
    expect([await page('blog'), existsSync(folder('attic'))]).toEqual(['', false])
  }
  expect(await page('barn')).toBe('barn')
  // The chat of barn is still open from the last round; once blog is chosen, Retry sends its
  // "Write three" there.
  await choose('blog')
  await program!.run(`[...document.querySelectorAll('button')].find(({ innerText }) => innerText === 'Retry').click()`)
  await expect.poll(() => page('blog')).toBe('three')
})
