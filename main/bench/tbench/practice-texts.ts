/*
 * Turns session, task and verification records into finished strings, and neither runs a container
 * nor keeps state. Some strings are context for the agent, the others Markdown for the chat. The
 * longer texts are arrays of lines joined with newlines: an empty string in them makes a blank
 * line, while a left-out part spreads an empty array and leaves no gap. Counts and results are
 * taken from the records as given, so a caller has to filter tasks and finish a verification
 * first.
 */
import type { TBenchPracticeSession, TBenchTask, TBenchVerification } from './records.ts'

/** What the agent is told, and what the person reads. */

export const tbenchUsageText = `### \`/tbench\` — Agent Tavik Terminal-Bench Practice

- \`/tbench\` or \`/tbench list [filter]\` — Browse local Terminal-Bench tasks (\`TB 4.1\` & \`TB 2.0\`)
- \`/tbench <task>\` — Load task container, switch to **Agent Tavik**, practice live in chat, and run the official verifier
- \`/tbench random [tb2 | tb4 | <category>]\` — Pick a random matching task and start an Agent Tavik practice run
- \`/tbench load <task>\` (or \`--load-only\`) — Boot & attach the task container without auto-submitting the prompt
- \`/tbench <task> --no-verify\` — Run Agent Tavik without auto-running the verifier at turn end
- \`/tbench <task> --rebuild\` — Force rebuild of \`environment/Dockerfile\`
- \`/tbench sync\` — Download or update Terminal-Bench (\`TB 4.1\` + \`TB 2.0\`) inside \`~/.vantrel/tbench/terminal-bench\`
- \`/tbench verify\` — Run the official Terminal-Bench verifier (\`tests/test.sh\`) on a clean snapshot of the active container
- \`/tbench status\` — Inspect active container, image, resources, and latest reward
- \`/tbench reset\` — Reset the active task to a fresh \`/app\` container
- \`/tbench stop\` — Stop and remove the active Terminal-Bench container`

/**
 * Guidance of nothing but whitespace counts as none, so its heading never stands without text
 * below it.
 */
export function buildTBenchPromptPreamble(session: TBenchPracticeSession, guidance = ''): string {
  const { containerName, containerWorkdir, image, task } = session
  return [
    '[Terminal-Bench Practice Environment]',
    `- Container: \`${containerName}\` (\`${image.tag}\`)`,
    `- Working directory inside container: \`${containerWorkdir}\``,
    '- All tools (`shell`, `read`, `write`, `edit`, `glob`, `grep`) execute directly inside this Linux container.',
    '- Complete the task end-to-end inside the container and verify your work thoroughly before finishing.',
    '',
    'Task Instruction:',
    task.instruction,
    ...(guidance.trim() ? ['', 'Additional Operator Guidance:', guidance.trim()] : []),
  ].join('\n')
}

/**
 * The words "named below" tie this note to its place: it has to come before any text that names a
 * new container, or the agent would take its tools to work on the person's computer.
 */
export const containerGoneNote =
  '<context_delta>[Terminal-Bench Practice] The Linux container is gone, and its task is over. Unless another one is ' +
  "named below, all tools now work on the person's own computer, in their project folder.</context_delta>"

/**
 * PASS or FAIL follows `passed` alone and isn't worked out from the counts. A pass with reward 1
 * and 3 of 3 tests ends in "PASS (reward=1, passed=3/3).".
 */
export const verdictNote = (result: string, { passed, reward, testsPassed, testsTotal }: TBenchVerification): string =>
  `<context_delta>[Terminal-Bench Verifier Receipt] ${result}: ${passed ? 'PASS' : 'FAIL'} ` +
  `(reward=${reward}, passed=${testsPassed}/${testsTotal}).</context_delta>`

const mostRows = 24

/**
 * `matching` has to be filtered already, since `filter` is only shown here and selects nothing.
 * Rows keep the order of `matching`.
 */
export function renderTBenchCatalogTable(
  all: readonly TBenchTask[],
  matching: readonly TBenchTask[],
  filter: string,
): string {
  // Counts over `all`, so the suite numbers stay the same whatever the filter is.
  const inSuite = (suite: TBenchTask['suite']) => all.filter((task) => task.suite === suite).length
  const suites = `TB 4.1: ${inSuite('tb4')}, TB 2.0: ${inSuite('tb2')}`
  // The empty string after the filter line ends its paragraph, so that the table or the no-match
  // text starts a block of its own.
  const head = [
    `### Terminal-Bench Catalog (${matching.length} matching / ${all.length} total · ${suites})`,
    ...(filter ? [`Filter: \`${filter}\``, ''] : []),
  ]
  // Returns before the table is built, as a header without rows would say nothing.
  if (matching.length === 0) return [...head, noMatch].join('\n')
  const rows = matching.slice(0, mostRows).map(({ category, difficulty, dockerImage, slug, suiteLabel }) => {
    const cells = [`\`${slug}\``, suiteLabel, category, difficulty, dockerImage ? 'image + Dockerfile' : 'Dockerfile']
    return `| ${cells.join(' | ')} |`
  })
  // Used only when rows were cut: 30 matches give 24 rows and "Showing 24 of 30 tasks", while
  // exactly 24 give no such line.
  const more = `*Showing ${mostRows} of ${matching.length} tasks. Narrow with \`/tbench list <keyword>\`.*`
  return [
    ...[...head, '| Task | Suite | Category | Difficulty | Env |', '| --- | --- | --- | --- | --- |', ...rows],
    ...(matching.length > mostRows ? ['', more] : []),
    ...['', quickStart],
  ].join('\n')
}

