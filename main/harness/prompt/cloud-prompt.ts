/*
 * Assembles the system text for a cloud model from Markdown blocks with blank lines between them.
 * The header and the standing rules come first, then the sections that the caller hands over.
 * Blocks and rules that don't apply are false, undefined or empty and are filtered out, so
 * conditions can stand right inside the lists. The set of tools decides which optional tools are
 * mentioned and under what name. Nothing is kept between calls.
 */
import { platformName } from './local-prompt.ts'
import { isAgentTavikIdentity } from './model-label.ts'

/** What a model with a large window is told, below the engine's own system text. */
export interface CloudPromptOptions {
  readonly cwd: string
  /**
   * When left out, it is the platform on which this code itself runs.
   */
  readonly platform?: NodeJS.Platform
  /** The model's label. */
  readonly modelIdentity: string
  /** Names of all tools that it can reach, also through the gateway. None that it can't is spoken of. */
  readonly tools: ReadonlySet<string>
  /** The agent runs in a container of the cloud that is thrown away afterwards. */
  readonly cloudSandbox?: boolean
  /**
   * This folder and the two stores below each add a line to the header, and none when they are
   * missing or empty.
   */
  readonly terminalsDir?: string
  readonly sessionStoreDir?: string
  readonly personalStoreDir?: string
  /**
   * On unless it is false; leaving it out keeps the section. The same holds for
   * `toolEfficiencyPrompt`.
   */
  readonly situationalRoutingPrompt?: boolean
  readonly toolEfficiencyPrompt?: boolean
  /**
   * Off unless it is true, unlike the two switches above.
   */
  readonly includeNoRevertsPrompt?: boolean
  /**
   * The sections from here on are printed as they come, so they bring their own headings. The
   * exception is `pinnedContext`, which is bare text and gets its heading here.
   */
  readonly dynamicCatalogSection?: string
  readonly multiRepoSection?: string
  readonly gitSnapshotSection?: string
  /**
   * Apart from being printed, it makes the rule about tracked files point to the map.
   */
  readonly landmarkSection?: string
  readonly pinnedContext?: string
  readonly activeMemorySection?: string
}

export function buildCloudSystemPrompt(options: CloudPromptOptions): string {
  const { situationalRoutingPrompt = true, toolEfficiencyPrompt = true } = options
  // Trimmed before the heading is added. Otherwise pinned text of nothing but blanks would leave a
  // heading with nothing below it.
  const pinned = options.pinnedContext?.trim()
  // The order of this list is the order in the finished text.
  const blocks = [
    header(options),
    section('Working Efficiently & Using Tools', workingRules(options, situationalRoutingPrompt)),
    toolEfficiencyPrompt && section('Tool-Call Budget & Execution Efficiency', budgetRules),
    situationalRoutingPrompt && section('Situational Tool Routing', routingRules(options)),
    options.includeNoRevertsPrompt && noReverts,
    options.dynamicCatalogSection,
    options.multiRepoSection,
    options.gitSnapshotSection,
    options.landmarkSection,
    pinned && `# Pinned Workspace Context\n${pinned}`,
    options.activeMemorySection,
  ]
  // The first test drops false, undefined and "", the second drops sections that hold only white
  // space. What stays is not trimmed, so line breaks at the ends of a section remain.
  return blocks.filter((block) => block && block.trim() !== '').join('\n\n')
}

function header(options: CloudPromptOptions): string {
  const { cwd, modelIdentity, personalStoreDir, platform = process.platform, sessionStoreDir, terminalsDir } = options
  // Optional lines are spread from an array that may be empty. An empty string in their place
  // would leave a blank line in the header.
  return [
    isAgentTavikIdentity(modelIdentity)
      ? 'You are Agent Tavik, an autonomous local-first software engineering coding agent.'
      : `You are Vantrel, an autonomous software engineering coding agent powered by ${modelIdentity}.`,
    `Working directory: ${cwd}`,
    `Platform: ${platformName(platform)}`,
    ...(terminalsDir ? [`Active terminal mirrors (read-only YAML status + scrollback): ${terminalsDir}`] : []),
    ...(sessionStoreDir ? [`Persistent session file store: ${sessionStoreDir}`] : []),
    ...(personalStoreDir ? [`Persistent personal file store: ${personalStoreDir}`] : []),
  ].join('\n')
}

