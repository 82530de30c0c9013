/*
 * Gathers the values that fill the replies of the lookup rules. Each lookup gets the context and
 * gives back either a record of strings or, when it can't answer, a short reason as a plain
 * string. Most read only the context; the git and workspace lookups also go to the disk, with git
 * itself held to the time budget. The wrapper at the end makes a provider of each one, measures
 * its time, tells the two kinds of result apart and redacts secrets in the values.
 */
import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { computerTimeZone } from '../../../harness/core/time-zone.ts'
import { redactSecretsInText } from '../../../inference/kit/redact-egress.ts'
import { findGitRepository, readGitState } from './git-repository.ts'
import type { FastPathLookupContext, FastPathLookupProvider, Lookup } from './lookup.ts'

const thisComputer = 'This computer'
const tavikModel = 'agent-tavik/agent-tavik'

/**
 * The keys become the provider ids that rules name, so renaming one cuts off its rules. The
 * constants and helpers further down can be used here because the lookups run only after the
 * module has loaded.
 */
const lookups: Readonly<Record<string, Lookup>> = {
  // Blank text counts as missing: after `trim` an empty string falls through `||` to the default.
  // `nowMs` takes the place of the clock when it is given.
  runtime_state(context) {
    const localTimeZone = computerTimeZone()
    const now = new Date(context.nowMs ?? Date.now())
    const host = context.inferenceHostLabel?.trim() || thisComputer
    const hardware = context.inferenceGpuName?.trim() || context.inferenceBackend?.trim() || 'Quorlix'
    return {
      modelId: context.modelId?.trim() || tavikModel,
      profileId: context.profileId?.trim() || 'tavik-desktop',
      appVersion: context.appVersion?.trim() || '1.0.0',
      localOnlyMode: context.localOnlyMode ? 'local-only' : 'signed-in',
      brainSummary: `${host} (${hardware})`,
      localTimeFormatted: now.toLocaleTimeString('en-US', { hour: 'numeric', minute: '2-digit' }),
      localDateFormatted: now.toLocaleDateString('en-US', {
        weekday: 'short',
        month: 'short',
        day: 'numeric',
        year: 'numeric',
      }),
      localTimeZone,
    }
  },

  split_routing_status(context) {
    // The folder where tools run goes before the session's own. Without either there is nothing to
    // put in the reply, so the lookup fails.
    const folder = context.executionCwd?.trim() || context.cwd?.trim()
    if (!folder) return 'no_cwd'
    return {
      modelId: context.modelId?.trim() || tavikModel,
      inferenceHostLabel: context.inferenceHostLabel?.trim() || thisComputer,
      backend: context.inferenceBackend?.trim() || 'Quorlix',
      gpuName: context.inferenceGpuName?.trim() || 'local GPU',
      transportLabel: context.inferenceTransportLabel?.trim() || 'local loopback',
      executionHostLabel: context.executionHostLabel?.trim() || thisComputer,
      cwdBasename: baseName(folder),
    }
  },

  async git_readonly({ cwd }, budgetMs) {
    if (!cwd?.trim()) return 'no_cwd'
    // Side by side: the branch can be told even when git itself takes too long.
    const [repository, { changes, commit, hasCommits }] = await Promise.all([
      findGitRepository(cwd),
      readGitState(cwd, budgetMs),
    ])
    if (!repository) return 'not_a_git_repo'
    // The changes are spread last so that their `dirtySummary` replaces "tracked status pending".
    // If git didn't list them in time, that text stays and the counts are absent.
    return {
      cwd,
      cwdBasename: baseName(cwd),
      repoName: baseName(repository.topLevel),
      branch: repository.branch,
      headShort: commit?.hash ?? 'unknown',
      // Whoever asks for what git didn't tell gets no made-up answer: the reply needs it, so the model takes over.
      headSubject: commit?.subject ?? (hasCommits ? '' : '(no commits yet)'),
      headRelativeTime: commit?.age ?? (hasCommits ? '' : 'unknown'),
      dirtySummary: 'tracked status pending',
      ...(changes && describeChanges(changes)),
    }
  },

  async workspace_stat({ cwd }) {
    if (!cwd?.trim()) return 'no_cwd'
    const [entries, repository] = await Promise.all([
      readdir(cwd, { withFileTypes: true }).catch(() => null),
      findGitRepository(cwd),
    ])
    if (!entries) return 'readdir_failed'
    // Drops `.git`, but also `.gitignore`, `.github` and whatever else begins that way. The sort
    // goes by character code, so capitals come before small letters.
    const names = entries
      .filter(({ name }) => !name.startsWith('.git'))
      .map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name))
      .sort()
    // With 15 names this is 3: twelve are listed, followed by "(+3 more)". With twelve or fewer it
    // is zero or below and nothing is added.
    const more = names.length - mostNames
    const listed = names.slice(0, mostNames).join(', ')
    return {
      cwd,
      cwdBasename: baseName(cwd),
      entryCount: `${names.length}`,
      topLevelSummary: more > 0 ? `${listed} (+${more} more)` : listed || '(empty directory)',
      repoName: baseName(repository?.topLevel ?? cwd),
      branch: repository?.branch ?? 'no git',
      dirtySummary: repository ? 'git repo active' : 'not a git repo',
    }
  },

  ledger_readonly({ ledgerSummary }) {
    const goal = ledgerSummary?.goalSummary.trim()
    if (!ledgerSummary || !goal) return 'empty_ledger'
    const { lockedCount, totalCount } = ledgerSummary
    // A longer goal is cut off without a mark. The counts become text because variables are
    // strings.
    return { goalSummary: goal.slice(0, longestGoal), lockedCount: `${lockedCount}`, totalCount: `${totalCount}` }
  },

  delegates_status: ({ delegatesSummary }) => ({
    agyStatus: delegatesSummary?.antigravityStatus.trim() || 'not configured',
    claudeStatus: delegatesSummary?.claudeStatus.trim() || 'not configured',
  }),

  credits_usd({ creditsUsdMicros, localOnlyMode, mode }) {
    // Local wins: `localOnlyMode` set to true overrides the mode "cloud". If neither value says
    // anything, both flags stay false.
    const isLocal = mode === 'local' || localOnlyMode === true
    const isCloud = !isLocal && (mode === 'cloud' || localOnlyMode === false)
    // Has to come before the next check, which would otherwise tell a cloud user with an unknown
    // balance that it is $0.00.
    if (isCloud && creditsUsdMicros === undefined) return 'unknown_balance'
    if (isLocal || creditsUsdMicros === undefined) {
      const free = '$0.00 · Local (Agent Tavik)'
      return { creditsMode: 'local', creditsUsdFormatted: free, creditsReplyLine: free }
    }
    // Millionths of a dollar: 12,345,678 gives "$12.35". A negative balance shows as "$0.00".
    const amount = `$${(Math.max(0, creditsUsdMicros) / 1_000_000).toFixed(2)}`
    // Not in the cloud here means that the mode is unknown but a balance is there, so the reply
    // tells both.
    const before = isCloud
      ? 'Vantrel Cloud credit balance:'
      : 'Local Agent Tavik runs at **$0.00**. Cloud credit balance:'
    return { creditsMode: 'cloud', creditsUsdFormatted: amount, creditsReplyLine: `${before} **${amount}**.` }
  },
}

