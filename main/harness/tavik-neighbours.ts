export type { AgentTavik as TavikCore } from '../tavik/core/agent-tavik.ts'

export type { ToolAuthorityClass as ToolAuthority } from '../tavik/core/authority.ts'
export type { BudgetMode } from '../tavik/core/budget-mode.ts'
export type { TavikPrediction as Prediction } from '../tavik/core/hypotheses.ts'
export type { TavikSubgoal, TavikSymbolicStateLedger as TavikLedger } from '../tavik/core/ledger.ts'
export type {
  EpochBoundary,
  StagedPrediction,
  SymbolicLedgerRuntime as TavikRuntime,
  TavikSession,
} from '../tavik/core/runtimes.ts'
export type { SidecarCoordinator } from '../tavik/core/sidecars/coordinator.ts'
export type { SidecarMode } from '../tavik/core/sidecars/observation-store.ts'
export type { SidecarRole } from '../tavik/core/sidecars/promotion.ts'
export type { TavikWork } from '../tavik/core/update-ledger.ts'
