/*
 * Builds the coordinator for practice and hands it a function that gathers engine, prompts, model
 * choice and window bus from the current runtime.
 */
import { TBenchPracticeCoordinator } from '../bench/tbench/coordinator.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'
import type { LocalServers } from './local-servers.ts'

/** Practice with the tasks of Terminal-Bench, in the conversations of this program. */
export const startPractice = (
  { env, homeDir }: LocalServers['places'],
  current: () => DesktopRuntime,
): TBenchPracticeCoordinator =>
  new TBenchPracticeCoordinator({ env, homeDir }, () => {
    const { engine, prefs, prompts, selectModel, windowBus } = current()
    return {
      engine,
      // Skipped for the model already chosen, since choosing saves the prefs and tells the pages
      // even when nothing changes.
      selectModel: (model) => void (prefs.selectedModel !== model && selectModel(model)),
      holdPrompts: (conversationId) => prompts.hold(conversationId),
      onCatalogue: (tbenchTasks) => windowBus.pushIdeEventToWeb({ kind: 'tbench_catalog', tbenchTasks }),
    }
  })