/**
 * False and undefined come from conditions written as `has && 'text'`; `section` removes them.
 */
type Rules = readonly (string | false | undefined)[]

/**
 * The heading is printed even if no rule is left, so each list needs at least one rule without a
 * condition. Only the start of a rule gets a dash, so a rule should stay on one line.
 */
const section = (title: string, rules: Rules) =>
  [`# ${title}`, ...rules.filter(Boolean).map((rule) => `- ${rule}`)].join('\n')

/**
 * `isRouted` tells that the routing section will be printed. That one already says what the shell
 * is for, so the rule that prefers dedicated tools is left out here. With routing off it comes
 * back, and the model still gets this advice once.
 */
function workingRules(options: CloudPromptOptions, isRouted: boolean): Rules {
  const { cloudSandbox, landmarkSection, tools } = options
  // One tool can vouch for its whole group: `memory_remember` brings in the rule that names all
  // four memory tools, so they have to be offered together. The rule on tracked files mentions the
  // map only if its section has text, because a blank one is not printed. Exactly one of the two
  // git rules is taken.
  return [
    'Go straight to the point and try the simplest direct implementation: no speculative abstractions, unrelated refactors or extra configurability.',
    'Emit all independent read, grep, glob or edit calls together in one response.',
    !isRouted &&
      'Prefer dedicated tools over the shell: `read`, `edit`, `write`, `glob` and `grep` instead of their shell equivalents. Use `shell` for builds, tests, git and scripts.',
    'Keep exploration to the target files and their direct callers and tests, typically 2-4 turns.',
    'Derive root causes and general invariants across all coupled files and transitions. Never patch a single symptom.',
    'Think concisely, apply edits early, and run targeted checks right after editing.',
    'Always read a file before you edit it, and keep each hunk minimal.',
    'Never re-read unchanged ranges or repeat identical queries. Chain dependent checks with `&&` in one shell call.',
    `Inspect tracked files first${landmarkSection?.trim() ? ' (`# Workspace Structural Map`)' : ''}, and never dig deleted files out of git history unless asked.`,
    'Verify thoroughly before you stop: run the tests against what is on disk, audit every requirement and downstream consumer, clean up temporary files, and report only verified results.',
    cloudSandbox ? sandboxGit : hostGit,
    'Answer greetings and general questions without tools, unless the workspace must be inspected.',
    tools.has('read_pdf') &&
      '`read` handles PDFs natively. `read_pdf` (modes info, text, search and visual, with a page range) serves page ranges, full-text search and high-resolution renders. Never write a PDF decoder by hand.',
    'Run a short python3 script through `shell` to cross-check non-trivial math or data transformations.',
    tools.has('memory_remember') &&
      'Keep durable facts with `memory_remember` (short key; scope `user`, `project` or `session`), `memory_revise` (reason `correction`, `update` or `resolve`), `memory_forget` and `memory_search`. Never store API keys, tokens or private keys.',
    tools.has('ack_notification') &&
      'When a `<background-result>` notification wakes you that completed cleanly and needs no report or follow-up, call `ack_notification` alone. Never do so in turns that the user began, or for failures that nobody has handled.',
    'Never display other or retired product branding; refer to the workspace as Vantrel.',
    'Report outcomes faithfully, in concise, well-structured Markdown.',
  ]
}

/**
 * Permission is tied to the current message, so an order given earlier in the conversation does
 * not carry over to later commits.
 */
const hostGit =
  "**Git safety**: never run `git commit` or `git push` unless the user's current message explicitly asks for it."

