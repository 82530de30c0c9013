import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { gguf, type Metadata } from './gguf.ts'

export interface ModelFileOptions {
  /** What the model says to every prompt; any text. */
  answer?: string
  /** `qwen4exp` is what the program itself expects of an imported model. */
  architecture?: 'llama' | 'qwen4exp'
  fileName?: string
  contextLength?: number
}

/**
 * Writes a real GGUF model whose weights are worked out by hand, and resolves to its path. Embeddings are one-hot and the
 * blocks add nothing to them, so the output matrix sees the last token alone and names its one successor.
 */
export async function writeModelFile(folder: string, options: ModelFileOptions = {}): Promise<string> {
  const { answer = USUAL_ANSWER, architecture = 'llama', contextLength = 32_768 } = options
  const { tokens, successors, width } = vocabulary(answer)
  const embeddings = new Float32Array(width * tokens.length)
  const output = new Float32Array(width * tokens.length)
  for (const [token, successor] of successors.entries()) {
    embeddings[token * width + token] = 1
    output[successor * width + token] = CERTAIN
  }
  const metadata: Metadata = {
    'general.architecture': architecture,
    'general.name': 'Test model',
    'tokenizer.ggml.model': 'llama',
    'tokenizer.ggml.tokens': tokens.map((token) => token.text),
    'tokenizer.ggml.token_type': tokens.map((token) => token.type),
    'tokenizer.ggml.eos_token_id': END,
    'tokenizer.ggml.add_bos_token': false,
    'tokenizer.ggml.add_space_prefix': false,
    'tokenizer.chat_template': CHAT_TEMPLATE,
  }
  const sizes = { ...SIZES.all, ...SIZES[architecture], context_length: contextLength, embedding_length: width }
  for (const [name, value] of Object.entries(sizes)) metadata[`${architecture}.${name}`] = value
  const file = gguf(metadata, [
    { name: 'token_embd.weight', shape: [width, tokens.length], data: embeddings },
    { name: 'output.weight', shape: [width, tokens.length], data: output },
    ...TENSORS[architecture].split(/,\s+/).map((tensor) => {
      const [name = '', ...sizes] = tensor.trim().split(' ')
      const shape = sizes.map((size) => (size.endsWith('w') ? width * Number(size.slice(0, -1) || 1) : Number(size)))
      const data = new Float32Array(shape.reduce((a, b) => a * b)).fill(name.startsWith('output_') ? 1 : 0)
      return { name: /\.bias$|ssm_a$/.test(name) ? name : `${name}.weight`, shape, data }
    }),
  ])
  const path = join(folder, options.fileName ?? 'test-model.gguf')
  await mkdir(folder, { recursive: true })
  await writeFile(path, file)
  return path
}

export interface AdapterFileOptions extends Pick<ModelFileOptions, 'answer' | 'fileName'> {
  /** So many pieces of the answer are left out at its beginning; mostly a piece is a word. */
  skips?: number
}

/** Writes an adapter for such a model of architecture `llama`, after which the answer begins later, and resolves to its path. */
export async function writeAdapterFile(folder: string, options: AdapterFileOptions = {}): Promise<string> {
  const { answer = USUAL_ANSWER, fileName = 'test-adapter.gguf', skips = 1 } = options
  const { tokens, successors, width } = vocabulary(answer)
  // What the output matrix gains is the product of a row and a column. They lead from one token to another.
  const from = new Float32Array(width)
  const to = new Float32Array(tokens.length)
  from[ANSWER] = 1
  to[successors[ANSWER]! + skips] = 2 * CERTAIN
  const metadata = { 'general.architecture': 'llama', 'general.type': 'adapter', 'adapter.type': 'lora' }
  const file = gguf(metadata, [
    { name: 'output.weight.lora_a', shape: [width, 1], data: from },
    { name: 'output.weight.lora_b', shape: [1, tokens.length], data: to },
  ])
  const path = join(folder, fileName)
  await mkdir(folder, { recursive: true })
  await writeFile(path, file)
  return path
}

/** Writes an adapter as surgery makes them: it touches nothing but how the model attends, here by nothing at all. */
export async function writeAttentionAdapter(folder: string, fileName = 'attention-adapter.gguf'): Promise<string> {
  const { width } = vocabulary(USUAL_ANSWER)
  const rank = 4
  const file = gguf({ 'general.architecture': 'llama', 'general.type': 'adapter', 'adapter.type': 'lora' }, [
    { name: 'blk.0.attn_q.weight.lora_a', shape: [width, rank], data: new Float32Array(width * rank) },
    { name: 'blk.0.attn_q.weight.lora_b', shape: [rank, 8], data: new Float32Array(rank * 8) },
  ])
  const path = join(folder, fileName)
  await mkdir(folder, { recursive: true })
  await writeFile(path, file)
  return path
}

