/*
 * Runs real commands through `startCommand`, in those of the two shells that are installed, and
 * compares exit code, pipe codes and output. The person's own start file is set up for both
 * shells, to show that watching a pipe neither skips it nor leaks into the surroundings.
 */
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startCommand } from './processes.ts'

const shells = ['bash', 'zsh'].map((name) => `/bin/${name}`).filter(existsSync)

test.each(shells)('%s tells how each part of a pipe has ended, and the command sees nothing of it', async (shell) => {
  const folder = await mkdtemp(join(tmpdir(), 'pipe-codes-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  // Has to come before the first command: `startCommand` watches pipes only in the shell that
  // `defaultShell` would choose, and that is zsh only on macOS.
  if (shell === '/bin/zsh') runOn('darwin') // elsewhere, bash takes its place
  const outputFile = join(folder, `${basename(shell)}.out`)
  const home = join(folder, "the person's")
  await mkdir(home, { recursive: true })
  await writeFile(join(home, '.zshenv'), 'export OWN=1')
  const own = { BASH_ENV: join(home, '.zshenv'), ZDOTDIR: home }
  const run = async (command: string) => {
    await rm(outputFile, { force: true })
    const env = { SHELL: shell, PATH: process.env.PATH!, ...own }
    const { exit, pipe } = await (await startCommand({ command, cwd: folder, shell, env }, outputFile)).ended
    return { exit, pipe, output: await readFile(outputFile, 'utf8') }
  }
  expect(await run('(exit 3) | cat')).toEqual({ exit: 0, pipe: [3, 0], output: '' })
  // `head` leaves after one line, so SIGPIPE ends `yes`: 128 + 13 = 141.
  expect(await run('cd / && yes | head -n 1')).toEqual({ exit: 0, pipe: [141, 0], output: 'y\n' })
  expect(await run('echo --include=*.none | cat')).toMatchObject({ output: '--include=*.none\n' })
  const likeBash = String.raw`words='a b'; list=(c d); echo 'e\nf'; for word in $words; do echo "$word$list"; done`
  expect(await run(likeBash)).toMatchObject({ output: 'e\\nf\nac\nbc\n' })
  expect(await run('echo a | grep b; exit 4')).toEqual({ exit: 4, pipe: [0, 1], output: '' })
  // The command's trap replaces the one that writes the codes. The file then still holds the start
  // script, which isn't a row of numbers, so `pipe` stays undefined.
  expect(await run('trap "echo Bye" EXIT; false | true')).toEqual({ exit: 0, pipe: undefined, output: 'Bye\n' })
  expect(await run('set -x; true | true')).toMatchObject({ pipe: [0, 0], output: expect.not.stringContaining('echo') })
  const { output } = await run('env | grep -E "^(OWN|BASH_ENV|ZDOTDIR)=" | sort')
  expect(output).toBe(`BASH_ENV=${own.BASH_ENV}\nOWN=1\nZDOTDIR=${home}\n`)
  // Reading the codes also removes their folder.
  expect(existsSync(`${outputFile}.pipe`)).toBe(false)
})

function runOn(platform: NodeJS.Platform) {
  const own = process.platform
  Object.defineProperty(process, 'platform', { value: platform })
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: own }))
}
