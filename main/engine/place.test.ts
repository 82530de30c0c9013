/*
 * Runs turns against a scripted model and checks in which folder each one works, or why it is
 * refused. A test sets the open folder or a conversation's own one, asks, and reads the folder
 * back from the system message of the latest model request. Restarts in between drop what the host
 * held in memory, so that the place has to come from the stored session, the archive or a prompt
 * left behind.
 */
import { mkdir, realpath, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import type { ConversationArchive, Place } from '../memory/host-stores.ts'
import { startTestHost } from './engine-host.fixture.ts'
import type { VantrelEngineOptions } from './options.ts'
import { setConversation, setCwd } from './selection.ts'
import { beginningOf } from './sessions.ts'
import { startEngine } from './start.ts'

let host: Awaited<ReturnType<typeof startTestHost>>
afterEach(() => host.close())

const start = (options: Partial<VantrelEngineOptions> = {}) =>
  startTestHost({ answers: Array(9).fill(['Fine.']), host: options })

/**
 * Returns the real path, because the tests compare it literally with what the model was told, and
 * a folder may be reached through a link.
 */
const folder = async (name: string) => {
  await mkdir(join(host.folder, name), { recursive: true })
  return realpath(join(host.folder, name))
}

/** Where the agent worked when it answered last. */
const lastPlace = () => {
  // A refused turn sends no request, so after a refusal this still tells the place of the turn
  // before.
  const [system] = host.model.requests.at(-1)!.body.messages
  return /^Working folder: (.*)$/m.exec(system!.content)?.[1]
}

const ask = (text: string, options = {}) => host.ask(text, { conversationId: 'shop', ...options })

/** A conversation of another device that works there. */
const archiveWith = (places: Record<string, Place>) =>
  ({
    // Looks the place up at each call, so a test may add places after the host has started.
    placeOf: (id: string) => places[id],
    save: async () => {},
    isIncomplete: () => false,
  }) as unknown as ConversationArchive

test('a conversation stays where it began, whatever folder is open when it goes on', async () => {
  host = await start()
  const [shop, blog, other] = [await folder('shop'), await folder('blog'), await folder('other')]
  setCwd(host.ctx, shop)
  // Fixes `shop` as the open folder of this conversation. The later `setCwd` moves only the shown
  // conversation, `blog`, so the first turn here still begins in `shop`.
  beginningOf(host.ctx, 'shop') // as soon as it is said, while its documents are read
  setConversation(host.ctx, 'blog')
  setCwd(host.ctx, blog)
  await ask('Open it')
  expect(lastPlace()).toBe(shop)

  await host.restart()
  // No conversation is shown after the restart, so this changes the folder for new ones and moves
  // none. The place of `shop` comes from its stored session.
  setCwd(host.ctx, blog)
  await ask('Go on')
  expect(lastPlace()).toBe(shop)
  // A script names another folder, and it stays there. The open one is nobody's business.
  await ask('Go there', { cwd: other, isBehind: true })
  // Names no folder, yet works in `other`: the turn before has kept it as the conversation's
  // `cwd`, which goes before the session's.
  await ask('Go on')
  expect([lastPlace(), host.ctx.cwd, host.ctx.activeConversationId]).toEqual([other, blog, 'shop'])
})

test('a prompt that a crash has left begins where it was said, and one of a phone in the open folder', async () => {
  host = await start({
    archive: archiveWith({ phone: { folder: '', isForeign: true } }),
    readLeftPrompt: async (prompt) => JSON.parse(prompt),
  })
  const [shop, blog] = [await folder('shop'), await folder('blog')]
  setCwd(host.ctx, shop)
  // The beginning is stored along with the prompt, since the host's own memory of it ends with the
  // restart.
  const prompt = { text: 'Read it', conversationId: 'shop', model: 'test/small', ...beginningOf(host.ctx, 'shop') }
  // Accepted but never sent, which is the state that a crash leaves.
  await Effect.runPromise(Effect.flatMap(startEngine(host.ctx), ({ accepted }) => accepted.add({ prompt })))
  await host.restart()
  setCwd(host.ctx, blog)
  await ask('Read it', { isRetry: true })
  expect(lastPlace()).toBe(shop)
  // The archive lists this one with an empty folder, so the folder open at its first prompt
  // counts, which is `blog` by now.
  await ask('Where are you?', { conversationId: 'phone' })
  expect(lastPlace()).toBe(blog)
})

test('a conversation whose folder is gone works nowhere, until its person chooses one', async () => {
  host = await start()
  const shop = await folder('shop')
  await ask('Open it', { cwd: shop })
  await rename(shop, `${shop}-old`)
  const text = `Choose below where this chat works.\n${shop} isn't there.`
  expect(await ask('Go on')).toMatchObject({ ending: 'error', text })
  setConversation(host.ctx, 'shop')
  // Moves the shown conversation, so the retry finds the chosen folder before the missing one.
  setCwd(host.ctx, `${shop}-old`)
  await ask('Go on', { isRetry: true })
  expect(lastPlace()).toBe(`${shop}-old`)
  // The first turn and the retry; the refused one in between never reached the model.
  expect(host.model.requests).toHaveLength(2)
})

test('a folder that another device has named is a place only once a person has opened it here', async () => {
  const places: Record<string, Place> = { windows: { folder: String.raw`C:\shop`, isForeign: true } }
  const opened = new Set<string>()
  host = await start({ archive: archiveWith(places), wasOpened: (path) => opened.has(path) })
  const shop = await folder('shop')
  places.shop = { folder: shop, isForeign: true }
  for (const [conversationId, { folder }] of Object.entries(places)) {
    // Asks twice in one run and once after a restart, because a refused prompt gets a session,
    // too, and that must stay foreign both in memory and as stored.
    for (const again of [async () => {}, async () => {}, host.restart]) {
      await again()
      // Refused for `shop` as well, though that folder exists here: being there isn't enough while
      // `wasOpened` denies it.
      const refused = await ask('Go on', { conversationId, isRetry: true })
      const where = `It works in ${folder} on another computer.`
      expect(refused.text).toBe(`Choose below where this chat works.\n${where}`)
    }
  }
  expect(host.model.requests).toHaveLength(0)

  setConversation(host.ctx, 'shop')
  // Choosing the folder by hand clears `isForeign` without any entry in `opened`. The restart
  // below shows that the move was stored: the directory no longer ends with the separator that
  // marks a foreign one.
  setCwd(host.ctx, shop)
  await ask('Go on', { isRetry: true })
  await host.restart()
  await ask('Go on')
  expect(lastPlace()).toBe(shop)

  // Known from other chats.
  opened.add(shop)
  places.third = { folder: shop, isForeign: true }
  await ask('Go on', { conversationId: 'third' })
  expect(lastPlace()).toBe(shop)
})

test('a conversation whose tools run on another computer needs no folder here', async () => {
  let isThere = true
  host = await start({
    archive: archiveWith({ shop: { folder: '/far/shop', isForeign: true } }),
    // Runs before the place is looked up. With the binding set, a foreign folder that can't be
    // used here gives a turn without a folder instead of a refusal.
    async reachExecutionHost(id) {
      if (!isThere) throw new Error('lab is away.')
      host.ctx.conversations.get(id)!.remoteExecution = {
        hostId: 'lab',
        hostLabel: 'lab',
        cwd: '/far',
        bundle: { client: { stepZeroProbe: async () => null } },
      }
    },
  })
  expect(await ask('Go on')).toMatchObject({ ending: 'finished' })
  // The hook's own message becomes the refusal, though the binding of the first turn is still
  // there.
  isThere = false
  expect(await ask('Go on')).toMatchObject({ ending: 'error', text: 'lab is away.' })
})
