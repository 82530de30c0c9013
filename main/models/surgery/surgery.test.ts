/*
 * Checks the path of an adapter from its raw bytes to its admission for a model. The helper builds
 * small safetensors files in memory, so the expected ranks and norms can be worked out by hand.
 * The admission test writes a model and an adapter to a temporary folder, because the digests must
 * come from real files. The remaining tests cover the limits on targets and the swarm address,
 * which is compared with an info dictionary spelled out in full.
 */
import { createHash } from 'node:crypto'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { buildSurgeryAdapterManifest } from '#shared/surgery/arms.ts'
import { buildReferenceSurgerySnapshot } from '#shared/surgery/snapshot.ts'
import { hashAdapterFile } from './adapter-file.ts'
import { inspectSafetensorsAdapter } from './adapter-inspection.ts'
import { buildAdapterBep52Magnet } from './adapter-locators.ts'
import { SurgicalAdapters } from './surgical-adapters.ts'
import { checkLoraRankAndDeltas } from './target-audit.ts'

/**
 * Carries the prefixes that the inspection cuts off, so the expected key starts at layers.3.
 */
const attention = 'base_model.model.model.layers.3.self_attn.q_proj'

/** An adapter file with the names and shapes of its tensors, and the weights of the first. */
function adapter(shapes: Record<string, readonly number[]>, weights: readonly number[] = []) {
  const data = Buffer.from(Float32Array.from(weights).buffer)
  const tensors = Object.entries(shapes).map(([name, shape], index) => {
    // Only the first tensor's offsets fit the data. The others end at 1e9, far past the buffer, so
    // they can't be measured; without weights the first is empty and has norm 0.
    return [name, { dtype: 'F32', shape, data_offsets: index === 0 ? [0, data.length] : [0, 1e9] }]
  })
  const header = Buffer.from(JSON.stringify({ __metadata__: {}, ...Object.fromEntries(tensors) }))
  const length = Buffer.alloc(8)
  // The upper four bytes of the length stay 0 from the allocation.
  length.writeUInt32LE(header.length)
  return Buffer.concat([length, header, data])
}

test('an adapter file tells which modules it changes, and how much', () => {
  const shapes = { [`${attention}.lora_A.weight`]: [32, 2048], [`${attention}.lora_B.weight`]: [2048, 32] }
  // No weights are present, so the norm is the fixed 0.1 and the delta 0.1 / 12 = 0.00833.
  const bare = inspectSafetensorsAdapter(adapter(shapes))
  expect(bare).toMatchObject({ totalEntries: 2, pairCount: 1, rank: 32, hasMoeOrGateEdits: false })
  expect(bare.normsComputedFromWeights).toBe(false)
  expect(bare.layers).toHaveLength(41)
  expect(bare.layers.filter(({ edited }) => edited)).toMatchObject([
    {
      layerIndex: 3,
      modules: [{ tensorKey: 'layers.3.self_attn.q_proj', rank: 32, l2Norm: 0.1, relFrobeniusDelta: 0.00833 }],
    },
  ])
  // NaN is skipped, so A measures the root of 0.36 + 0.64, which is 1. B is out of reach, so A's
  // norm stands alone and 1 / 12 gives 0.08333.
  const measured = inspectSafetensorsAdapter(adapter(shapes, [0.6, Number.NaN, 0.8]))
  expect(measured).toMatchObject({ normsComputedFromWeights: true, maxRelDelta: 0.08333 })

  const gate = 'model.layers.5.mlp.gate_proj.lora_A.weight'
  // Reading doesn't refuse a forbidden tensor: it is listed as offending and still counts as a
  // changed module.
  const forbidden = inspectSafetensorsAdapter(adapter({ [gate]: [8, 64], 'lm_head.lora_A': [8, 64] }))
  expect(forbidden).toMatchObject({ offendingKeys: [gate], hasMoeOrGateEdits: true, pairCount: 2 })
  expect(forbidden.layers[5]).toMatchObject({ gateFrozen: false, edited: true })
  // lm_head has no layer number and so falls to layer 0.
  expect(forbidden.layers[0]!.modules).toMatchObject([{ moduleName: 'lm_head' }])
})

// Each buffer gets one check further than the one before: 9 bytes are under the minimum of 10, ten
// zeros give length 0, a length of 9 needs 17 bytes, and the last holds valid JSON that is an
// array.
test.for([
  [Buffer.alloc(9), 'too short'],
  [Buffer.alloc(10), 'Invalid safetensors header length: 0'],
  [Buffer.from([9, 0, 0, 0, 0, 0, 0, 0, 1, 1]), 'Buffer truncated before end of safetensors JSON header (10 < 17).'],
  [Buffer.from('\x03\0\0\0\0\0\0\0[1]'), 'Safetensors header JSON is not an object.'],
] as const)('no adapter: %s', ([bytes, message]) => {
  expect(() => inspectSafetensorsAdapter(bytes)).toThrow(message)
})

