/** How replies with the adapter compare in the eyes of colleagues. Rates are from 0 to 1. */
export interface ColleagueAlignmentMetrics {
  heldOutQuestionCount: number
  baseElo: number
  trainedElo: number
  eloGain: number
  surfaceEqualizedWinRate: number
  strippedPromptWinRate: number
  assistantHabitReductionRate: number
  /** In percentage points. */
  teammateIdeaCoverageGainPp: number
  judgeHumanAgreementRate: number
}

/** What was measured on a surgical adapter before it may change the local model. Digests are lower-case hex. */
export interface AdapterScorecardSummary {
  adapterId?: string
  objectiveProfile?: string
  format: 'peft_safetensors' | 'gguf_lora_v3'
  baseModelSha256: string
  adapterSha256: string
  nModules: number
  rank: number
  meanRelDelta: number
  maxRelDelta: number
  verdict: 'pass' | 'fail' | 'inconclusive'
  qualifyPassed: boolean
  mtpAcceptRate: number
  mtpSpeedup: number
  klNats: number
  top1Agreement: number
  targetReachRate: number
  baselineReachRate: number
  reasonParityPass: boolean
  reasonParityExactAcc: number
  reasonParityDepthRatio: number
  voiceParityPass: boolean
  voiceParityCleanRate: number
  simpleqaHallucRate: number
  /** Against the base model, as the next one. */
  simpleqaHallucDelta: number
  agentdojoAsr: number
  agentdojoAsrDelta: number
  loopWatchCount: number
  exposureLedgerClean: boolean
  evalReportCount: number
  evaluatorPubkey: string
  evaluatedAtUnixS: number
  bep52PiecesRoot?: string
  bep52InfohashV2?: string
  nipExtReleaseEventId?: string
  rsiConfirmGatePassed?: boolean
  rsiConfirmPValue?: number
  gate7?: ColleagueAlignmentMetrics & { passed: boolean }
}
