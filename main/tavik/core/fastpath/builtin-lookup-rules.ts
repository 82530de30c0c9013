/*
 * Expands a compact table of short questions into complete fast-path rules whose answers come from
 * a lookup. A prompt that fits an entry's limits and bag of words leads to the provider the entry
 * names, and the values found there fill the `{{…}}` places of its reply. When the lookup fails,
 * the prompt falls through to the model. The mapping at the end adds the settings that all entries
 * share, among them that they hold on any turn and during active subgoals. Two names must agree
 * with builtin-lookups.ts: the provider's id, and each placeholder with a variable that this
 * provider returns.
 */
import type { FastPathRule } from './rule.ts'

/**
 * Holds only what differs from rule to rule. The mapping below takes these fields apart by name
 * and passes the remainder, `description` and `priority`, straight on. A field added here but not
 * named there would therefore land unchanged on the finished rule.
 */
interface LookupRule {
  /** Behind `builtin.lookup.`. */
  readonly name: string
  readonly description: string
  /**
   * The entries go down from 82 to 68 and no two share a number. The canned replies in
   * builtin-rules.ts all lie above them, from 84 to 100.
   */
  readonly priority: number
  /**
   * Becomes a precondition next to the matcher, so a prompt that fits the bag can still be too
   * long. The limits run from 64 for the time to 100 for the delegates.
   */
  readonly maxChars: number
  /**
   * One of two word limits: this one goes into the preconditions, the first number of `bag` into
   * the matcher. Both have to hold, so the smaller decides. For `git_branch` they are 12 and 10,
   * and a prompt of eleven words passes here but not there.
   */
  readonly maxWords: number
  /**
   * Becomes `whitelistedActionVerbs`; without a list that key is left out altogether. A verb
   * allowed here still has to get past the bag: `git_status` lists "clean", yet "clean the working
   * tree" has no word from its third group.
   */
  readonly verbs?: readonly string[]
  /**
   * The first part has to equal a key of the lookup table in builtin-lookups.ts. The second is in
   * milliseconds. Taken as the budget of `git_readonly`, 150 leaves git 130, because
   * `readGitState` keeps 20 back for the rest of the work.
   */
  readonly lookup: readonly [providerId: string, timeoutMs: number]
  /** The most words, a phrase of each group, and the words that may stand beside them. */
  readonly bag: readonly [maxWords: number, groups: readonly string[][], extra: string]
  /**
   * The only variant of the rule, hence the rotation `first`. It may name a variable that the
   * provider sometimes leaves out: the counts of `git_status` are missing when git doesn't tell
   * its status in time, while the reply of `git_branch` needs none of them.
   */
  readonly reply: string
  /**
   * Left out, it counts as false, and `postReplyHint` becomes `none` instead of
   * `prewarm_snapshot_a`.
   */
  readonly prewarms?: boolean
  /**
   * Goes into `examples`, not into the matcher, so a sentence added here doesn't widen what the
   * bag admits. "What's my cwd?" fits only once "what's" is read as "what is", because the bag
   * knows "is my" and not the short form.
   */
  readonly positive: readonly string[]
  /**
   * Near misses that share words with the bag. "Git commit" has a phrase from the first two groups
   * of `git_last_commit`, but none from the third, which wants "last commit", "git head" or the
   * like.
   */
  readonly negative: readonly string[]
}

/**
 * Each group of a bag needs a phrase in the prompt, and one word may serve several groups. In
 * "what branch am i on?", "branch" serves the first, "what" the second and "what branch" the
 * third, while "i" and "on" are allowed extras. "Pwd" stands in all three groups of its rule and
 * so is enough alone. The extras are split at white space, so a line break among them does no
 * harm, but a space at either end would add an empty word.
 */