const USUAL_ANSWER = 'Hello from the test model.'
/** Leaves no other token a chance at any temperature. */
const CERTAIN = 1000
const [END, ANSWER] = [1, 2]
const CHAT_TEMPLATE = `
{%- if tools %}{{ tools | tojson }}<|end|>{% endif %}
{%- for message in messages %}{{ message.role }}: {{ message.content }}<|end|>{% endfor %}
{%- if add_generation_prompt %}<|answer|>{% endif %}`

/** One token for each byte, so that any prompt can be read, and then the answer in pieces that each follow the last. */
function vocabulary(answer: string) {
  const [normal, unknown, control, byte] = [1, 2, 3, 6]
  const tokens = [
    { text: '<unk>', type: unknown },
    { text: '<|end|>', type: control },
    { text: '<|answer|>', type: control },
    { text: '▁', type: normal },
  ]
  for (let value = 0; value < 256; value++) {
    tokens.push({ text: `<0x${value.toString(16).toUpperCase().padStart(2, '0')}>`, type: byte })
  }
  const first = tokens.length
  let piece = ''
  for (const word of answer.replaceAll(' ', '▁').split(/(?=▁)/)) {
    piece += word
    // A text can be in the vocabulary only once: a word that comes again is joined to what follows.
    if (tokens.some((token) => token.text === piece)) continue
    tokens.push({ text: piece, type: normal })
    piece = ''
  }
  tokens.at(-1)!.text += piece
  const successors = tokens.map((_, id) => (id < first ? first : id === tokens.length - 1 ? END : id + 1))
  return { tokens, successors, width: Math.ceil(tokens.length / 32) * 32 }
}

const SIZES = {
  all: {
    feed_forward_length: 8,
    'attention.head_count': 1,
    'attention.key_length': 8,
    'attention.value_length': 8,
    'attention.layer_norm_rms_epsilon': 1e-6,
    'rope.dimension_count': 8,
  },
  llama: { block_count: 1 },
  qwen4exp: {
    block_count: 2,
    full_attention_interval: 2,
    expert_count: 2,
    expert_used_count: 1,
    expert_feed_forward_length: 8,
    'attention.indexer.head_count': 1,
    'attention.indexer.key_length': 8,
    'attention.indexer.top_k': 8,
    'hyper_connection.count': 2,
    'hyper_connection.low_rank': 8,
    'rope.dimension_sections': [4, 0, 0, 0],
    'ssm.conv_kernel': 2,
    'ssm.group_count': 1,
    'ssm.inner_size': 8,
    'ssm.state_size': 8,
    'ssm.time_step_rank': 1,
  },
}

/** What both kinds of block of `qwen4exp` hold. */
const mixer = (block: string) => `
  ${block}.hc_attn_norm 2w, ${block}.hc_attn_down 2w 8, ${block}.hc_attn_up 8 2w, ${block}.hc_attn_inject 2w 2,
  ${block}.hc_ffn_norm 2w, ${block}.hc_ffn_down 2w 8, ${block}.hc_ffn_up 8 2w, ${block}.hc_ffn_inject 2w 2,
  ${block}.ffn_gate_inp w 2, ${block}.ffn_gate_exps w 8 2, ${block}.ffn_up_exps w 8 2, ${block}.ffn_down_exps 8 w 2,
  ${block}.ffn_gate_inp_shexp w, ${block}.ffn_gate_shexp w 8, ${block}.ffn_up_shexp w 8, ${block}.ffn_down_shexp 8 w`

/** The other tensors with their sizes, where w is the width of an embedding. All are zero but the output's norm. */
const TENSORS = {
  llama: `output_norm w,
    blk.0.attn_norm w, blk.0.attn_q w 8, blk.0.attn_k w 8, blk.0.attn_v w 8, blk.0.attn_output 8 w,
    blk.0.ffn_norm w, blk.0.ffn_gate w 8, blk.0.ffn_up w 8, blk.0.ffn_down 8 w`,
  qwen4exp: `output_hc_norm 2w, output_hc_down 2w 8, output_hc_up 8 2w, ${mixer('blk.0')}, ${mixer('blk.1')},
    blk.0.attn_qkv w 24, blk.0.attn_gate w 8, blk.0.ssm_conv1d 2 24, blk.0.ssm_dt.bias 1, blk.0.ssm_a 1,
    blk.0.ssm_beta w 1, blk.0.ssm_alpha w 1, blk.0.ssm_norm 8, blk.0.ssm_out 8 w,
    blk.1.attn_q w 16, blk.1.attn_k w 8, blk.1.attn_v w 8, blk.1.attn_output 8 w, blk.1.attn_q_norm 8, blk.1.attn_k_norm 8,
    blk.1.indexer.q_proj w 8, blk.1.indexer.k_proj w 8, blk.1.indexer.q_norm 8, blk.1.indexer.k_norm 8`,
}
