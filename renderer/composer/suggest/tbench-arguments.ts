/*
 * Turns what is typed behind `/tbench` into scored suggestions. A suite named in the word itself
 * is split off first, then the tasks of that suite are scored by what remains, and subcommands
 * join them only while neither a verb nor a suite narrows the choice. Tasks come from the host's
 * catalogue or, without one, from the short list at the end.
 */
import type { TBenchSubcommand, TBenchSuiteChoice } from '#shared/commands/tbench-command.ts'
import type { TBenchTaskSummary } from '#shared/contracts/tbench.ts'
import { bestScore } from './score-match.ts'
import type { ComposerTrigger, SuggestionSources } from './types.ts'

/** Tasks and subcommands that can follow `/tbench`. */
export function searchTBenchArguments({ query: typed, tbench }: ComposerTrigger, { tbenchTasks }: SuggestionSources) {
  // A suite typed in the word wins over one given by flags: `/tbench --tb2 tb4/c` searches tb4 for
  // `c`.
  const { suite, query } = readSuite(typed, tbench?.suite ?? 'auto')
  const tasks = tbenchTasks?.length ? tbenchTasks : builtinTBenchTasks
  // Nothing is sorted here or dropped for its score, so whoever calls this has to do both.
  const found = tasks
    .filter((task) => suite === 'auto' || task.suite === suite)
    .map((task) => ({
      kind: 'tbench-task' as const,
      id: `tbench-task:${task.suite}:${task.slug}`,
      label: task.slug,
      detail: detailOf(task),
      slug: task.slug,
      score: scoreTask(task, query),
    }))
  // The two conditions differ: `load` before the word leaves only tasks to name, while a suite can
  // also come from the word, as in `tb4/c`.
  if (tbench?.taskOnly || suite !== 'auto') return found
  // Their scores share one list with those of the tasks, so the numbers here and in `scoreTask`
  // have to stay on one scale. Without a query there is nothing to compare, and each subcommand
  // gets 50.
  const others = subcommands.map(([subcommand, detail]) => ({
    kind: 'tbench-subcommand' as const,
    id: `tbench-sub:${subcommand}`,
    label: subcommand,
    detail,
    subcommand,
    score: query ? bestScore(query, [subcommand, 0.5], [detail, 24]) : 50,
  }))
  return [...found, ...others]
}

/** `tb2/git` looks for git among the tasks of one suite. */
function readSuite(typed: string, given: TBenchSuiteChoice): { suite: TBenchSuiteChoice; query: string } {
  // `tb4/c` gives tb4 and `c`, `legacy:git` gives tb2 and `git`, and a bare `tb2` gives tb2 with
  // an empty query. `tb4x` doesn't match and stays an ordinary query.
  const [, name, rest] = /^(tb4(?:\.1)?|tasks|tb2(?:\.0)?|legacy)(?:[/:](.*))?$/i.exec(typed.trim()) ?? []
  // A bare `tasks` is still search text. Only with a separator, as in `tasks/cad`, does it stand
  // for tb4.
  if (!name || (rest === undefined && /^tasks$/i.test(name))) return { suite: given, query: typed }
  return { suite: /^(?:tb4|tasks)/i.test(name) ? 'tb4' : 'tb2', query: rest ?? '' }
}

/**
 * The optional fields default to an empty string, since the built-in tasks have no description.
 */
const scoreTask = (
  { slug, suite, suiteLabel, category = '', difficulty = '', description = '' }: TBenchTaskSummary,
  query: string,
) =>
  bestScore(query, slug, [`${suite}/${slug}`, 4], [category, 18], [difficulty, 20], [suiteLabel, 22], [description, 28])

function detailOf({ suiteLabel, category, difficulty }: TBenchTaskSummary): string {
  // For `TB 4.1` the difficulty `tb4.1` only repeats the label, so the line reads `TB 4.1 ·
  // Science`. A tb2 task keeps its own: `TB 2.0 · databases · medium`.
  const saysNothing = difficulty?.toLowerCase() === suiteLabel.toLowerCase().replaceAll(' ', '')
  return [suiteLabel, category, !saysNothing && difficulty].filter(Boolean).join(' · ')
}

const subcommands: readonly (readonly [TBenchSubcommand, detail: string])[] = [
  ['random', 'Pick a random Terminal-Bench task and start Agent Tavik practice'],
  ['verify', 'Run official Terminal-Bench verifier against the active container'],
  ['status', 'Inspect active Terminal-Bench container, uptime, and latest reward'],
  ['reset', 'Reset active Terminal-Bench container back to clean initial /app'],
  ['stop', 'Stop and remove active Terminal-Bench container'],
  ['load', 'Boot and attach a task container without auto-submitting the prompt'],
  ['list', 'Print available Terminal-Bench tasks in the chat transcript'],
  ['sync', 'Sync or update Terminal-Bench tasks in ~/.vantrel/tbench'],
]

const tb2 = (slug: string, category: string, difficulty: string): TBenchTaskSummary => ({
  slug,
  suite: 'tb2',
  suiteLabel: 'TB 2.0',
  category,
  difficulty,
  hasPrebuiltImage: true,
})
/**
 * The difficulty has to equal the label without blanks in lower case, or `detailOf` would show it.
 */
const tb4 = (slug: string, category: string): TBenchTaskSummary => ({
  slug,
  suite: 'tb4',
  suiteLabel: 'TB 4.1',
  category,
  difficulty: 'tb4.1',
})

/** What is offered until the host has told its catalogue. */
const builtinTBenchTasks: readonly TBenchTaskSummary[] = [
  tb2('fix-git', 'software-engineering', 'easy'),
  tb2('regex-log', 'data-processing', 'easy'),
  tb2('html-js-filter', 'security', 'medium'),
  tb2('db-wal-recovery', 'databases', 'medium'),
  tb2('git-multibranch', 'software-engineering', 'medium'),
  tb2('openssl-selfsigned-cert', 'security', 'easy'),
  tb2('sqlite-with-gcov', 'software-engineering', 'medium'),
  tb2('nginx-request-logging', 'system-administration', 'easy'),
  tb4('atrx-vep-crispr', 'Science'),
  tb4('batched-eval-parity', 'ML'),
  tb4('bun-sourcemap-leak', 'Software'),
  tb4('cad-model', 'Hardware'),
  tb4('cargo-flight-dispatch', 'Operations'),
  tb4('coq-block-bound', 'Science'),
]
