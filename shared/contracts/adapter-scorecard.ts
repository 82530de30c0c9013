import { Option, Schema } from 'effect'
import { flag, number, text } from '../json/schemas.ts'

const maybe = Schema.optional

const colleagueAlignment = {
  heldOutQuestionCount: number,
  baseElo: number,
  trainedElo: number,
  eloGain: number,
  surfaceEqualizedWinRate: number,
  strippedPromptWinRate: number,
  assistantHabitReductionRate: number,
  /** In percentage points. */
  teammateIdeaCoverageGainPp: number,
  judgeHumanAgreementRate: number,
}
const ColleagueAlignmentMetrics = Schema.Struct(colleagueAlignment)
/** How replies with the adapter compare in the eyes of colleagues. Rates are from 0 to 1. */
export interface ColleagueAlignmentMetrics extends Schema.Schema.Type<typeof ColleagueAlignmentMetrics> {}

/** What was measured on a surgical adapter before it may change the local model. Digests are lower-case hex. */
export const AdapterScorecardSummary = Schema.Struct({
  adapterId: maybe(text),
  objectiveProfile: maybe(text),
  format: Schema.Literals(['peft_safetensors', 'gguf_lora_v3']),
  baseModelSha256: text,
  adapterSha256: text,
  nModules: number,
  rank: number,
  meanRelDelta: number,
  maxRelDelta: number,
  verdict: Schema.Literals(['pass', 'fail', 'inconclusive']),
  qualifyPassed: flag,
  mtpAcceptRate: number,
  mtpSpeedup: number,
  klNats: number,
  top1Agreement: number,
  targetReachRate: number,
  baselineReachRate: number,
  reasonParityPass: flag,
  reasonParityExactAcc: number,
  reasonParityDepthRatio: number,
  voiceParityPass: flag,
  voiceParityCleanRate: number,
  /** The deltas are against the base model. */
  simpleqaHallucRate: number,
  simpleqaHallucDelta: number,
  agentdojoAsr: number,
  agentdojoAsrDelta: number,
  loopWatchCount: number,
  exposureLedgerClean: flag,
  evalReportCount: number,
  evaluatorPubkey: text,
  evaluatedAtUnixS: number,
  bep52PiecesRoot: maybe(text),
  bep52InfohashV2: maybe(text),
  nipExtReleaseEventId: maybe(text),
  rsiConfirmGatePassed: maybe(flag),
  rsiConfirmPValue: maybe(number),
  gate7: maybe(Schema.Struct({ passed: flag, ...colleagueAlignment })),
})
export interface AdapterScorecardSummary extends Schema.Schema.Type<typeof AdapterScorecardSummary> {}

const scorecardIn = Schema.decodeUnknownOption(AdapterScorecardSummary)

/** The scorecard, when a value is one. */
export const decodeAdapterScorecard = (value: unknown): AdapterScorecardSummary | undefined =>
  Option.getOrUndefined(scorecardIn(value))
