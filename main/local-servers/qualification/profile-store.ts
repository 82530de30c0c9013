import { readFileSync } from 'node:fs'
import { numberOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { writeFileAtomicSync } from '../../base/files/atomic-file.ts'
import type { QualificationReceipt } from './receipt.ts'
import { redactQualificationDetail } from './redact-detail.ts'

/** The receipts of this computer, in one file. A system that is tested again gets a new one in place of the old. */
export class ModelProfileStore {
  readonly #file: string
  #profiles: Readonly<Record<string, QualificationReceipt>>

  constructor(file: string) {
    this.#file = file
    this.#profiles = readProfiles(file)
  }

  list(): QualificationReceipt[] {
    return Object.values(this.#profiles)
  }

  /** Gives the receipt as it is kept. Fails when it can't be written. */
  put(receipt: QualificationReceipt): QualificationReceipt {
    const kept = withoutSecrets(receipt)
    const { [kept.profileKey]: _, ...others } = this.#profiles
    const profiles = { ...others, [kept.profileKey]: kept }
    const content = { schemaVersion: 1, updatedAt: Date.now(), profiles }
    writeFileAtomicSync(this.#file, `${JSON.stringify(content, null, 2)}\n`)
    this.#profiles = profiles
    return kept
  }
}

/** None when there is no file, or one that others have written. */
function readProfiles(file: string): Record<string, QualificationReceipt> {
  try {
    const { schemaVersion, profiles } = parseRecord(readFileSync(file, 'utf8')) ?? {}
    const entries = schemaVersion === 1 ? Object.values(recordOf(profiles) ?? {}) : []
    return Object.fromEntries(entries.filter(isReceipt).map((receipt) => [receipt.profileKey, receipt]))
  } catch {
    return {}
  }
}

/** Looks at what others read of it. */
function isReceipt(value: unknown): value is QualificationReceipt {
  const { profileKey, weightsSha256, modelId, metrics, capabilities, probes } = recordOf(value) ?? {}
  return (
    [profileKey, weightsSha256, modelId].every((text) => textOf(text)) &&
    numberOf(recordOf(metrics)?.decodeTokPerSec) !== undefined &&
    recordOf(capabilities) !== undefined &&
    Array.isArray(probes)
  )
}

const withoutSecrets = (receipt: QualificationReceipt): QualificationReceipt => ({
  ...receipt,
  probes: receipt.probes.map(({ detail, errorExcerpt, ...probe }) => ({
    ...probe,
    detail: redactQualificationDetail(detail),
    ...(errorExcerpt !== undefined && { errorExcerpt: redactQualificationDetail(errorExcerpt) }),
  })),
})
