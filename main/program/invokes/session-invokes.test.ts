/*
 * Lets a scripted agent run real shell commands in a project folder, then undoes its work through
 * the session invokes. `startChat` prepares the folder and sends one prompt per command, each
 * waiting for the turn before it to end. Most checks then compare the answers of the invokes with
 * the files on the disk.
 */
import { existsSync } from 'node:fs'
import { mkdir, rename } from 'node:fs/promises'
import path from 'node:path'
import { expect, test } from 'vitest'
import { startTestRuntime } from '../runtime.fixture.ts'
import { dispatchIdeInvoke } from './dispatch-ide-invoke.ts'

const shell = (command: string) => [{ call: 'shell', input: { command } }]

async function startChat(...commands: string[]) {
  const answers = [...commands.flatMap((command) => [shell(command), ['Done.']]), ['I see.']]
  const started = await startTestRuntime({ answers })
  const { page, runtime, say } = started
  const ask = async (text: string) => {
    // Emptied so that the `ended` of an earlier prompt isn't taken for the end of this one.
    page.told.length = 0
    say({ method: 'submit', conversationId: 'c1', text })
    await page.hears({ kind: 'ended', conversationId: 'c1' })
  }
  // The program's own data lie beside it.
  const folder = path.join(runtime.activeCwd, 'project')
  await mkdir(folder)
  runtime.applyWorkingDirectory(folder)
  say({ method: 'setConversation', conversationId: 'c1' })
  for (const _ of commands) await ask('Make them')
  const invoke = (method: string, params = {}) =>
    dispatchIdeInvoke(runtime, { method, params: { conversationId: 'c1', ...params } })
  return { ...started, ask, invoke, folder }
}

test('what may be somebody else’s work waits for a second press, and the agent hears what has stayed', async () => {
  // A program that works for 2 seconds may not have been the only one that wrote.
  const { ask, folder, invoke, model } = await startChat(
    `cat > make.sh <<'EOF'
sleep 2.2
for name in a b; do echo $name > $name.txt; done
EOF`,
    'sh make.sh',
  )
  const [a, b] = ['a.txt', 'b.txt'].map((name) => path.join(folder, name)) as [string, string]
  const undone = await invoke('ideRevertSession', { prompt: 'Make them' })
  expect(undone).toMatchObject({ ok: true, skippedFiles: [], unclearFiles: expect.arrayContaining([a, b]) })
  // The second press undoes what was waiting, except `b`. The 7 is no path and must not upset the
  // call.
  expect(await invoke('ideRevertUnclear', { except: [b, 7] })).toMatchObject({ ok: true, unclearFiles: [] })
  expect([a, b].map(existsSync)).toEqual([false, true])
  await ask('And now?')
  expect(JSON.stringify(model.requests.at(-1)?.body.messages.at(-1))).toContain(`Not undone: ${b}`)
})

test('a chat that is opened anew still knows what waits for a second press', async () => {
  // Sleeps past 2 seconds as well, so that `a.txt` is unclear and the first undo leaves it
  // waiting.
  const { folder, invoke } = await startChat('sleep 2.2; ls > /dev/null; sh -c "echo a > a.txt"')
  const unclearFiles = [path.join(folder, 'a.txt')]
  await invoke('ideRevertSession')
  expect(await invoke('ideLoadLocalConversation', { id: 'c1' })).toMatchObject({ canPutBack: true, unclearFiles })
})

test('nothing is undone into a second project when the first has another name by now', async () => {
  const { folder, invoke } = await startChat('mkdir -p src; echo a > src/a.txt')
  // The folder that the turn worked in is gone now. Undoing must fail and name it, and must not
  // create it anew to have somewhere to write.
  await rename(folder, `${folder}-new`)
  expect(await invoke('ideRevertSession')).toMatchObject({ ok: false, error: expect.stringContaining(folder) })
  expect(existsSync(folder)).toBe(false)
})
