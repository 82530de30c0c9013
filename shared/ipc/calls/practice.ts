import type { TBenchTaskSummary } from '../../contracts/tbench.ts'

/** Tasks by which an agent can practise. */
export interface PracticeCalls {
  /** When there are none, the catalogue is loaded first. Each call reads them anew, with `forceRefresh` or without. */
  tbenchListTasks(said: { forceRefresh?: boolean }): { tbenchTasks: readonly TBenchTaskSummary[] }
}
