/*
 * Checks the reading of model files from three sides: headers built in memory, files in a
 * temporary folder, and files on a local server. The small builders at the top write the binary
 * format byte by byte, so that a test can also write a damaged header. The folder is made once and
 * shared, so each file in it needs a name of its own.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startFilesPeer } from '#test/peers/files.ts'
import { writeModelFile } from '#test/peers/model-file.ts'
import { analyzeChatTemplate } from './chat-template.ts'
import { inspectGgufFile } from './inspect-file.ts'
import { parseGgufHeader } from './inspection.ts'
import { probeHuggingFaceGguf } from './probe-url.ts'

/**
 * Typed arrays use the byte order of the machine, which is little-endian on the usual platforms,
 * as the parser expects.
 */
const u32 = (value: number) => Buffer.from(Uint32Array.of(value).buffer)
const u64 = (value: number) => Buffer.from(BigUint64Array.of(BigInt(value)).buffer)
/**
 * The length counts UTF-16 units, which equals the bytes only for ASCII, so keys and texts here
 * have to be ASCII.
 */
const text = (value: string) => Buffer.concat([u64(value.length), Buffer.from(value)])

/** Whole numbers, texts, lists of either, or a value as it stands in the file, with its type. */
type Entry = number | boolean | string | number[] | string[] | Buffer

/**
 * Puts the type number before the value: 8 for a text, 7 for a boolean, 4 for a whole number, 9
 * for a list. A Buffer has to bring its own.
 */
function value(entry: Entry): Buffer {
  if (Buffer.isBuffer(entry)) return entry
  if (typeof entry === 'string') return Buffer.concat([u32(8), text(entry)])
  if (typeof entry === 'boolean') return Buffer.concat([u32(7), Buffer.of(Number(entry))])
  if (typeof entry === 'number') return Buffer.concat([u32(4), u32(entry)])
  const items = entry.map((item) => (typeof item === 'string' ? text(item) : u32(item)))
  // The first item decides the type for the whole list; an empty list counts as one of numbers.
  return Buffer.concat([u32(9), u32(typeof entry[0] === 'string' ? 8 : 4), u64(entry.length), ...items])
}

/**
 * `tensors` is only a claim in the header; no tensor is written for it.
 */
function header(entries: Record<string, Entry>, tensors = 0) {
  const pairs = Object.entries(entries).flatMap(([key, entry]) => [text(key), value(entry)])
  return Buffer.concat([Buffer.from('GGUF'), u32(3), u64(tensors), u64(Object.keys(entries).length), ...pairs])
}

/**
 * Throws the parser's message, so that a failing test shows why the header was refused.
 */
const inspect = (entries: Record<string, Entry>, path?: string) => {
  const result = parseGgufHeader(header(entries), { path })
  if (!result.ok) throw new Error(result.message)
  return result.inspection
}

let folder: string
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'gguf-'))
})
afterAll(() => rm(folder, { recursive: true }))

test('a model file tells what the memory estimate needs', async () => {
  const path = await writeModelFile(folder, { architecture: 'qwen4exp' })
  expect(await inspectGgufFile(path)).toMatchObject({
    ok: true,
    inspection: {
      kind: 'chat',
      architecture: 'qwen4exp',
      generalName: 'Test model',
      blockCount: 2,
      keyLength: 8,
      attentionLayerCount: 1,
      recurrentLayerCount: 1,
      maxContextLength: 32_768,
      splitCount: null,
      // One layer with a state of 8 × 1 numbers, and a convolution over 2 × (8 + 2 × 1 × 8).
      ssmStateBytesPerSeq: (8 * 8 + (8 + 2 * 8) * 2) * 4,
      templateSignals: { present: true, supportsTools: true, thinkingMode: 'none' },
    },
  })
})

test('a long vocabulary is skipped, also when the header is longer than the first read', async () => {
  // Comes to about 3.9 MB, more than the first read of 2,097,152 bytes. The other entries stand
  // behind it, so they're found only if the list is skipped to its exact end.
  const vocabulary = Array.from({ length: 150_000 }, (_, id) => `token number ${id}`)
  const path = join(folder, 'model-00002-of-00003.gguf')
  const entries = { 'tokenizer.ggml.tokens': vocabulary, 'general.architecture': 'llama', 'llama.block_count': 40 }
  await writeFile(path, header(entries))
  // The file name counts parts from 1, `splitNo` from 0.
  expect(await inspectGgufFile(path)).toMatchObject({
    inspection: { architecture: 'llama', attentionLayerCount: 40, splitNo: 1, splitCount: 3 },
  })
  // A limit below the size of the first read also rules out a second one, so the header stays cut
  // off.
  expect(await inspectGgufFile(path, { maxHeaderBytes: 100_000 })).toMatchObject({ errorCode: 'truncated_header' })
  expect(await inspectGgufFile(join(folder, 'none.gguf'))).toMatchObject({ errorCode: 'io_error' })
})

