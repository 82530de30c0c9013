/*
 * Describes the slice of the running program that smoke scenarios may touch, as types without any
 * code of its own. `Pick` takes the signatures from the real classes, so renaming one of the
 * listed methods breaks compilation here, and a scenario that needs another method has to add it
 * to the list first.
 */
import type { DesktopLogger } from '../../base/logger.ts'
import type { VantrelEngine } from '../../engine/vantrel-engine.ts'
import type { SplitRouting } from '../../exec/routing/split-routing.ts'
import type { LocalModelController } from '../../local-servers/controller/local-model-controller.ts'
import type { LocalServerFacade } from '../../local-servers/exclusivity.ts'
import type { Qwen4LocalSupervisor } from '../../local-servers/qwen4/supervisor.ts'
import type { HardwareReport } from '../../models/hardware/hardware-report.ts'
import type { SearchPlaces } from '../../models/search-places.ts'
import type { TBenchPracticeCoordinator } from '../tbench/coordinator.ts'

/** What a smoke run needs of the program that it checks. */
export interface SmokeHost {
  readonly engine: Pick<VantrelEngine, 'start' | 'getDiagnostics' | 'getHarnessDiagnostics' | 'getLocalTelemetry'>
  readonly localModels: Pick<LocalModelController, 'ensureProbed' | 'lookAgain' | 'buildSnapshot'>
  readonly localServers: {
    readonly places: SearchPlaces
    /**
     * Null when there is no report, so a reader has to handle that case.
     */
    readonly hardware: { readonly report: HardwareReport | null }
    readonly qwen4: Pick<
      Qwen4LocalSupervisor,
      'resolvePaths' | 'getServerSnapshot' | 'fetchProps' | 'isVisionReady' | 'stop'
    >
    readonly facade: Pick<LocalServerFacade, 'ensureServerBaseUrl'>
  }
  readonly splitRouting: Pick<SplitRouting, 'router' | 'describeSplitRoutingTargets' | 'applyInferenceTarget'>
  /** Containers in which agents practise. */
  readonly practice: Pick<TBenchPracticeCoordinator, 'listSessions' | 'close'>
  readonly localOnlyMode: boolean
  /**
   * Read-only for a scenario, which asks for another folder through `applyWorkingDirectory` and
   * has to look at the boolean it returns.
   */
  readonly activeCwd: string
  /** False when it could not go there. */
  applyWorkingDirectory(folder: string): boolean
  readonly logger: Pick<DesktopLogger, 'info' | 'error'>
}
