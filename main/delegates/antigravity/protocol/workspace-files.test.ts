/*
 * Checks, on real files in a temporary folder, that writes through the handlers neither overwrite
 * what somebody else has saved nor damage bytes that did not decode. Both tests change the file
 * behind the handlers' back with writeFileSync.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { WorkspaceFiles } from './workspace-files.ts'

function filesOfAgent() {
  const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-files-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return { file: path.join(folder, 'notes.txt'), files: new WorkspaceFiles(folder).handlers }
}

test('what somebody saves while the agent works stays', async () => {
  const { file, files } = filesOfAgent()
  const write = (content: string) => files['fs/write_text_file']({ path: file, content })
  await write('milk\n')
  await write('milk\neggs\n')
  writeFileSync(file, 'milk\neggs\nplums\n')
  // The hash kept from the last write no longer matches, so the file stays as it is. The refusal
  // records the new hash, so a repeated write would pass even without the read below.
  await expect(write('milk\neggs\nbread\n')).rejects.toThrow('has changed since you read it')
  expect(await files['fs/read_text_file']({ path: file })).toEqual({ content: 'milk\neggs\nplums\n' })
  await write('milk\neggs\nplums\nbread\n')
  expect(readFileSync(file, 'utf8')).toBe('milk\neggs\nplums\nbread\n')
})

test('a file keeps the bytes that the agent could not read', async () => {
  const { file, files } = filesOfAgent()
  const edit = async (bytes: Buffer) => {
    writeFileSync(file, bytes)
    const { content } = await files['fs/read_text_file']({ path: file })
    await files['fs/write_text_file']({ path: file, content: `${content}!` })
  }
  const text = Buffer.from('Grüße für alle\n')
  await edit(text)
  expect(readFileSync(file, 'utf8')).toBe('Grüße für alle\n!')
  // The latin1 bytes of ö and ß are invalid UTF-8 here, between two stretches that are valid.
  const mixed = Buffer.concat([text, Buffer.from('alte Größe\n', 'latin1'), text])
  await expect(edit(mixed)).rejects.toThrow("can't be changed without damage")
  expect(readFileSync(file)).toEqual(mixed)
})