test('an adapter is let in only for the very model and file that its manifest names', async () => {
  const homeDir = await mkdtemp(path.join(tmpdir(), 'surgery-'))
  onTestFinished(() => rm(homeDir, { recursive: true }))
  const [model, file] = ['model.gguf', 'adapter.gguf'].map((name) => path.join(homeDir, name))
  await writeFile(model!, 'model')
  await writeFile(file!, adapter({ [`${attention}.lora_A`]: [4, 8] }))
  const digest = (text: string | Buffer) => createHash('sha256').update(text).digest('hex')
  const { arms } = buildReferenceSurgerySnapshot()
  const { sha256, sizeBytes } = await hashAdapterFile(file!, 'qwen4')
  expect(sizeBytes).toBeGreaterThan(100)
  await expect(hashAdapterFile(homeDir, 'qwen4')).rejects.toThrow(`Not a regular file: ${homeDir}`)

  // Both digests belong to the files just written, so this manifest passes, and each refusal below
  // changes a single digest.
  const sound = { ...arms[2]!, baseModelSha256: digest('model'), adapterSha256: sha256 }
  const surgical = new SurgicalAdapters(homeDir)
  // The spaces around the path check that it is trimmed. The caller's digest copies the
  // manifest's, so a wrong model can only show through the digest of the model file itself.
  const admit = (change: Partial<typeof sound>) => {
    const manifest = buildSurgeryAdapterManifest({ ...sound, ...change }, '', 'qwen4')
    // What the caller says of the model doesn't count.
    return surgical.admit({ adapterPath: ` ${file} `, manifest, baseModelSha256: manifest.base_model_sha256 }, model!)
  }
  expect(await admit({})).toMatchObject({ ok: true, loraPath: file, scorecardSummary: { adapterSha256: sha256 } })
  const refused = (reason: string) => ({
    ok: false,
    error: expect.stringContaining(`Refused surgical LoRA (${reason})`),
  })
  expect(await admit({ adapterSha256: digest('other') })).toMatchObject(refused('adapter_digest_pin_mismatch'))
  // Passes the early check, which compares the manifest's model digest with itself, and is refused
  // only once the model file has been hashed.
  expect(await admit({ baseModelSha256: digest('other') })).toMatchObject(refused('base_model_pin_mismatch'))

  surgical.save({ adapterPath: file!, manifest: {}, baseModelSha256: '' })
  // A new instance has nothing in memory, so the answer must come from the disk.
  expect(new SurgicalAdapters(homeDir).findSaved(file!)).toMatchObject({ adapterPath: file })
  expect(surgical.findSaved('/another.gguf')).toBeNull()
  surgical.forget()
  expect(surgical.findSaved(file!)).toBeNull()
})

test('only attention may be changed, and only a little', () => {
  // The defaults pass, so each call below goes wrong in one value only.
  const audit = (key: string, rank = 16, relDelta = 0.01) =>
    checkLoraRankAndDeltas([{ key, rank, relDelta }]).violations
  const allowed = 'model.layers.0.self_attn.q_proj'
  expect(audit(allowed)).toEqual([])
  expect(audit('model.layers.0.mlp.down_proj')).toMatchObject([{ status: 'target_forbidden' }])
  // No forbidden part occurs in this key; it fails because it has none of the allowed endings.
  expect(audit('model.layers.0.self_attn.q_norm')).toMatchObject([{ status: 'target_forbidden' }])
  // One above the default limit of 64, though still under the fixed 128.
  expect(audit(allowed, 65)).toMatchObject([{ status: 'rank_out_of_range' }])
  expect(audit(allowed, 16, 0.2)).toMatchObject([{ status: 'delta_exceeded' }])
  expect(audit(allowed, 16, Number.NaN)).toMatchObject([{ status: 'invalid_input' }])
  expect(checkLoraRankAndDeltas([])).toMatchObject({ admitted: false, violations: [{ key: '<empty>' }] })
})

test('an adapter has one address in the swarm', () => {
  const file = Buffer.from('weights')
  const { adapterSha256, bep52InfohashV2, bep52PiecesRoot, fileName, magnetUri } = buildAdapterBep52Magnet(
    '/tmp/my one.gguf',
    file,
  )
  // Seven bytes fit in a single block, so the root of the tree is that block's hash, the same as
  // the digest of the whole file.
  expect([fileName, bep52PiecesRoot]).toEqual(['my one.gguf', adapterSha256])
  // Latin-1 maps each byte to one character, so the raw root survives inside a string and is
  // hashed back as the same bytes.
  const root = Buffer.from(adapterSha256, 'hex').toString('latin1')
  const info = `d9:file treed11:my one.ggufd0:d6:lengthi7e11:pieces root32:${root}eee12:meta versioni2e4:name11:my one.gguf12:piece lengthi16384ee`
  expect(bep52InfohashV2).toBe(createHash('sha256').update(info, 'latin1').digest('hex'))
  expect(magnetUri).toMatch(
    new RegExp(`^magnet:\\?xt=urn:btmh:1220${bep52InfohashV2}&xt=urn:btih:.{40}&dn=my%20one.gguf$`),
  )
  // A path that ends in a slash has an empty last part, so the default name is used.
  expect(buildAdapterBep52Magnet('/tmp/', file).fileName).toBe('adapter_model.safetensors')
})
