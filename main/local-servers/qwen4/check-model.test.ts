/*
 * Runs the model check on real files: one that the launcher accepts, and a copy with one word
 * changed, which it must refuse with a message for people.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { writeModelFile } from '#test/peers/model-file.ts'
import { writeServerProgram } from '../server-program.fixture.ts'
import { refuseUnknownModel } from './check-model.ts'

const launcher = path.join(import.meta.dirname, '../../../resources/quorlix/quorlix-qwen4-serve')

// Latin1 keeps each byte as one character, and both words have five letters, so the copy differs
// in that word alone and no length or offset shifts. Without a program the check returns at once,
// so even the unknown file passes.
test('a model that its program can not run is refused, unless the program can not tell', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'check-model-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const known = await writeModelFile(folder)
  const unknown = path.join(folder, 'unknown.gguf')
  const text = await readFile(known, 'latin1')
  await writeFile(unknown, text.replace('llama', 'lemma'), 'latin1')
  const look = (file: string, program: string | null = launcher) => refuseUnknownModel(file, program, process.env)
  await look(known)
  await expect(look(unknown)).rejects.toThrow(/^The program can't run this kind of model: import another\.\n.*'lemma'/)
  await look(
    unknown,
    writeServerProgram(path.join(folder, 'other'), () => ({ ok: true })),
  )
  await look(unknown, null)
})