test('layers that look back differently are counted apart', () => {
  // Layers 3, 7 and so on up to 39 have heads: 10 of 40. The other 30 count as recurrent only when
  // the header also describes a state.
  const heads = Array.from({ length: 40 }, (_, layer) => (layer % 4 === 3 ? 2 : 0))
  const model = { 'general.architecture': 'x', 'x.attention.head_count_kv': heads, 'x.attention.sliding_window': 128 }
  const withState = { 'x.ssm.inner_size': 8, 'x.ssm.state_size': 8 }
  expect(inspect(model)).toMatchObject({ attentionLayerCount: 10, recurrentLayerCount: 0, slidingWindowLayerCount: 10 })
  expect(inspect({ ...model, ...withState })).toMatchObject({ attentionLayerCount: 10, recurrentLayerCount: 30 })
})

test.each([
  [{}, 'chat'],
  [{ 'general.type': 'mmproj' }, 'vision_projector'],
  [{ 'general.type': 'adapter' }, 'lora_adapter'],
  [{ 'bert.pooling_type': 4 }, 'reranker'],
  [{ 'bert.pooling_type': 1 }, 'embedding'],
  [{ 'bert.attention.causal': false }, 'embedding'],
])('%j is the header of a %s', (entries: Record<string, Entry>, kind) => {
  expect(inspect(entries).kind).toBe(kind)
})

/**
 * 65 lists, each in the one before: one more than the parser allows. It checks the depth before it
 * reads a list, so the last one is refused for its depth and not for missing bytes.
 */
const nested = Buffer.concat([u32(9), ...Array.from({ length: 65 }, () => Buffer.concat([u32(9), u64(1)]))])

// Most cases lie just past a limit: 23 bytes where 24 are needed, one tensor too many, a boolean
// of 2, type 13 where 12 is the last. The list of 16,000,000 is within the bound for lists, so
// it's the missing bytes that refuse it.
test.each([
  [Buffer.alloc(23), 'too_small'],
  [Buffer.alloc(24), 'invalid_magic'],
  [header({}, 10_000_001), 'corrupt_header'],
  [header({ flag: Buffer.concat([u32(7), Buffer.of(2)]) }), 'corrupt_header'],
  [header({ list: nested }), 'array_depth_exceeded'],
  [header({ list: Buffer.concat([u32(9), u32(4), u64(16_000_000)]) }), 'truncated_header'],
  [header({ odd: u32(13) }), 'invalid_value_type'],
])('a damaged header is refused', (bytes, errorCode) => {
  expect(parseGgufHeader(bytes)).toMatchObject({ ok: false, errorCode })
})

// In the third template the tag stands before the prompt for the answer, not after it, so it only
// marks earlier thoughts.
test.each([
  ['{% if enable_thinking %}<think>{% endif %}', 'enable_thinking'],
  ['{% if add_generation_prompt %}<|assistant|><think>{% endif %}', 'always'],
  ['<think>{{ thoughts }}</think>{% if add_generation_prompt %}<|assistant|>{% endif %}', 'tags'],
  ['{{ messages }}', 'none'],
])('%s: thinking is %s', (template, thinkingMode) => {
  expect(analyzeChatTemplate(template).thinkingMode).toBe(thinkingMode)
})

test('a model on a server is looked at before it is downloaded', async () => {
  // The padding makes the file longer than one range, so the test shows that the header is had
  // without fetching the rest.
  const files = {
    '/chat.gguf': Buffer.concat([header({ 'general.architecture': 'llama' }), Buffer.alloc(3_000_000)]),
    '/projector.gguf': header({ 'general.type': 'mmproj' }),
    '/page.gguf': Buffer.from('<html>A page that asks for a login</html>'),
  }
  const host = await startFilesPeer({
    files,
    mishap: ({ path }) =>
      path === '/gone.gguf' ? { status: 404 } : path === '/gated.gguf' ? { status: 403 } : undefined,
  })
  const probe = (name: string, options = {}) => probeHuggingFaceGguf(`${host.url}/${name}.gguf`, options)
  const totalBytes = files['/chat.gguf'].length
  // The spaces around the token are trimmed, so it's accepted.
  expect(await probe('chat', { hfToken: ' hf_secret ' })).toMatchObject({ ok: true, totalBytes, rangeRequestsUsed: 1 })
  // The end of a range is inclusive: this asks for 2,097,152 bytes.
  expect(host.requests[0]).toMatchObject({ end: 2_097_151 })
  // A token was given, but this host must not receive it.
  expect(host.requests[0]!.headers).not.toHaveProperty('authorization')

  const refusals = [
    [await probe('chat', { supportedArchitectures: ['qwen4exp'] }), 'unsupported_architecture'],
    [await probe('chat', { freeDiskBytes: 1000 }), 'insufficient_disk_space'],
    [await probe('chat', { hfToken: 'a b' }), 'gated_repo_token_required'],
    [await probe('projector'), 'wrong_artifact_kind'],
    [await probe('page'), 'invalid_gguf_header'],
    [await probe('gone'), 'not_found'],
    [await probe('gated'), 'gated_repo_token_required'],
    [await probeHuggingFaceGguf('ftp://host/model.gguf'), 'invalid_url'],
  ] as const
  for (const [result, refusalCode] of refusals) expect(result).toMatchObject({ ok: false, refusalCode })
  // Closed before the last probe, which needs a server that no longer answers.
  await host.close()
  expect(await probe('chat')).toMatchObject({ ok: false, refusalCode: 'http_error' })
})
