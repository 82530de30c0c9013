/*
 * Checks when the status decoders give null and which defaults fill a sparse record.
 */
import { expect, test } from 'vitest'
import { decodeErgoStatus, decodeFireworksStatus, decodeSubqStatus } from './status.ts'

test('only what tells of the right thing is a status', () => {
  expect([decodeErgoStatus({ model: 'm' }), decodeSubqStatus(null), decodeFireworksStatus([])]).toEqual([
    null,
    null,
    null,
  ])
  // `configured` alone is enough to be a status; the text '8' isn't read as a number, and
  // `takesTools` is true unless told otherwise.
  expect(decodeErgoStatus({ configured: true, error: ' ', gpus: '8' })).toEqual({
    url: '',
    configured: true,
    reachable: false,
    refusesKey: false,
    model: null,
    backend: null,
    gpus: null,
    specK: null,
    maxCtx: null,
    contextTokens: null,
    takesTools: true,
    latencyMs: null,
    error: null,
    hasApiKey: false,
    checkedAtMs: 0,
  })
})
