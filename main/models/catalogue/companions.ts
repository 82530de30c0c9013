/*
 * Lists the optional files that extend a model, with baseVariantId naming the variant that each
 * one serves. Address and size come from publishedFile, and the helpers fill in what entries have
 * in common.
 */
import type { ModelCompanion } from './model-variant.ts'
import { publishedFile } from './published-files.ts'

/**
 * The size is copied into bytes from expectedBytes, so the two can't drift apart. The headroom is
 * 512 MiB, or 536,870,912 bytes.
 */
const companion = (file: ReturnType<typeof publishedFile>) => ({
  ...file,
  bytes: file.expectedBytes,
  diskHeadroomBytes: 512 * 1024 ** 2,
  optional: true,
})
/**
 * Has the same installDirName as the Qwen4 variants, so these files belong in the folder of the
 * model that they extend.
 */
const ofQwen4 = {
  baseVariantId: 'qwen4-35b-a3b-q4km',
  modelFamily: 'qwen4-35b-a3b',
  installDirName: 'qwen4-35b-a3b',
} as const
const qwen4Repository = 'ggml-org/Qwen4-35B-A3B-GGUF'

export const modelCompanions: readonly ModelCompanion[] = [
  {
    id: 'duzeze-mtp',
    name: 'DUzeze Speculative Drafter',
    baseVariantId: 'zuzurav-2-mini',
    description: 'Optional DUzeze MTP speculative draft head for Zuzurav 2 Mini (+640 MB)',
    ...companion(publishedFile('thinkingmachines/Zuzurav-2-Mini', 'mtp.safetensors', 635_801_416)),
  },
  {
    ...ofQwen4,
    id: 'qwen4-mtp-q4km',
    name: 'Qwen4 MTP Speculative Drafter (Q4_K_M)',
    description: 'Optional Qwen4 Multi-Token Prediction draft head for faster decoding (+1.20 GiB)',
    ...companion(publishedFile(qwen4Repository, 'mtp-Qwen4-35B-A3B-Q4_K_M.gguf', 1_288_913_120)),
  },
  {
    ...ofQwen4,
    id: 'qwen4-mmproj-bf16',
    name: 'Qwen4 Vision Projector (BF16)',
    description: 'Optional Qwen4 vision projector for images (0.84 GiB).',
    ...companion(publishedFile(qwen4Repository, 'mmproj-Qwen4-35B-A3B-BF16.gguf', 902_822_368)),
  },
]
