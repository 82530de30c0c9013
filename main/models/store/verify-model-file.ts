import { type FileCheck, hashFileWithProgress } from './check-file.ts'
import { ModelVerificationError } from './errors.ts'
import { type ExpectedFile, validateModelFileHeader } from './header-gate.ts'
import type { StoredModel } from './stored-model.ts'

/** Gives the digest of one of a model's files, which may still lie elsewhere. Fails when it isn't what the catalogue says. */
export async function verifyModelFile(
  model: StoredModel,
  index: number,
  filePath: string,
  check: FileCheck,
): Promise<string> {
  const { files, id: variantId, variant, family } = model
  const { expectedBytes, fileName, sha256: expected } = files[index]!
  const refuse = (message: string, actualSha256?: string) =>
    new ModelVerificationError({ variantId, filePath, message, expectedSha256: expected || undefined, actualSha256 })
  // With a known digest the name of the architecture adds nothing.
  if (variant && index === 0 && (!expected || family === 'qwen4-35b-a3b')) {
    const refusal = await validateModelFileHeader(filePath, expectedOf(model))
    if (refusal) throw refuse(refusal)
  }
  const { bytes, sha256 } = await hashFileWithProgress(filePath, check)
  if (expected && sha256 !== expected.toLowerCase()) {
    throw refuse(`SHA-256 mismatch for ${fileName} (expected ${expected}, got ${sha256}).`, sha256)
  }
  if (expectedBytes > 0 && bytes !== expectedBytes) {
    throw refuse(`Size mismatch for ${fileName} (expected ${expectedBytes} bytes, got ${bytes} bytes).`)
  }
  return sha256
}

function expectedOf({ variant, family }: StoredModel): ExpectedFile {
  if (variant?.overlayKind) return 'adapter'
  if (family !== 'qwen4-35b-a3b') return 'zuzurav2_loop'
  return variant?.isCustom ? 'any chat model' : 'qwen4exp'
}
