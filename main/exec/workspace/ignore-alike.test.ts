/*
 * Runs `ignoreAlike` against a real git repository and checks when a copy's name joins
 * `.git/info/exclude`, and that git then hides this copy without hiding a file of a similar name.
 */
import { readFile, rename, symlink, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, test } from 'vitest'
import { ignoreAlike } from './ignore-alike.ts'
import { project } from './project.fixture.ts'

test('git ignores a copy as it does the file, and only the copy', async () => {
  const { folder, git, write } = await project()
  const at = (name: string) => path.join(folder, name)
  const hide = (file: string, copy: string) => ignoreAlike(at(file), at(copy))
  // No repository stands here yet, so the call has to end without an error.
  await hide('.env', '.env (before)')
  git('init', '-q')
  const list = at('.git/info/exclude')
  // Without a line break at its end, the first name added must bring one, or it would become part
  // of this comment.
  await writeFile(list, '# mine')
  await write({ '.gitignore': '.env\n*.key\n!kept*\n/a/[[]id[]]*.env', 'a.txt': '' })
  await hide('a.txt', 'a (before).txt')
  await hide('own.key', 'own (before).key')
  expect(await readFile(list, 'utf8')).toBe('# mine')

  // Unescaped, `[id]*` would be a pattern that also fits `a/i (before)`, which git must go on
  // taking.
  const copies = ['.env (before)', 'a/[id]* (before)']
  await hide('.env', copies[0]!)
  await hide('a/[id].env', copies[1]!)
  await write(Object.fromEntries([...copies, 'a/i (before)'].map((name) => [name, 'KEY=1'])))
  git('add', '-A')
  expect(git('ls-files').trim().split('\n')).toEqual(['.gitignore', 'a.txt', 'a/i (before)'])

  // `!kept*` in `.gitignore` outranks the exclude list, so adding the name there doesn't help.
  await expect(hide('.env', 'kept')).rejects.toThrow('wants git to take')
  await rename(list, at('elsewhere'))
  await symlink('../../elsewhere', list)
  await expect(hide('.env', '.env (before 2)')).rejects.toThrow('stands elsewhere')
  expect(await readFile(at('elsewhere'), 'utf8')).not.toContain('before 2')
})
