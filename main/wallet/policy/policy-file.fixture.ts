/*
 * Compiles the wallet policy into a temporary folder before the tests and removes it afterwards.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll } from 'vitest'
import { compileWalletPolicy } from '#platform/wallet-policy/build.ts'

/** The real rules, compiled for the tests of one file. */
export function compiledPolicy(): () => string {
  let folder = ''
  beforeAll(async () => {
    folder = await mkdtemp(path.join(tmpdir(), 'wallet-policy-'))
    await writeFile(path.join(folder, 'policy.wasm'), await compileWalletPolicy())
  })
  afterAll(() => rm(folder, { recursive: true }))
  // The folder gets its name in beforeAll, so the path may be asked for only from then on.
  return () => path.join(folder, 'policy.wasm')
}
