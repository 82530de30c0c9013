/*
 * Checks as what kind of place a path counts, and which drive a name in bash means. Where links or
 * repositories matter, real ones are made below the temporary folder, since `placesHere` reads the
 * disk itself, and they are deleted when the test ends. The test about the home folder only names
 * paths there and writes nothing.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { kindOfPlace, placeInBash, placesHere } from './places.ts'

test('a link belongs to where it leads, also when nothing is there yet', () => {
  const project = mkdtempSync(path.join(tmpdir(), 'vantrel-places-'))
  onTestFinished(() => rmSync(project, { recursive: true }))
  const link = (name: string, target: string) => symlinkSync(target, path.join(project, name))
  link('out', '/etc')
  link('planned', '/etc/none/yet')
  link('circle', 'circle')
  const places = placesHere([project], ['/etc/vantrel'])
  const kinds = ['a/b', 'out/hosts', 'planned', 'circle', 'out/vantrel/key'].map((name) =>
    kindOfPlace(places, path.join(project, name)),
  )
  // `circle` comes back to itself while it is looked up, finds the name noted for it beforehand
  // and so stays in the project. `out/vantrel/key` leads to `/etc/vantrel/key`, which a secret
  // folder holds and no own one does.
  expect(kinds).toEqual(['own', 'outside', 'outside', 'own', 'private'])
})

test('what leads through a process leads elsewhere for a command', () => {
  const project = mkdtempSync(path.join(tmpdir(), 'vantrel-places-'))
  onTestFinished(() => rmSync(project, { recursive: true }))
  // Worked out as text, this target would be `/proc/.ssh/id`, and the process would be gone from
  // it. So `..` has to stay until the links before it are followed.
  symlinkSync('/proc/self/cwd/../../.ssh/id', path.join(project, 'notes.txt'))
  symlinkSync('notes.txt', path.join(project, 'again.txt'))
  const files = ['notes.txt', 'again.txt', '/proc/self/cwd/a', '/proc/thread-self/root/a', '/proc/1/fd/3', '/proc/stat']
  const kinds = files.map((file) => kindOfPlace(placesHere([project], []), path.resolve(project, file)))
  expect(kinds).toEqual(['private', 'private', 'private', 'private', 'private', 'outside'])
})

test('in the home folder, a project has no part in what other programs keep there', () => {
  const kindsIn = (project: string, names: string[]) =>
    names.map((name) => kindOfPlace(placesHere([path.join(homedir(), project)], []), path.join(homedir(), name)))
  // The project is the home folder itself, so what is hidden right in it counts as outside, but
  // for names such as `.env`. `a/.b` is hidden one level deeper and stays own.
  expect(kindsIn('', ['.bashrc', '.config/nvim/init.lua', '.env', '.git/a', '.gitignore', '.venv/a', 'a/.b'])).toEqual([
    ...['outside', 'outside', 'own', 'own', 'own', 'own', 'own'],
  ])
  // This project lies deeper than the home folder, so the same file is its own.
  expect(kindsIn('.config/nvim', ['.config/nvim/init.lua'])).toEqual(['own'])
})

test('among temporary files, other projects belong to somebody', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-places-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  for (const name of ['app/inner/.git', 'other/.git', 'loose']) mkdirSync(path.join(folder, name), { recursive: true })
  writeFileSync(path.join(folder, 'other/a'), '')
  const kinds = (begun: number) => {
    const places = placesHere([path.join(folder, 'app')], [], begun)
    return ['app/inner', 'loose', 'l*', 'new/a', 'other', 'other/a', '', '*'].map((name) =>
      kindOfPlace(places, path.join(folder, name)),
    )
  }
  // With a time one second ahead, the repositories just made are older than the chat. `app/inner`
  // stays own because it lies in the session's folder. The folder itself is outside for the
  // repository right in it, and `*` because the gravest of the files found counts.
  expect(kinds(Date.now() + 1000)).toEqual(['own', 'own', 'own', 'own', 'outside', 'outside', 'outside', 'outside'])
  // What the chat itself has cloned there is free.
  expect(new Set(kinds(0))).toEqual(new Set(['own']))
})

test('on Windows, commands have several names for a drive', () => {
  // Made before the platform is replaced, so that folders are looked up in the manner of the real
  // one.
  const places = placesHere([], [])
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32')
  onTestFinished(() => platform.mockRestore())
  const names = ['/d', 'd:', 'D:a', 'D:/a', '/d/a', '/data', 'ab:c'].map((name) => placeInBash(name, places))
  // Only a single letter makes a drive, so `/data` and `ab:c` stay as they are.
  expect(names).toEqual(['D:/', 'D:/', 'D:/a', 'D:/a', 'D:/a', '/data', 'ab:c'])
})
