/*
 * Checks that logging out removes a person's words from the screen and from the memory of the main
 * process. One signed-in chat, one side question and one local chat put distinct words into the
 * program. Heap snapshots, requested by a signal, are then searched for these words before and
 * after the logout. The first search has to find something, or the second would prove nothing.
 */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startChatModelPeer } from '#test/peers/chat-model.ts'
import { startCloudPeer } from '#test/peers/cloud.ts'
import { openProgram } from './person.ts'

test('whoever logs out takes their words along, also from "Local"', async () => {
  const home = await mkdtemp(path.join(tmpdir(), 'vantrel-next-person-'))
  const cloud = await startCloudPeer()
  // One answer for each question in turn: the chat, the side question and the local chat.
  const model = await startChatModelPeer({ answers: [['I like hyssop.'], ['And fennel.'], ['Sorrel it is.']] })
  // The options for Node make the process write a heap snapshot into the home folder when it gets
  // SIGUSR2, which heapOf relies on.
  const program = await openProgram(home, {
    VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, ''),
    VANTREL_API_ORIGIN: cloud.origin,
    NODE_OPTIONS: `--heapsnapshot-signal=SIGUSR2 --diagnostic-dir=${home}`,
  })
  onTestFinished(async () => {
    await program.quit()
    await Promise.all([cloud.close(), model.close()])
    await rm(home, { recursive: true, maxRetries: 5 })
  })
  await program.signIn('ada@example.org')
  await program.waitFor('app-sidebar', 'Ada')
  await program.say('My garden has heliotrope')
  await program.waitFor('app-thread', 'I like hyssop.')
  expect(await program.call('ideAskBtw', { question: 'Does it need borage?' })).toMatchObject({ ok: true })
  // Switches to local use without logging out, so words from both sides are there when the logout
  // comes.
  await program.call('enterLocalOnly')
  await program.waitFor('app-sidebar', 'Local')
  await program.say('What of tarragon?')
  await program.waitFor('app-thread', 'Sorrel it is.')

  // Rare words from the three questions and their answers, in any case, so that a match can hardly
  // come from the program itself.
  const words = /heliotrope|hyssop|borage|fennel|tarragon|sorrel/gi
  const told = async () => [...(await heapOf(program.pid, home)).matchAll(words)].map(([word]) => word)
  expect(new Set(await told())).toContain('heliotrope') // else the next look would find nothing either
  await program.call('authLogout')
  await program.waitFor('app-sidebar', 'No threads')
  // The screen has to be clear before the memory is worth looking at.
  await expect.poll(() => program.run<string>('document.body.innerText')).not.toMatch(words)
  // Each poll takes a new snapshot, which gives the program time to let go of what it still holds.
  await expect.poll(told).toEqual([])
})

/** All that the main process remembers, as text. */
async function heapOf(pid: number, folder: string): Promise<string> {
  const snapshots = async () => (await readdir(folder)).filter((name) => name.endsWith('.heapsnapshot'))
  // Old snapshots go first, so that the one file found afterwards is the one asked for here.
  for (const name of await snapshots()) await rm(path.join(folder, name))
  process.kill(pid, 'SIGUSR2')
  let heap = ''
  const isWhole = async () => {
    const [name] = await snapshots()
    heap = name ? await readFile(path.join(folder, name), 'utf8') : ''
    // The file is JSON and is written bit by bit. It counts as whole once its closing brace is
    // there.
    return heap.trimEnd().endsWith('}')
  }
  await expect.poll(isWhole, { interval: 500 }).toBe(true)
  return heap
}
