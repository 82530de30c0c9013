/*
 * Builds the Qwen4 part of the catalogue: three published quantizations and one place for a
 * person's own file. Entries start from the shared defaults, then add their own needs and finally
 * what publishedFile tells about the download. The order of the spreads matters, because a later
 * property replaces an earlier one.
 */
import type { ModelVariant } from './model-variant.ts'
import { publishedFile } from './published-files.ts'

/**
 * Spread first in the entries, so that one of them can still differ, as the custom one does with
 * isCustom. The shared installDirName puts all of these variants in one folder, so their file
 * names have to differ.
 */
const usual = {
  architecture: 'Qwen4 35B-A3B MoE + QSA + PLE (qwen4exp)',
  modelFamily: 'qwen4-35b-a3b',
  installDirName: 'qwen4-35b-a3b',
  diskHeadroomBytes: 512 * 1024 ** 2,
  isCustom: false,
  baseVariantId: null,
  overlayKind: null,
  requiresHFToken: false,
  httpRangeEnd: null,
} as const

const repository = 'ggml-org/Qwen4-35B-A3B-GGUF'

const shard = (fileName: string, expectedBytes: number) => {
  const folder = 'UD-IQ2_XS/'
  // The torrent path includes the folder, while fileName stays bare. publishedFile passes this
  // path on only when it knows swarm ids for the file.
  const place = { folder, pathInRepoTorrent: folder + fileName }
  return publishedFile('unsloth/Qwen4-35B-A3B-GGUF', fileName, expectedBytes, place)
}
/**
 * The first shard has to stay first, since its name, address and digest stand for the whole
 * variant. Its own expectedBytes is then replaced by the sum: 12,954,108,000 + 11,520,258,240 =
 * 24,474,366,240. As a tuple, the list is known to have an element 0.
 */
const iq2xsShards = [
  shard('Qwen4-35B-A3B-UD-IQ2_XS-00001-of-00002.gguf', 12_954_108_000),
  shard('Qwen4-35B-A3B-UD-IQ2_XS-00002-of-00002.gguf', 11_520_258_240),
] as const

/** Qwen4 35B-A3B. */
export const qwen4Variants: readonly ModelVariant[] = [
  {
    ...usual,
    id: 'qwen4-35b-a3b-q4km',
    name: 'Qwen4 35B-A3B (Q4_K_M)',
    shortLabel: 'Q4_K_M · 256K kv_q8 (36 GB+ Mac / 24 GB CUDA)',
    quantization: 'Q4_K_M',
    minRamGB: 36,
    minVramGB: 24,
    gpuResidentBytes: 24_764_705_216,
    pleMmapBytes: 14_080_315_392,
    activeStepBytes: 2_410_000_000,
    kvCacheTierSummary:
      '256K kv_q8 default (~3.17 GiB KV · ~22.4 GiB on 24 GB CUDA / ~21.1 GiB wired on 36 GB+ Mac; up to 1M on 64 GB+ Mac / 48 GB+ CUDA)',
    ...publishedFile(repository, 'Qwen4-35B-A3B-Q4_K_M.gguf', 36_007_915_136),
  },
  {
    ...usual,
    id: 'qwen4-35b-a3b-iq2xs',
    name: 'Qwen4 35B-A3B (16 GB Fast Trunk-Repack · UD-IQ2_XS, 2 Shards)',
    shortLabel: '16 GB Fast Preset · UD-IQ2_XS + Q4 Trunk Repack (256K ctx, 24 GB Mac / 16 GB CUDA)',
    quantization: 'UD-IQ2_XS',
    minRamGB: 24,
    minVramGB: 16,
    gpuResidentBytes: 12_943_101_440,
    pleMmapBytes: 11_520_258_048,
    repackPreset: true,
    activeStepBytes: 1_580_000_000,
    kvCacheTierSummary:
      '256K auto Hadamard q4_0 KV (~1.76 GiB KV · ~15.1 GiB VRAM on 16 GB CUDA) & kv_q8 on 24 GB+ Mac; disk-caches Q4 trunk repack',
    ...iq2xsShards[0],
    expectedBytes: iq2xsShards.reduce((sum, { expectedBytes }) => sum + expectedBytes, 0),
    shards: iq2xsShards,
  },
  {
    ...usual,
    id: 'qwen4-35b-a3b-q8_0',
    name: 'Qwen4 35B-A3B (Q8_0)',
    shortLabel: 'Q8_0 · 256K–1M kv_q8 (64 GB+ Mac / 48 GB CUDA)',
    quantization: 'Q8_0',
    minRamGB: 64,
    minVramGB: 48,
    gpuResidentBytes: 41_104_179_200,
    pleMmapBytes: 18_298_531_232,
    kvCacheTierSummary: '256K–1M kv_q8 (64 GB+ Mac / 48 GB+ CUDA)',
    ...publishedFile(repository, 'Qwen4-35B-A3B-Q8_0.gguf', 59_402_710_432),
  },
  {
    ...usual,
    id: 'qwen4-35b-a3b-custom',
    name: 'Custom Qwen4 35B-A3B GGUF',
    shortLabel: 'Custom Qwen4 GGUF',
    quantization: 'Custom',
    minRamGB: 24,
    minVramGB: 16,
    isCustom: true,
    fileName: 'Custom-Qwen4-35B-A3B.gguf',
    downloadURL: '',
    sourceURL: '',
    expectedBytes: 0,
    sha256: '',
  },
]
