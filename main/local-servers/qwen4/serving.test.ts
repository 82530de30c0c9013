/*
 * Follows a model's header from its bytes to the command line of the server. A small GGUF header
 * is built in memory and parsed, `planServing` decides from it who drafts tokens, and
 * `buildQwen4ServeArgs` writes the arguments. The model paths needn't exist, because `planServing`
 * looks only for the adapter and the chat template on the disk.
 */
import { expect, test } from 'vitest'
import { parseGgufHeader } from '../../models/gguf/inspection.ts'
import { buildQwen4ServeArgs } from './launch.ts'
import type { InstalledQwen4 } from './paths.ts'
import { planServing } from './serving.ts'

const u32 = (value: number) => Buffer.from(Uint32Array.of(value).buffer)
const u64 = (value: number) => Buffer.from(BigUint64Array.of(BigInt(value)).buffer)
/**
 * The length counts characters, whereas GGUF wants bytes, so the texts have to be plain ASCII.
 */
const text = (value: string) => Buffer.concat([u64(value.length), Buffer.from(value)])

/** What the model is, and how many of its layers draft tokens. */
const headerOf = (draftingLayers: number) =>
  Buffer.concat([
    ...[Buffer.from('GGUF'), u32(3), u64(0), u64(2)],
    ...[text('general.architecture'), u32(8), text('qwen4exp')],
    ...[text('qwen4exp.nextn_predict_layers'), u32(4), u32(draftingLayers)],
  ])

/**
 * Null for the shortened header: the nine bytes cut off are the last value, its type and the final
 * letter of its key.
 */
const inspect = (header: Buffer) => {
  const result = parseGgufHeader(header)
  return result.ok ? result.inspection : null
}

test.for([
  ['a model that drafts by itself gets no drafter', headerOf(1), {}, ['--draft-k', '4']],
  ['any other gets the one beside it', headerOf(0), {}, ['--mtp', '/m/mtp.gguf', '--draft-k', '4']],
  [
    'a header that breaks off counts as any other',
    headerOf(1).subarray(0, -9),
    {},
    ['--mtp', '/m/mtp.gguf', '--draft-k', '4'],
  ],
  ['nobody drafts when the person wants it so', headerOf(0), { mtpEnabled: false }, ['--no-mtp']],
] as const)('%s', ([, header, choices, drafting]) => {
  const warnings: string[] = []
  const paths = { modelPath: '/m/model.gguf', mtpPath: '/m/mtp.gguf', mmprojPath: '/m/eyes.gguf' } as InstalledQwen4
  const wanted = {
    contextTokens: 8192,
    mtpEnabled: true,
    visionEnabled: false,
    chatTemplateFile: null,
    model: inspect(header),
    ...choices,
  }
  // There is no such file, so each row expects the warning and no adapter among the arguments.
  const adapter = { path: '/gone.gguf', scorecard: null }
  const serving = planServing(
    paths,
    { ...wanted, adapter },
    { info() {}, warn: (_, warning) => warnings.push(warning) },
  )
  expect(warnings).toEqual(['Skipping missing Qwen4 LoRA adapter file: /gone.gguf'])

  // None of these values gets through: the arguments expected below have 8 slots and, where tokens
  // are drafted, 4 for `--draft-k`.
  const env = { VX_QUORLIX_QWEN4_DRAFT_K: '7', VX_QUORLIX_QWEN4_MAX_SLOTS: 'many', QUORLIX_MAX_SLOTS: '12' }
  const { args } = buildQwen4ServeArgs({ ...serving, kernelsPath: '/k.cu', port: 4000 }, env)
  const fixed = `--model /m/model.gguf --kernels /k.cu --host 127.0.0.1 --port 4000 --ctx-size 8192`
  expect(args).toEqual([...`${fixed} --max-slots 8 --prefix-slots 4 --auto-prefix-cache`.split(' '), ...drafting])
})
