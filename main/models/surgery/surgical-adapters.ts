import { readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { Result } from 'effect'
import type { AdapterScorecardSummary } from '#shared/contracts/adapter-scorecard.ts'
import { parseRecord, textOf } from '#shared/json/fields.ts'
import { admitSurgeryAdapterManifest } from '#shared/surgery/admission.ts'
import { decodeSurgeryAdapterManifest } from '#shared/surgery/manifest.ts'
import { writeFileAtomicSync } from '../../base/files/atomic-file.ts'
import { sha256File } from '../../base/files/file-hash.ts'
import { ModelDigests } from '../store/model-digest.ts'

/** An adapter that was made for one certain model, with what was measured of it. */
export interface SurgicalLoraSpec {
  readonly adapterPath: string
  readonly manifest: unknown
  /** Only counts when the model's file can't be read here. */
  readonly baseModelSha256: string
}

export type SurgicalLoraAdmission =
  | { readonly ok: true; readonly loraPath: string; readonly scorecardSummary: AdapterScorecardSummary }
  | { readonly ok: false; readonly error: string }

/**
 * Lets in adapters that were made for one certain model. The settings only know the path of one: its manifest stays here,
 * so that each start of the server can check it again.
 */
export class SurgicalAdapters {
  readonly #file: string
  readonly #digests: ModelDigests

  constructor(homeDir: string) {
    this.#file = path.join(homeDir, '.vantrel', 'models', 'surgical-adapter.json')
    this.#digests = new ModelDigests(homeDir)
  }

  /** `modelPath` is the model that would be changed. Never fails. */
  async admit(spec: SurgicalLoraSpec, modelPath: string | null): Promise<SurgicalLoraAdmission> {
    const loraPath = spec.adapterPath.trim()
    const decoded = decodeSurgeryAdapterManifest(spec.manifest)
    if (Result.isFailure(decoded)) return { ok: false, error: decoded.failure }
    const observedAdapterSha256 = await sha256File(loraPath)
    if (!observedAdapterSha256) {
      return { ok: false, error: `Surgical LoRA adapter file is missing or unreadable: ${loraPath}` }
    }
    const manifest = decoded.success
    const checkFor = (expectedBaseModelSha256: string) =>
      admitSurgeryAdapterManifest({ manifest, expectedBaseModelSha256, observedAdapterSha256 })
    // Reading the model takes long, and isn't worth it for an adapter that fails anyway.
    const early = checkFor(manifest.base_model_sha256)
    const admission = early.admitted
      ? checkFor((modelPath && (await this.#digests.digestOf(modelPath))) || spec.baseModelSha256)
      : early
    if (admission.admitted) return { ok: true, loraPath, scorecardSummary: admission.scorecardSummary }
    const { details, reasons } = admission
    return { ok: false, error: `Refused surgical LoRA (${reasons.join(', ')}): ${details[0]}` }
  }

  /** For the next start. */
  save(spec: SurgicalLoraSpec): void {
    writeFileAtomicSync(this.#file, JSON.stringify(spec))
  }

  forget(): void {
    rmSync(this.#file, { force: true })
  }

  /** Null for an adapter that was chosen without a manifest. */
  findSaved(adapterPath: string): SurgicalLoraSpec | null {
    const spec = parseRecord(this.#read())
    if (textOf(spec?.adapterPath)?.trim() !== adapterPath) return null
    return { adapterPath, manifest: spec?.manifest, baseModelSha256: textOf(spec?.baseModelSha256) ?? '' }
  }

  #read(): string {
    try {
      return readFileSync(this.#file, 'utf8')
    } catch {
      return ''
    }
  }
}
