/*
 * Runs four scripted turns of one conversation in a test runtime and checks which folder the model
 * hears of and whether the window follows.
 */
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { personLeaves } from '../../base/person.ts'
import { startTestRuntime } from '../../program/runtime.fixture.ts'

test('a script works in its own folder, and the window stays with whoever is typing there', async () => {
  const { model, page, runtime, say } = await startTestRuntime({ answers: [['One.'], ['Two.'], ['Three.'], ['Four.']] })
  const blog = runtime.activeCwd
  const shop = path.join(blog, 'shop')
  mkdirSync(shop)
  const script = (turn: object) =>
    runtime.tavikControl.runTurn({ conversationId: 'shop', prompt: 'Plant a tree.', ...turn })
  // The folder is looked for in the first message of the latest request, so this has to be asked
  // right after the turn in question.
  const isInShop = () => model.requests.at(-1)!.body.messages[0].content.includes(shop)

  // Also beside a new chat.
  await script({ cwd: shop })
  // The turn has run, yet the window's folder and its empty choice of conversation are unchanged.
  expect([isInShop(), runtime.activeCwd, runtime.engine.getActiveConversationId()]).toEqual([true, blog, ''])
  await page.hears({ kind: 'programmatic_prompt', focusConversation: false })
  say({ method: 'setConversation', conversationId: 'blog' })
  expect(await script({})).toMatchObject({ cwd: shop })
  expect(isInShop()).toBe(true)
  await script({ cwd: shop, executionHost: 'local' })
  await runtime.splitRouting.applyExecutionTarget('local', blog, 'other')
  const folderOf = async (id: string) => (await runtime.engine.findPlace(id)).folder
  // `blog` was only opened in the window and never given a folder, hence the empty string.
  expect(await Promise.all(['blog', 'shop', 'other'].map(folderOf))).toEqual(['', shop, blog])

  personLeaves() // as after a restart
  await script({ syncUi: true })
  expect(isInShop()).toBe(true)
  await page.hears({ kind: 'programmatic_prompt', focusConversation: true })
})