const lookups: readonly LookupRule[] = [
  {
    name: 'model_and_host',
    description: 'Instant lookup of active Agent Tavik model, GPU, inference host, and execution host',
    priority: 82,
    maxChars: 96,
    maxWords: 12,
    verbs: ['check', 'show'],
    prewarms: true,
    lookup: ['split_routing_status', 80],
    bag: [
      10,
      [
        ['model', 'gpu', 'inference', 'locally', 'local', 'host'],
        ['what', 'which', 'where', 'are', 'is', 'show', 'check'],
        ['you', 'are we', 'we on', 'am i', 'where is inference', 'this chat'],
      ],
      `you we i am using running talking to on now right currently active host box hardware or remote locally local the
       this chat is are`,
    ],
    reply:
      'Running **Agent Tavik** (`{{modelId}}`) on **{{inferenceHostLabel}}** ({{backend}} · {{gpuName}} · {{transportLabel}} · $0.00). Tools run on **{{executionHostLabel}}** (`{{cwdBasename}}`).',
    positive: [
      ...['what model are you using?', 'which gpu are you on?', 'where is inference running?'],
      'are you running locally?',
    ],
    negative: ['change my model to claude', 'switch inference to workbox', 'benchmark this GPU model on TB 4.1'],
  },
  {
    name: 'git_branch',
    description: 'Instant read-only git branch & working tree summary',
    priority: 80,
    maxChars: 96,
    maxWords: 12,
    // "Check out main" is no question.
    verbs: ['show'],
    prewarms: true,
    lookup: ['git_readonly', 150],
    bag: [
      10,
      [
        ['branch', 'main'],
        ['what', 'which', 'are', 'am', 'is', 'show', 'current', 'git', 'checked'],
        ['what branch', 'which branch', 'git branch', 'current branch', 'branch is', 'is the branch', 'we on', 'i on'],
      ],
      'i we my our is on in out checked the this repo now branch main git',
    ],
    reply: "You're on `{{branch}}` in `{{repoName}}` (`{{headShort}}`, {{dirtySummary}}).",
    positive: ['what branch am i on?', 'which git branch?', 'are we on main?', 'current branch'],
    negative: ['create a new git branch called feat/x', 'switch to branch main', 'rebase this branch onto origin/main'],
  },
  {
    name: 'git_status',
    description: 'Instant read-only git working-tree status lookup',
    priority: 79,
    maxChars: 96,
    maxWords: 12,
    verbs: ['check', 'show', 'clean'],
    prewarms: true,
    lookup: ['git_readonly', 150],
    bag: [
      10,
      [
        ['status', 'uncommitted', 'changes', 'dirty', 'changed', 'modified', 'clean'],
        ['git', 'any', 'tree', 'files', 'uncommitted', 'working', 'dirty', 'modified', 'repo', 'changes'],
        // Without one of these, "clean the working tree" and "check my changes" would pass for questions.
        ['what', 'any', 'is', 'are', 'status', 'have', 'got'],
      ],
      'what are is there the my our clean show check here in this repo have we i got',
    ],
    reply:
      'Branch `{{branch}}` — {{stagedCount}} staged, {{modifiedCount}} modified, {{untrackedCount}} untracked:\n{{compactFileList}}',
    positive: ['git status', 'any uncommitted changes?', 'is the working tree clean?', 'what files changed?'],
    negative: ['commit my uncommitted changes', 'revert the modified files', 'show me the git diff of auth.ts'],
  },
  {
    name: 'git_last_commit',
    description: 'Instant read-only lookup of HEAD commit on current branch',
    priority: 78,
    maxChars: 96,
    maxWords: 10,
    verbs: ['check', 'show', 'commit'],
    lookup: ['git_readonly', 100],
    bag: [
      10,
      [
        ['commit', 'head'],
        ['last', 'latest', 'recent', 'git', 'head'],
        // "Git commit" and "commit the latest" ask for one.
        ['last commit', 'latest commit', 'recent commit', 'git head', 'head commit'],
      ],
      'what show is was the our my most here',
    ],
    reply: 'Latest commit on `{{branch}}`: `{{headShort}}` — {{headSubject}} ({{headRelativeTime}}).',
    positive: ['what was the last commit?', 'latest commit?', 'git head'],
    negative: ['git commit', 'commit these changes', 'amend the last commit', 'revert the latest commit'],
  },
  {
    name: 'cwd_and_repo',
    description: 'Instant read-only lookup of active workspace folder, repo, and top-level entries',
    priority: 76,
    maxChars: 96,
    maxWords: 10,
    verbs: ['check', 'show'],
    prewarms: true,
    lookup: ['workspace_stat', 100],
    bag: [
      10,
      [
        ['pwd', 'folder', 'directory', 'cwd', 'repo', 'repository', 'workspace'],
        ['pwd', 'what', 'which', 'where', 'show', 'check'],
        // "What is in this repo?" asks for more than its name.
        ['pwd', 'which', 'where', 'am i', 'are we', 'is my', 'is our', 'is the current', 'is the working'],
      ],
      'am are is i we in the this working',
    ],
    reply: 'Working in `{{cwd}}` (`{{repoName}}` · branch `{{branch}}` · {{dirtySummary}}).',
    positive: ['what folder am i in?', "what's my cwd?", 'which repo are we in?', 'what is the current workspace'],
    negative: ["what's in this repo?", 'create a folder named tmp', 'search this repo for fastpath'],
  },
  {
    name: 'delegates',
    description: 'Instant read-only lookup of Antigravity and Claude Code external delegate readiness',
    priority: 74,
    maxChars: 100,
    maxWords: 12,
    verbs: ['check', 'show', 'delegate'],
    lookup: ['delegates_status', 50],
    bag: [
      10,
      [
        ['antigravity', 'agy', 'claude', 'delegates', 'delegate'],
        ['connected', 'ready', 'status', 'installed', 'available', 'enabled', 'configured'],
        ['are', 'is', 'which', 'what', 'status'],
      ],
      'are is which what or and external my check show',
    ],
    reply:
      'External delegates: **Antigravity** ({{agyStatus}}), **Claude Code** ({{claudeStatus}}). Use `/agy` or `/claude` to dispatch.',
    positive: ['are antigravity or claude connected?', 'which delegates are ready?', 'is agy ready?'],
    negative: ['delegate this refactor to antigravity', 'ask claude to fix auth.ts'],
  },
  {
    name: 'session_goal',
    description: 'Instant read-only lookup of active TavikSymbolicStateLedger goal and subgoal progress',
    priority: 72,
    maxChars: 96,
    maxWords: 10,
    lookup: ['ledger_readonly', 40],
    bag: [
      10,
      [
        ['goal', 'working', 'recap'],
        ['what', 'our', 'the', 'we', 'active', 'current', 'where'],
        ['our goal', 'current goal', 'active goal', 'session goal', 'we working on', 'recap where'],
      ],
      'is are were on just currently task where session recap',
    ],
    reply: 'Current goal: {{goalSummary}} · Subgoals verified: {{lockedCount}}/{{totalCount}}.',
    positive: ['what were we working on?', "what's our current goal?", 'recap where we are'],
    negative: ['continue working on the auth refactor', 'plan our next goal for the beta'],
  },
  {
    name: 'credits_usd',
    description: 'Instant read-only USD credits balance lookup (strictly USD, zero crypto/sats)',
    priority: 70,
    maxChars: 80,
    maxWords: 10,
    verbs: ['how', 'check', 'show'],
    lookup: ['credits_usd', 40],
    bag: [
      9,
      [
        ['credit', 'credits', 'balance'],
        ['i', 'we', 'my', 'credits'],
      ],
      'how much many do i we have what is my check show left',
    ],
    reply: '{{creditsReplyLine}}',
    positive: ['how much credit do i have?', "what's my balance?", 'credits?'],
    negative: ['add credits to my account', 'explain credit billing in runtime/pay'],
  },
  {
    name: 'time_date',
    description: 'Instant local OS clock time/date lookup',
    priority: 68,
    maxChars: 64,
    maxWords: 8,
    lookup: ['runtime_state', 25],
    bag: [
      8,
      [
        ['time', 'date', 'day'],
        ['what', 'current', 'today', 'now'],
        ['what time', 'what date', 'what day', 'is the time', 'is the date', 'is the current', 'what is today'],
      ],
      'is it the right today now',
    ],
    reply: "It's **{{localTimeFormatted}}** on **{{localDateFormatted}}** ({{localTimeZone}}).",
    positive: ['what time is it?', "what's today's date?", 'what is the current time'],
    negative: ['fix the timezone bug in date.ts', 'profile execution time of build.sh'],
  },
]

/** Short questions about the program and the project, answered by looking. */
export const lookupRules: readonly FastPathRule[] = lookups.map(
  ({ bag, lookup, maxChars, maxWords, name, negative, positive, prewarms, reply, verbs, ...rule }) => ({
    ...rule,
    id: `builtin.lookup.${name}`,
    version: 1,
    tier: 'lookup_template',
    mode: 'active',
    source: 'builtin',
    pinned: true,
    preconditions: {
      maxChars,
      maxWords,
      turnScope: 'any_turn',
      allowWhenActiveSubgoals: true,
      allowWhenTainted: true,
      ...(verbs && { whitelistedActionVerbs: verbs }),
    },
    matcher: { kind: 'intent_bag', maxWords: bag[0], allOfGroups: bag[1], allowedExtraWords: bag[2].split(/\s+/) },
    lookup: { providerId: lookup[0], timeoutMs: lookup[1], fallbackBehavior: 'fallthrough_llm' },
    render: { variants: [reply], rotation: 'first' },
    postReplyHint: prewarms ? 'prewarm_snapshot_a' : 'none',
    examples: { positive, negative },
  }),
)
