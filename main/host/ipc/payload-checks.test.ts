/*
 * Runs the payload checks from two tables, one of payloads that are taken and one of payloads that
 * are refused, and tries the check for actions on the screen in a test of its own. The first table
 * shows how values are tidied on the way: trimmed, lowercased, cut to whole numbers, left out when
 * empty. The second pins the exact sentences of refusal, and with them which rule speaks first.
 */
import { expect, test } from 'vitest'
import {
  type PayloadCheck,
  validateComputerUseEvaluatePayload,
  validateDriftmarkKeyPayload,
  validateLocalModelEntryConfigPayload,
  validateLocalModelLoraPayload,
  validateQwen4CompanionPayload,
  validateSwarmActionPayload,
  validateSwarmAddTransferPayload,
  validateSwarmConfigPayload,
  validateSwarmRepoInfoPayload,
  validateSwarmSearchPayload,
  validateSwarmSubmitPayload,
} from './payload-checks.ts'

type Check = (payload: unknown) => PayloadCheck<object>

/**
 * In capitals, so that the accepted transfer shows the digest being lowercased; 32 pairs make the
 * 64 digits that the check wants.
 */
const sha256 = 'AB'.repeat(32)
const magnet = { magnet: 'Magnet:?xt=urn:btih:1' }
/**
 * The first two paths are blank. 17 would be one too many, but blanks go before the count is
 * taken, which leaves 15.
 */
const files = Array.from({ length: 17 }, (_, index) => (index < 2 ? ' ' : `/models/${index}.gguf`))

test.each<[Check, payload: object, value: object]>([
  [
    validateLocalModelEntryConfigPayload,
    { modelId: ' a ', activeLoraId: null, other: 1 },
    { modelId: 'a', activeLoraId: null },
  ],
  [validateLocalModelLoraPayload, { loraPath: '  ', scale: 0.5 }, { loraPath: null, scale: 0.5 }],
  [validateDriftmarkKeyPayload, { key: ' 12345678\n' }, { key: '12345678' }],
  [validateSwarmConfigPayload, { maxUploadMbps: 0 }, { maxUploadMbps: 0 }],
  [validateSwarmActionPayload, { action: 'pauseAll', filePath: ' ' }, { action: 'pauseAll' }],
  [validateSwarmSearchPayload, { query: ` ${'x'.repeat(160)} ` }, { query: 'x'.repeat(160) }],
  [
    validateSwarmAddTransferPayload,
    { ...magnet, sha256, repoId: '', expectedBytes: 12.9 },
    { ...magnet, sha256: sha256.toLowerCase(), expectedBytes: 12 },
  ],
  [
    validateSwarmAddTransferPayload,
    { webseedUrl: 'HTTP://localhost:80/x', expectedBytes: 0 },
    { webseedUrl: 'HTTP://localhost:80/x' },
  ],
  [
    validateSwarmSubmitPayload,
    { repoId: 'Qwen/Q_3.5-8B', filePaths: files },
    { repoId: 'Qwen/Q_3.5-8B', filePaths: files.slice(2), dryRun: true },
  ],
])('%o takes %j', (check, payload, value) => {
  // Strict equality tells an absent key from one that holds `undefined`, so a blank `filePath` or
  // an `expectedBytes` of 0 must really be gone from the value.
  expect(check(payload)).toStrictEqual({ ok: true, value })
})

// Where a payload breaks a rule twice, the sentence shows the order: with both speeds at -1 only
// the upload is named. The last entry loses both its paths, one blank and one with a NUL, and so
// fails by the count.
test.each<[Check, payload: unknown, error: string]>([
  [
    validateQwen4CompanionPayload,
    { companionId: 'other' },
    'Invalid Qwen4 companion payload (expected companionId "qwen4-mtp-q4km" or "qwen4-mmproj-bf16").',
  ],
  [validateLocalModelEntryConfigPayload, { modelId: ' ' }, 'modelId must be a non-empty string.'],
  [
    validateLocalModelEntryConfigPayload,
    { modelId: 'a', reasoningEffort: 'max' },
    'Invalid localModelSetEntryConfig payload.',
  ],
  [validateDriftmarkKeyPayload, { key: '1234 5678' }, 'Driftmark key must be 8..256 non-whitespace characters.'],
  [validateSwarmConfigPayload, { maxDownloadMbps: -1, maxUploadMbps: -1 }, 'maxUploadMbps must be >= 0.'],
  [validateSwarmConfigPayload, null, 'Invalid localModelSetSwarmConfig payload.'],
  [validateSwarmActionPayload, { action: 'pause', torrentId: ' ' }, 'Action "pause" requires torrentId or filePath.'],
  [validateSwarmActionPayload, { action: 'verify', filePath: 'a\nb' }, 'Invalid control characters in torrent target.'],
  [validateSwarmSearchPayload, { query: 'x'.repeat(161) }, 'Search query must be <= 160 printable characters.'],
  [validateSwarmRepoInfoPayload, { repoId: '../etc' }, 'Expected repoId in ORG/MODEL format.'],
  [
    validateSwarmAddTransferPayload,
    { pathInRepo: 'a' },
    'Provide a magnet:? URI, .torrent file, Driftmark repoId, or HTTPS WebSeed URL.',
  ],
  [
    validateSwarmAddTransferPayload,
    { webseedUrl: 'http://10.0.0.1/x' },
    'WebSeed fallback URL must use https:// (or loopback http://).',
  ],
  [validateSwarmAddTransferPayload, { ...magnet, sha256: 'ab' }, 'SHA-256 must be 64 hex characters.'],
  [
    validateSwarmSubmitPayload,
    { repoId: 'a/b', filePaths: [' ', 'a\0'] },
    'Select 1 to 16 local model weight files to publish.',
  ],
])('%o refuses %j', (check, payload, error) => {
  expect(check(payload)).toEqual({ ok: false, error })
})

test('an action on the screen names one program, and granted ones are counted once', () => {
  const proposal = { sessionId: 'ses_1', action: 'click', targetPid: 3, x: 1, y: 2 }
  const snapshot = { secureEventInputEnabled: false, lastHumanHidAgeMs: 10, windowsFrontToBack: [] }
  const payload = { proposal, snapshot, grantedPids: [3, 3, -1, 2.5] }
  expect(validateComputerUseEvaluatePayload(payload)).toEqual({
    ok: true,
    value: { proposal, snapshot, grantedPids: new Set([3]), sessionHaloActive: false },
  })
  // Changes one field of a payload that is otherwise accepted, so that the refusal can only come
  // from that field.
  const refused = (changed: object) =>
    validateComputerUseEvaluatePayload({ ...payload, proposal: { ...proposal, ...changed } })
  expect(refused({ targetPid: 12.5 })).toEqual({ ok: false, error: 'proposal.targetPid must be a positive integer.' })
  // This check has no sentence of its own for a wrong shape. The text comes from the decoder, so
  // only the name of the field is looked for.
  expect(refused({ action: 'hover' })).toMatchObject({ ok: false, error: expect.stringContaining('action') })
})