/**
 * Joined into one string, so that it becomes a single bullet like `hostGit`, whose place it takes.
 * Here a request to commit to a connected repository includes the push, since a commit that stays
 * in the container is lost with it.
 */
const sandboxGit = [
  '**Cloud Sandbox Git Persistence**: you run in an ephemeral cloud sandbox container, whose local commits do not reach GitHub until they are pushed.',
  'Never commit or push unless the current message asks you to commit, to save changes to the repository or to push.',
  'When asked to commit to a connected GitHub repository, commit and push (`git push origin <branch>`). If a push to the default branch is rejected, create and push a descriptive feature branch, and report the branch name and commit SHA.',
  'If the push fails or the user asks for a local-only commit, warn that the commit exists only in the ephemeral sandbox and not on GitHub, and quote the exact push error.',
].join(' ')

/**
 * These rules depend on no option, so they are a constant and not a function like the other two
 * lists.
 */
const budgetRules: Rules = [
  'Size your tool-call budget up front: a handful of calls for a direct question or single-file fix, a couple of dozen for a typical multi-file change. Stop exploring once you know enough.',
  'Batch independent `read`, `grep`, `glob` or `shell` calls in one step. Sequence only dependent calls, and never pass placeholder arguments.',
  'Read a whole small file or one contiguous range rather than many slices, and do not re-read to confirm an edit.',
  'Group related edits, and run build, lint and test once after the batch.',
]

function routingRules({ tools }: CloudPromptOptions): Rules {
  // If the gateway is there, `subagent` is written as `vantrel.subagent`; without it the bare name
  // is used.
  const hasGateway = tools.has('call_dynamic_tool')
  // The parts that remain are joined with blanks into one bullet, so each must be a sentence that
  // can stand without its neighbours. The advice on symbols needs both the gateway and
  // `lsp_definition`, because it tells the model to go through `call_dynamic_tool`.
  const discovery = [
    'Discovery: parallel `glob`, `grep` and `read` for 1-4 known targets.',
    hasGateway &&
      tools.has('lsp_definition') &&
      'To disambiguate overloaded symbols or to check diagnostics without a full type-check, `lsp.definition`, `lsp.references` and `lsp.diagnostics` through `call_dynamic_tool`, with a 1-based `line` and a `symbol`.',
    tools.has('workspace_map') &&
      '`vantrel.workspace_map` once, on a cold, unfamiliar monorepo without an `AGENTS.md`.',
    tools.has('subagent') && `${named('subagent', hasGateway)} with \`explore\` only across 5 or more subsystems.`,
    tools.has('search_conversations') &&
      `${named('search_conversations', hasGateway)}, then \`read\` with \`offset\` and \`limit\`, for earlier chats.`,
  ]
  // `patch` wins if both ways of editing are offered. The cloud profiles hand out either `patch`
  // or `edit` and `write`, so the advice fits the tools.
  const edit = tools.has('patch') ? '`patch` after `read`' : '`edit` after `read`, or `write` for new files'
  return [
    discovery.filter(Boolean).join(' '),
    `Edits: ${edit}. \`shell\` only for builds, tests, git, math, or mechanical changes over 15 or more files, verified with \`git diff --stat\` and a type-check. Never \`sed -i\`, \`awk\` or here-documents for routine edits.`,
    `Async work and checklists: never poll background jobs with \`sleep\`.${tools.has('todowrite') ? ' Call `todowrite` only for projects of 4 or more deliverables or `/goal` runs.' : ''}`,
  ]
}

/** Behind the gateway our tools have a namespace. */
const named = (tool: string, hasGateway: boolean) => (hasGateway ? `\`vantrel.${tool}\`` : `\`${tool}\``)

/**
 * This block carries its own tags instead of a heading and goes into the text whole, without
 * passing through `section`.
 */
const noReverts = `<no_reverts>
Never revert or undo existing uncommitted changes of the user, or hunks that the user has undone, unless you are asked to. Treat topic shifts as additive tasks.
</no_reverts>`
