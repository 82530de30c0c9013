/*
 * Gives placesFromHere some variables that it takes and some that it leaves out.
 */
import { expect, test } from 'vitest'
import { placesFromHere } from './leave-start-folder.ts'

test('files that were named from the folder of the start are found from elsewhere', () => {
  // Left out are 'none', which is no file here, the empty place, and the ID, whose name isn't that
  // of a place.
  const env = {
    VX_QUORLIX_QWEN4_MODEL_PATH: './package.json',
    NODE_EXTRA_CA_CERTS: 'package.json',
    VX_BROWSER_PATH: 'none',
    VX_INDEX_DIR: '',
    VX_FAST_MODEL_ID: 'main',
  }
  const file = `${process.cwd()}/package.json`
  expect(placesFromHere(env)).toEqual({ VX_QUORLIX_QWEN4_MODEL_PATH: file, NODE_EXTRA_CA_CERTS: file })
})
