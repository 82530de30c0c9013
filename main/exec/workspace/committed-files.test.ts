/*
 * Asks `committedFiles` about the same names while the project grows: without a repository,
 * without a commit, and with one.
 */
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { expect, test } from 'vitest'
import { committedFiles } from './committed-files.ts'
import { project } from './project.fixture.ts'

test('tells what the newest commit has of files, with the line ends of the folder', async () => {
  const { folder, git, write } = await project()
  const names = ['docs/[a] b.txt', 'docs/new.txt', 'gone/c.txt']
  const ask = async () =>
    (await committedFiles(names.map((name) => path.join(folder, name)))).map(({ before }) => before)
  expect(await ask()).toEqual([])
  git('init', '-q')
  expect(await ask()).toEqual([])
  // With `eol=crlf` git stores `\n` alone, so the `\r\n` expected below shows that contents are
  // converted on their way out.
  await write({ '.gitattributes': '*.txt text eol=crlf', 'docs/[a] b.txt': 'one\r\n', 'gone/c.txt': 'two\r\n' })
  git('add', '.')
  git('commit', '-qm', 'First')
  await rm(path.join(folder, 'gone'), { recursive: true })
  expect(await ask()).toMatchObject([{ data: Buffer.from('one\r\n') }, { data: Buffer.from('two\r\n') }])
  // The commit knows this name, but as a folder.
  expect(await committedFiles([path.join(folder, 'gone')])).toEqual([])
})
