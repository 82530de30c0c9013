/*
 * Tests local commands from the request for approval to the end of the processes. Some go through
 * the tool as an agent would, with a real shell and folder; others call `runCommand` directly to
 * set limits too small for the tool. The last checks how a command is split into pages for the
 * dialog.
 */
import { readFile, symlink } from 'node:fs/promises'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import type { ConfirmCommand } from './confirm-command.ts'
import { pagesOf } from './confirm-command.ts'
import { startTestHost } from './host-backend.fixture.ts'
import { runCommand } from './run-command.ts'

test('a command runs only when the person allows it', async () => {
  const asked: Parameters<ConfirmCommand>[0][] = []
  // `push` gives the new length: the first request gives 1 > 1, a no, and the second 2 > 1, a yes.
  const confirmCommand: ConfirmCommand = async (request) => asked.push(request) > 1
  const { call, folder } = await startTestHost({ confirmCommand })
  const run = () => call('RunLocalCommand', { command: ' echo hi; echo no >&2; exit 3 ', reason: 'To see.' })
  expect(await run()).toMatchObject({ approved: false, output: 'User declined RunLocalCommand request.' })
  // The person sees the command without its outer spaces, and the workspace as the folder when the
  // agent names none.
  expect(asked).toEqual([{ command: 'echo hi; echo no >&2; exit 3', cwd: folder, reason: 'To see.' }])
  expect(await run()).toEqual({
    approved: true,
    exitCode: 3,
    timedOut: false,
    truncated: false,
    output: 'hi\n\nno\n\nThe command failed with exit code 3.',
  })
})

test('a long output is kept in the workspace, and never outside of it', async () => {
  const { call, folder, root } = await startTestHost()
  // Prints 40,000 zeros, 8,000 more than an answer holds.
  const command = "printf '%040000d' 0"
  // `cwd` lies outside the workspace on purpose: the file must still land inside it.
  const { output, spilledPath, truncated } = await call('RunLocalCommand', { command, cwd: root })
  expect(truncated).toBe(true)
  expect(output).toMatch(
    /^0{32000}\n\n\[Output exceeded 32000 characters \(40000 total\); full output saved to \.context/,
  )
  expect(path.relative(folder, spilledPath)).toMatch(/^\.context\/vantrel\/run-local-command-output-.{12}\.txt$/)
  expect(await readFile(spilledPath, 'utf8')).toHaveLength(40_000)

  const other = await startTestHost()
  // The link leads the spill folder out of the second workspace, so writing there must be refused.
  await symlink(root, path.join(other.folder, '.context'))
  await expect(other.call('RunLocalCommand', { command })).rejects.toThrow('Refusing to spill')
})

// Each command leaves a `sleep` in the background, which has to end along with the shell.
test.each([
  ['sleep 60 & wait', { timeoutMs: 100, maxOutputBytes: 100 }, 'it ran for 100 ms'],
  ['sleep 60 & yes', { timeoutMs: 20_000, maxOutputBytes: 100 }, 'it printed more than 100 bytes'],
])('%s ends as a whole at a limit', async (command, limits, reason) => {
  // `echo $$` prints the shell's process id first, so `parseInt` can read it from the output
  // later.
  const { timedOut, exitCode, output } = await runCommand(`echo $$; ${command}`, '/', limits)
  expect([timedOut, exitCode]).toEqual([true, 1])
  expect(output).toContain(`The command was ended: ${reason}.`)
  // A negative id means the whole process group, and signal 0 only asks whether it exists. ESRCH
  // means that nothing of it is left.
  const isThere = () => process.kill(-Number.parseInt(output, 10), 0)
  await vi.waitFor(() => expect(isThere).toThrow('ESRCH'))
})

test('what a command leaves in the background holds nobody up', async () => {
  const begin = Date.now()
  const end = await runCommand('sleep 60 & echo done', '/', { timeoutMs: 30_000, maxOutputBytes: 100 })
  expect(end).toEqual({ exitCode: 0, timedOut: false, output: 'done\n' })
  // Far below both the 60 seconds of the `sleep` and the limit of 30, so neither was waited for.
  expect(Date.now() - begin).toBeLessThan(10_000)
  // A missing folder is told as output instead of a rejection, and the limit of one byte doesn't
  // cut the message.
  expect((await runCommand('true', '/nowhere', { timeoutMs: 1000, maxOutputBytes: 1 })).output).toBe(
    'There is no folder /nowhere.',
  )
})

test('the person reads the whole command, page by page, with what hides in it', () => {
  const command = `${'echo a\n'.repeat(20)}echo ${'b'.repeat(2000)}\n\n`
  const pages = pagesOf(`${command}\u202Erm`)
  expect(pages.map(({ length }) => length)).toEqual([112, 28, 799, 799, 419])
  expect(pages.join('')).toBe(`${command}\\u{202e}rm`)
})
