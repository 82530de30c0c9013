/*
 * Looks up the two status lines of a reply by the command's subcommand, in a table whose second
 * entry is either fixed text or a function of the command.
 */
import type { TBenchCommand, TBenchSubcommand } from '#shared/commands/tbench-command.ts'

/** What a reply says while a Terminal-Bench command runs. */
export function tbenchStatusPhase(command: TBenchCommand): { statusPhase: string; statusDetail: string } {
  const [statusPhase, detail] = phases[command.subcommand]
  return { statusPhase, statusDetail: typeof detail === 'string' ? detail : detail(command) }
}

/**
 * The record type demands an entry for each subcommand. Functions serve where the detail depends
 * on the arguments, with a fixed text when those are empty: `random` with the filter `git` gives
 * "Random (git)", without one "Agent Tavik · Practice Run". `load` and `run` share their phase and
 * differ only in that fallback.
 */
const phases: Record<TBenchSubcommand, readonly [phase: string, string | ((command: TBenchCommand) => string)]> = {
  list: ['Scanning Terminal-Bench catalog', ({ filter }) => (filter ? `Filter: ${filter}` : 'TB 4.1 & TB 2.0 tasks')],
  sync: ['Syncing Terminal-Bench catalog', '~/.vantrel/tbench/terminal-bench'],
  help: ['Loading /tbench reference', 'Agent Tavik · Terminal-Bench'],
  status: ['Inspecting active Terminal-Bench container', 'Agent Tavik · Container Status'],
  stop: ['Stopping Terminal-Bench container', 'Agent Tavik · Container Cleanup'],
  verify: ['Running official Terminal-Bench verifier', 'Clean snapshot verification'],
  reset: ['Resetting Terminal-Bench container', ({ taskQuery }) => taskQuery || 'Fresh /app environment'],
  load: ['Loading Terminal-Bench container', ({ taskQuery }) => taskQuery || 'Container-only mode'],
  random: [
    'Selecting & loading Terminal-Bench task',
    ({ filter }) => (filter ? `Random (${filter})` : 'Agent Tavik · Practice Run'),
  ],
  run: ['Loading Terminal-Bench container', ({ taskQuery }) => taskQuery || 'Agent Tavik · Practice Run'],
}
