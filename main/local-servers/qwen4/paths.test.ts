/*
 * Lays out files in a temporary folder and checks which model and companions
 * `resolveQwen4LocalPaths` picks from them. `find` makes the folder, resolves and cuts paths down
 * to names, so that the table can state plain file names.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { resolveQwen4LocalPaths } from './paths.ts'

const homeDir = mkdtempSync(path.join(tmpdir(), 'paths-'))
afterAll(() => rmSync(homeDir, { recursive: true }))

const variants = [
  { id: 'qwen4-35b-a3b-q8_0', fileName: 'large.gguf' },
  { id: 'qwen4-35b-a3b-iq2xs', fileName: 'a-1.gguf', shards: [{ fileName: 'a-1.gguf' }, { fileName: 'a-2.gguf' }] },
]

/** What is found when these files are there; the folder of programs and models is the same. */
function find(files: string[], env: NodeJS.ProcessEnv = {}, preferred?: string) {
  // A new folder for each call keeps the files of one case from being found in another.
  const folder = mkdtempSync(path.join(homeDir, 'f-'))
  for (const file of ['quorlix-qwen4-serve', 'qwen4-kernels-cuda.cu', ...files]) {
    writeFileSync(path.join(folder, file), 'content')
  }
  // Platform and processor are fixed, so that the result doesn't depend on the computer that runs
  // the test.
  const places = { platform: 'linux', arch: 'x64', homeDir: folder, resourcesPath: folder } as const
  const found = resolveQwen4LocalPaths(
    { ...places, env: { VX_QUORLIX_QWEN4_MODEL_DIR: folder, ...env } },
    variants,
    preferred,
  )
  const names = Object.entries(found).map(([key, value]) => [
    key,
    typeof value === 'string' ? path.basename(value) : value,
  ])
  return Object.fromEntries(names)
}

// Names are sorted before one is picked: 'mmproj-' and 'mtp-' stand before 'own.GGUF' and would
// win if companions weren't passed over. Likewise 'a.gguf' precedes 'large.gguf', which wins only
// through the catalogue.
test.for([
  [
    'any model of the person, with its companions',
    ['mmproj-Qwen4-35B-A3B-x.gguf', 'mtp-qwen4-35b-a3b-x.gguf', 'own.GGUF'],
    {
      modelPath: 'own.GGUF',
      variantId: null,
      mtpPath: 'mtp-qwen4-35b-a3b-x.gguf',
      mmprojPath: 'mmproj-Qwen4-35B-A3B-x.gguf',
    },
  ],
  [
    'a model of the catalogue before others',
    ['a.gguf', 'large.gguf'],
    { modelPath: 'large.gguf', variantId: 'qwen4-35b-a3b-q8_0' },
  ],
  [
    'only the first of several files',
    ['big-00001-of-00002.gguf', 'big-00002-of-00002.gguf'],
    { modelPath: 'big-00001-of-00002.gguf' },
  ],
  [
    'no model of which a file is missing',
    ['a-1.gguf.part', 'big-00001-of-00002.gguf'],
    { modelPath: null, installed: false },
  ],
] as const)('%s', ([, files, found]) => {
  expect(find([...files])).toMatchObject(found)
})