const mostNames = 12
const mostChanges = 10
const longestGoal = 240

/**
 * The root folder has an empty base name and is shown as itself.
 */
const baseName = (folder: string) => path.basename(folder) || folder

/** From git's short status: the first letter of a line tells what is staged, the second what isn't. */
function describeChanges(lines: readonly string[]): Readonly<Record<string, string>> {
  const untracked = lines.filter((line) => line.startsWith('??')).length
  // "MM a.ts" counts as staged and as modified, "?? b.ts" as neither. The leading space of " M
  // c.ts" matters, which is why `readGitState` trims lines only at their end.
  const inColumn = (column: number) => lines.filter((line) => !' ?'.includes(line[column] ?? ' ')).length
  const [staged, modified] = [inColumn(0), inColumn(1)]
  // Of 13 lines, ten are listed and the last entry says "…and 3 more".
  const more = lines.length - mostChanges
  const listed = lines.slice(0, mostChanges).map((line) => `- \`${line}\``)
  return {
    stagedCount: `${staged}`,
    modifiedCount: `${modified}`,
    untrackedCount: `${untracked}`,
    dirtySummary:
      lines.length > 0 ? `${staged} staged, ${modified} modified, ${untracked} untracked` : 'clean working tree',
    compactFileList:
      lines.length > 0
        ? [...listed, ...(more > 0 ? [`- …and ${more} more`] : [])].join('\n')
        : '- Working tree is clean.',
  }
}

/** What the rules of the program itself look up. Replies are sent and kept, so no secret gets into them. */
export const builtinFastPathLookupProviders: readonly FastPathLookupProvider[] = Object.entries(lookups).map(
  ([id, lookUp]) => ({
    id,
    mutates: false,
    executesArbitraryShell: false,
    workspaceConfined: true,
    async execute(context: FastPathLookupContext, budgetMs: number) {
      const startedAt = performance.now()
      const found = await lookUp(context, budgetMs)
      const elapsedMs = Math.max(0.1, performance.now() - startedAt)
      if (typeof found === 'string') return { ok: false, variables: {}, elapsedMs, reason: found }
      // The one place where values are redacted, so a new lookup is covered without doing anything
      // itself. Names pass unchanged.
      const variables = Object.entries(found).map(([name, value]) => [name, redactSecretsInText(value).value] as const)
      return { ok: true, variables: Object.fromEntries(variables), elapsedMs }
    },
  }),
)
