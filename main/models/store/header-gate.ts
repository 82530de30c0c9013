import { open } from 'node:fs/promises'
import path from 'node:path'
import { ggufRefusalReason } from '../gguf/artifact-kind.ts'
import { inspectGgufFile } from '../gguf/inspect-file.ts'

/** What a file has to be: a model of one architecture, any model that chats, or what lies over a model. */
export type ExpectedFile = 'qwen4exp' | 'zuzurav2_loop' | 'any chat model' | 'adapter'

/** Why a file can't be what it should, for the person; null when it can. */
export async function validateModelFileHeader(file: string, expected: ExpectedFile): Promise<string | null> {
  const name = path.basename(file).replace(/\.part$/, '')
  if (expected === 'adapter' && /\.safetensors$/i.test(name)) return refusalOfAttention(file, name)
  const result = await inspectGgufFile(file)
  if (!result.ok) return result.message
  const { architecture, kind } = result.inspection
  if (expected === 'adapter') {
    return kind === 'lora_adapter'
      ? null
      : `${name} does not appear to be a GGUF LoRA adapter (detected kind '${kind}').`
  }
  if (kind !== 'chat') return ggufRefusalReason(kind, architecture)
  if (expected === 'any chat model' || architecture === expected) return null
  const found = `expected GGUF v3 architecture '${expected}', got '${architecture ?? 'unknown'}'`
  return `${name} is not ${modelNames[expected]} checkpoint (${found}).`
}

const modelNames = { qwen4exp: 'a Qwen4 35B-A3B', zuzurav2_loop: 'a Zuzurav 2 Mini' }

const HEAD_BYTES = 131_072
const MOST_HEADER_BYTES = 64n * 1_048_576n
/** One of the layers that such a file replaces. */
const MARKER = 'model.llm.layers.0.attn.wq_du.weight'

/** Attention that lies over a model comes in a format of its own: the length of a JSON text, then that text. */
async function refusalOfAttention(file: string, name: string): Promise<string | null> {
  const handle = await open(file)
  const { buffer, bytesRead } = await handle
    .read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0)
    .finally(() => handle.close())
  const head = buffer.subarray(0, bytesRead)
  const length = head.length > 8 && head[8] === '{'.charCodeAt(0) ? head.readBigUInt64LE() : 0n
  if (length < 2n || length > MOST_HEADER_BYTES) return `${name} is not a valid safetensors attention overlay.`
  return head.includes(MARKER) ? null : `${name} is missing Zuzurav 2 Mini attention overlay tensors.`
}
