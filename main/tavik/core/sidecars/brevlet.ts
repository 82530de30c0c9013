/*
 * Judges a model folder by its files, picks a memory plan by the size of the memory, and reads the
 * words of a tokenizer; the model itself is never loaded. The inspection lists the folder once and
 * derives its flags, the weights file and the admission from that list. The vocabulary is read
 * from a slice of the tokenizer file first and from the whole file only when the slice gives no
 * words. The words of the last folder stay in memory for the next call.
 */
import { open, readdir, readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { parseRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'

/** The files of a small model that looks on, and whether it may be used. */
export interface BrevletCheckpoint {
  readonly checkpointDir: string
  readonly exists: boolean
  readonly hasConfigJson: boolean
  readonly hasTokenizerJson: boolean
  readonly hasChatTemplate: boolean
  /** It was trained to answer, not only to go on with texts. */
  readonly hasPostTrainedSidecarHead: boolean
  /**
   * Comes from the caller and is not read from the files. When it is left out, it is the lowest
   * number that is still admitted.
   */
  readonly ssmStateBits: number
  readonly weightsFormat: 'quantized_gguf' | 'bf16_safetensors' | 'missing'
  /**
   * Size of the one weights file that was picked, not a sum over several; 0 when there is none.
   */
  readonly weightsBytes: number
  /**
   * Rests on the folder, the bits and the head alone. 'shape' means that there is no folder.
   * Missing weights don't change it, so a caller that needs them must look at `weightsFormat` too.
   */
  readonly admitStatus: 'ok' | 'shape' | 'narrow_ssm_state_refused' | 'base_model_chat_refused'
}

export const brevletCheckpointFolder = (): string => path.join(homedir(), '.vantrel', 'models', 'brevlet-275m-base')

/** With fewer bits the model's state loses what it has read. */
export const fewestStateBits = 32

export async function inspectBrevletCheckpoint(
  checkpointDir: string = brevletCheckpointFolder(),
  ssmStateBits = fewestStateBits,
): Promise<BrevletCheckpoint> {
  const names = await readdir(checkpointDir).catch((error: NodeJS.ErrnoException) => {
    // Only a missing folder is a finding. Other errors, such as a denied permission, reject the
    // whole inspection.
    if (error.code === 'ENOENT') return undefined
    throw error
  })
  const has = (name: string) => names?.includes(name) ?? false
  const settings = has('tokenizer_config.json')
    ? parseRecord(await readFile(path.join(checkpointDir, 'tokenizer_config.json'), 'utf8'))
    : undefined
  const hasChatTemplate = trimmedTextOf(settings?.chat_template) !== undefined
  const hasHead = hasChatTemplate || has('sidecar_heads.json')
  // A .gguf file wins wherever it stands in the list; among .safetensors files the last one listed
  // is taken.
  const weights =
    names?.find((name) => name.endsWith('.gguf')) ?? names?.findLast((name) => name.endsWith('.safetensors'))
  return {
    checkpointDir,
    ssmStateBits,
    hasChatTemplate,
    exists: names !== undefined,
    hasConfigJson: has('config.json'),
    hasTokenizerJson: has(tokenizerFile),
    hasPostTrainedSidecarHead: hasHead,
    weightsFormat: !weights ? 'missing' : weights.endsWith('.gguf') ? 'quantized_gguf' : 'bf16_safetensors',
    weightsBytes: weights ? (await stat(path.join(checkpointDir, weights))).size : 0,
    admitStatus: !names ? 'shape' : admissionOf(ssmStateBits, hasHead),
  }
}

/**
 * The bits are checked first: 16 bits without a head give 'narrow_ssm_state_refused', not the
 * refusal for the head.
 */
function admissionOf(stateBits: number, hasHead: boolean): BrevletCheckpoint['admitStatus'] {
  if (stateBits < fewestStateBits) return 'narrow_ssm_state_refused'
  return hasHead ? 'ok' : 'base_model_chat_refused'
}

/** What fits into memory beside the main local model. */
export interface SidecarMemoryPlan {
  readonly unifiedOrVramGb: number
  readonly qwen4WiredBudgetGb: number
  readonly qwen4KvFormat: 'q4_0_hadamard' | 'kv_q8'
  readonly admitBrevlet450mSidecar: boolean
  readonly admitElephant9bSidecar: boolean
  readonly rationale: string
}

const smallTier = {
  qwen4WiredBudgetGb: 15.1,
  qwen4KvFormat: 'q4_0_hadamard',
  admitBrevlet450mSidecar: false,
  admitElephant9bSidecar: false,
  rationale:
    '16 GB tier reserves 15.1 GiB for Qwen4-35B-A3B @ 256K (Walsh-Hadamard q4_0 KV); sidecar runs deterministic CPU rules only.',
} as const
const middleTier = {
  qwen4WiredBudgetGb: 21.1,
  qwen4KvFormat: 'kv_q8',
  admitBrevlet450mSidecar: true,
  admitElephant9bSidecar: false,
  rationale:
    '36 GB tier admits co-resident Brevlet (0.52 GiB, <2.5% of wired budget) while refusing 9B Elephant (~6 GiB) to preserve Qwen4 kv_q8 @ 256K.',
} as const
const largeTier = {
  qwen4WiredBudgetGb: 24.5,
  qwen4KvFormat: 'kv_q8',
  admitBrevlet450mSidecar: true,
  admitElephant9bSidecar: true,
  rationale:
    '64 GB+ / 128 GB workstation tier admits both Qwen4-35B-A3B kv_q8 @ 256K and co-resident Brevlet + Elephant sidecars with zero swap.',
} as const

export function sidecarCoResidencyTier(unifiedOrVramGb: number): SidecarMemoryPlan {
  // The upper bounds belong to the lower tier: 16 is small, 17 and 48 are middle, 49 is large.
  const tier = unifiedOrVramGb <= 16 ? smallTier : unifiedOrVramGb <= 48 ? middleTier : largeTier
  return { unifiedOrVramGb, ...tier }
}

const tokenizerFile = 'tokenizer.json'
/** Large files begin with tables that hold no words. */
const vocabularySlice = { bytes: 196_608, largeFile: 524_288, largeStart: 65_536 }
/**
 * Limits the matches taken from the slice, before equal words fall together, so the set may be
 * smaller. The reading of the whole file has no such limit.
 */
const mostWords = 8192
const wordStart = /^[Ġ▁]/

/**
 * Holds one folder at a time. A failed reading isn't kept, so the next call tries again, but
 * changes to the files of a kept folder go unnoticed.
 */
let lastVocabulary: { readonly folder: string; readonly words: ReadonlySet<string> } | undefined

/** Words that the model knows; null when they can't be read. */
export async function loadBrevletCheckpointVocabulary(folder: string): Promise<ReadonlySet<string> | null> {
  if (lastVocabulary?.folder === folder) return lastVocabulary.words
  try {
    const words = await readVocabulary(path.join(folder, tokenizerFile))
    lastVocabulary = { folder, words }
    return words
  } catch {
    return null
  }
}

async function readVocabulary(file: string): Promise<ReadonlySet<string>> {
  const text = await readSlice(file)
  // Takes entries such as `"ĠHello": 123` and keeps `hello`. Both quotes must be there, so a word
  // cut off at an edge of the slice is not taken. The words have 3 to 25 characters.
  const quick = text.matchAll(/"[Ġ▁]?([A-Za-z_]\w{2,24})"\s*:\s*\d+/g)
  const words = new Set(quick.take(mostWords).map(([, word = '']) => word.toLowerCase()))
  if (words.size > 0) return words
  // Reached when the slice had no fitting entry. Here words of two characters and of any script
  // count too, and a file without a vocabulary gives an empty set, not null.
  const vocabulary = recordOf(recordOf(parseRecord(await readFile(file, 'utf8'))?.model)?.vocab) ?? {}
  const known = Object.keys(vocabulary).map((word) => word.replace(wordStart, '').toLowerCase())
  return new Set(known.filter((word) => word.length >= 2))
}

async function readSlice(file: string): Promise<string> {
  await using opened = await open(file)
  const { size } = await opened.stat()
  // A file of 600,000 bytes is read from byte 65,536 up to 262,144; one of exactly 524,288 bytes
  // is still read from its start.
  const start = size > vocabularySlice.largeFile ? vocabularySlice.largeStart : 0
  const { buffer, bytesRead } = await opened.read(Buffer.alloc(vocabularySlice.bytes), 0, vocabularySlice.bytes, start)
  // Only the bytes that were read are decoded; the rest of the buffer is zeros when the file is
  // shorter than the slice.
  return buffer.toString('utf8', 0, bytesRead)
}
