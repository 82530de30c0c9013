/** What a model has shown on this computer: that it can do what an agent's turn needs, and how fast. */
export interface QualificationReceipt extends QualifiedSystem {
  /** `qualificationReceiptKey` of what was tested. */
  readonly profileKey: string
  /** In epoch milliseconds. */
  readonly qualifiedAt: number
  readonly durationMs: number
  /** Nothing has failed. */
  readonly passed: boolean
  /** Nothing has failed that agents can't do without. */
  readonly mandatoryPassed: boolean
  readonly capabilities: QualifiedCapabilities
  readonly metrics: QualificationMetrics
  readonly probes: readonly QualificationProbeResult[]
  /** Of the first test that has failed. */
  readonly failureCode: string | null
  /** For a badge beside the model's name. */
  readonly badgeSummary: string
}

/** What was tested. Another part of it may behave otherwise. Digests are in lower-case hexadecimal. */
export interface QualifiedSystem {
  readonly weightsSha256: string
  readonly loraSha256: string | null
  readonly engineBuild: string
  readonly gpuId: string
  readonly modelId: string
}

export interface QualifiedCapabilities {
  readonly chatReady: boolean
  readonly toolsVerified: boolean
  readonly thinkingVerified: boolean
  readonly visionVerified: boolean
}

/** 0 is not known. Cold and warm: the time to the first token of the first and of a later answer. */
export interface QualificationMetrics {
  readonly coldTtftMs: number
  readonly warmTtftMs: number
  readonly prefillTokPerSec: number
  readonly decodeTokPerSec: number
}

export interface QualificationProbeResult {
  readonly id: ProbeId
  readonly name: string
  readonly mandatory: boolean
  readonly status: 'pass' | 'fail' | 'skipped'
  readonly durationMs: number
  /** One line for people. */
  readonly detail: string
  readonly failureCode?: string
  /** What the model or the server said instead, without secrets. */
  readonly errorExcerpt?: string
}

export const probeIds = ['P1', 'P2', 'P3', 'P4', 'P5', 'P6'] as const
export type ProbeId = (typeof probeIds)[number]

export const isMandatory = (id: ProbeId): boolean => ['P1', 'P2', 'P3'].includes(id)

interface Findings {
  readonly durationMs: number
  readonly metrics: QualificationMetrics
  readonly probes: readonly QualificationProbeResult[]
  /** Instead of what follows from the tests. */
  readonly judged?: Partial<Judgement>
}

type Judgement = Pick<QualificationReceipt, 'passed' | 'mandatoryPassed' | 'capabilities' | 'failureCode'>

export function writeReceipt(system: QualifiedSystem, findings: Findings): QualificationReceipt {
  const { durationMs, metrics, probes, judged } = findings
  const judgement = { ...judge(probes), ...judged }
  return {
    profileKey: qualificationReceiptKey(system),
    ...system,
    qualifiedAt: Date.now(),
    durationMs: Math.round(durationMs),
    ...judgement,
    metrics,
    probes,
    badgeSummary: formatQualificationSummary(judgement.capabilities, metrics.decodeTokPerSec),
  }
}

function judge(probes: readonly QualificationProbeResult[]): Judgement {
  const passed = (...ids: ProbeId[]) =>
    ids.every((id) => probes.some((probe) => probe.id === id && probe.status === 'pass'))
  return {
    passed: probes.every(({ status }) => status !== 'fail'),
    mandatoryPassed: probes.every(({ mandatory, status }) => !mandatory || status === 'pass'),
    capabilities: {
      chatReady: passed('P1'),
      toolsVerified: passed('P2', 'P3'),
      thinkingVerified: passed('P4'),
      visionVerified: passed('P5'),
    },
    failureCode: probes.find(({ status }) => status === 'fail')?.failureCode ?? null,
  }
}

/** The same system has the same key. */
export function qualificationReceiptKey(system: Omit<QualifiedSystem, 'modelId'>): string {
  const { weightsSha256, loraSha256, engineBuild, gpuId } = system
  return [
    weightsSha256.trim().toLowerCase(),
    loraSha256?.trim().toLowerCase() || 'none',
    engineBuild.trim() || 'unknown',
    gpuId.trim() || 'default',
  ].join(':')
}

export function formatQualificationSummary(capabilities: QualifiedCapabilities, decodeTokPerSec: number): string {
  return [
    'Verified',
    capabilities.toolsVerified && 'Tools',
    capabilities.visionVerified && 'Vision',
    decodeTokPerSec > 0 && Number.isFinite(decodeTokPerSec) && `${Math.round(decodeTokPerSec)} tok/s`,
  ]
    .filter(Boolean)
    .join(' · ')
}