/**
 * Declared below the function that reads it, which works because it is read when the function
 * runs. A call while this module is still loading would throw.
 */
const noMatch =
  'No tasks matched that filter. Try `/tbench list`, `/tbench list tb2`, `/tbench list tb4`, or `/tbench list security`.'
const quickStart =
  '**Quick start:** `/tbench fix-git`, `/tbench regex-log`, `/tbench html-js-filter`, `/tbench random tb2`, or ' +
  '`/tbench load db-wal-recovery`.'

/**
 * Limits only the listed criteria. The count above them comes from `testsPassed` and `testsTotal`,
 * so it still covers the whole run.
 */
const mostCriteria = 12
/**
 * The keys have to cover each `status` of a criterion, or the lookup below no longer type-checks.
 */
const criterionTags = { passed: 'PASS', failed: 'FAIL', other: 'INFO' } as const

/** Stands below the agent's answer. */
export function renderTBenchVerdict(session: TBenchPracticeSession, verification: TBenchVerification): string {
  const { containerName, containerWorkdir, task } = session
  const { criteria, durationMs, mode, passed, reward, testsPassed, testsTotal } = verification
  // One decimal is kept, so 12345 ms reads "12.3s".
  const duration = `${(durationMs / 1000).toFixed(1)}s`
  const told = criteria.slice(0, mostCriteria).map(({ message, name, status }) => {
    // An empty message stays an empty string, so no dash follows the name. Whitespace is collapsed
    // before the cut, which keeps a message of several lines inside its list item and lets the 140
    // characters count what is shown.
    const reason = message && ` — ${message.replace(/\s+/g, ' ').slice(0, 140)}`
    return `  - \`[${criterionTags[status]}]\` \`${name}\`${reason}`
  })
  // The two empty strings put a blank line between the answer and the rule. Directly under a line
  // of text, Markdown would read `---` as the mark of a heading and turn that text into one.
  return [
    ...['', '', '---'],
    `### Terminal-Bench Verifier: **${passed ? 'PASS' : 'FAIL'}** (\`reward = ${reward}\`)`,
    `- **Task:** \`${task.name}\` (${task.suiteLabel}) · **Verifier Mode:** \`${mode}\` · **Duration:** ${duration}`,
    ...(testsTotal > 0 ? [`- **Criteria:** \`${testsPassed}/${testsTotal}\` passed`, ...told] : []),
    `- **Live Container:** \`${containerName}\` remains attached at \`${containerWorkdir}\` — send a follow-up prompt to ` +
      'keep practicing, or run `/tbench verify`, `/tbench reset`, or `/tbench stop`.',
  ].join('\n')
}

export function renderLoaded(session: TBenchPracticeSession): string {
  const { containerName, containerWorkdir, image, initialFiles, task } = session
  // Joining no names gives an empty string, which is falsy and so falls back to the "empty" mark.
  const files = initialFiles.map((name) => `\`${name}\``).join(', ') || '*(empty)*'
  return [
    `### Loaded Terminal-Bench Container: \`${task.name}\` (${task.suiteLabel})`,
    `- **Container:** \`${containerName}\` (\`${image.tag}\`)`,
    `- **Workdir:** \`${containerWorkdir}\` · **Initial files:** ${files}`,
    '- **Agent Tavik Tool Routing:** Active (`shell`, `read`, `write`, `edit`, `glob`, `grep` execute inside the container).',
    ...['', '#### Task Instruction', task.instruction, ''],
    '*Send any prompt to start practicing in this container, or run `/tbench verify` / `/tbench stop`.*',
  ].join('\n')
}

export function renderStatus(session: TBenchPracticeSession, verification: TBenchVerification | null): string {
  const { containerName, containerWorkdir, image, runtime, startedAtMs, task } = session
  // Depends on the clock at the time of the call, rounded to whole seconds: 90400 ms after the
  // start gives 90.
  const uptime = Math.round((Date.now() - startedAtMs) / 1000)
  // Null means that no verification is at hand, which is told apart from a failed one.
  const latest = verification
    ? `${verification.passed ? 'PASS' : 'FAIL'} (reward=${verification.reward})`
    : 'not run yet (`/tbench verify`)'
  return [
    `### Active Terminal-Bench Session: \`${task.name}\``,
    `- **Suite:** ${task.suiteLabel} · **Category:** ${task.category} · **Difficulty:** ${task.difficulty}`,
    `- **Container:** \`${containerName}\` (\`${image.tag}\`) · **Workdir:** \`${containerWorkdir}\``,
    `- **Runtime:** ${runtime.endpointLabel} · **Uptime:** ${uptime}s`,
    `- **Latest Verifier Result:** ${latest}`,
  ].join('\n')
}
