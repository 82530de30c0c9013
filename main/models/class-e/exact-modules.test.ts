/*
 * Writes small modules to a temporary folder and calls them through one registry, to see how it
 * treats sound, inconsistent, contradicting and changed ones.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { ClassEModuleRegistry } from './exact-modules.ts'

/** A module of no layers: each output is a sum of the numbers, weighed by a row. */
function writeModule(folder: string, name: string, rows: readonly (readonly number[])[], more = {}) {
  // The rows lie one after another as 64-bit floats. A row has one weight more than there are
  // inputs, and the first belongs to a constant 1.
  const data = Buffer.from(Float64Array.from(rows.flat()).buffer)
  const width = rows[0]!.length
  // Values in more come later in the header and replace these, which lets a test declare a shape
  // that its weights don't have.
  const about = { format: 'exec-vm-v1', dtype: 'F64', layers: '0', width, inputs: width - 1, outputs: rows.length }
  const tensor = { dtype: 'F64', shape: [rows.length, width], data_offsets: [0, data.length] }
  const header = Buffer.from(JSON.stringify({ __metadata__: { ...about, ...more }, 'readout.W_out': tensor }))
  // A safetensors file starts with the length of its JSON header in 8 little-endian bytes;
  // data_offsets count from the end of that header.
  const length = Buffer.alloc(8)
  length.writeBigUInt64LE(BigInt(header.length))
  mkdirSync(path.join(folder, name), { recursive: true })
  writeFileSync(path.join(folder, name, 'manifest.json'), JSON.stringify({ name }))
  writeFileSync(path.join(folder, name, 'weights.safetensors'), Buffer.concat([length, header, data]))
}

test("a person's own modules calculate, unless they were changed or contradict the program", () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'modules-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeModule(folder, 'sum', [
    [1, 0, 0],
    [0, 1, 1],
    [0, 0.5, 0],
    [0, -0.5, 0],
  ])
  writeModule(folder, 'vx-exec-conf-lint', [
    [1, 0, 0, 0, 0, 0, 0],
    [0, 0, 0, 0, 0, 0, 0],
    [0, 0, 0, 0, 0, 0, 0],
  ])
  writeModule(folder, 'narrow', [[1, 0]], { outputs: 9 })
  const modules = new ClassEModuleRegistry(folder)

  // The halves give 2.5 and -2.5, which become 3 and -3: ties are rounded away from zero, unlike
  // with Math.round.
  expect(modules.invoke(' sum ', [5, 2])).toMatchObject({ ok: true, moduleId: 'sum', outputs: [1, 7, 3, -3] })
  expect(modules.invoke('sum', [1])).toMatchObject({ code: 'arity_mismatch', outputs: [0, 0, 0, 0] })
  expect(modules.invoke('narrow', [1]).code).toBe('unknown_module')
  expect(modules.invoke('vx-exec-conf-lint', [3, 3, 1, 1, 0, 0]).ok).toBe(true)
  // These weights answer 1, 0, 0 whatever the input. That agrees with the built-in function for
  // the balanced call above, but not for 3 against 2.
  expect(() => modules.invoke('vx-exec-conf-lint', [3, 2, 1, 1, 0, 0])).toThrow(
    '[Class-E Parity Fault] vx-exec-conf-lint weight output [1,0,0] != CPU [0,1,0]',
  )

  // The same registry has to be used here, since it already knows the earlier weights.
  writeModule(folder, 'sum', [[1, 0, 0]])
  expect(modules.invoke('sum', [5, 2]).code).toBe('weight_digest_mismatch')
})
