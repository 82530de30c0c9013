/** A command that a prompt can begin with: all that the composer knows of it. */
export interface SlashCommand extends Described {
  /**
   * Narrows the plain string to the names found in the two tables, so a misspelt command fails to
   * type-check.
   */
  readonly command: SlashCommandName
}

/**
 * The shape against which both tables are checked. `command` stays a plain string here, because
 * the union of names is derived from those tables and would otherwise depend on itself.
 */
interface Described {
  /**
   * Written without the slash, which the search adds for its label. It must be unique across both
   * tables, since the search builds an item's id from it.
   */
  readonly command: string
  /**
   * Shown beside the command and searched as well, so its wording decides which other words find
   * the command.
   */
  readonly description: string
  /**
   * Starts with the slash, unlike `command`. Angle brackets hold what must be given, square
   * brackets what may be left out.
   */
  readonly usage: string
  /**
   * The page carries it out, and no agent hears of it. `picked`: it says enough without more words, so it runs when it is
   * picked from the list.
   */
  readonly onPage?: 'picked' | 'with words'
  /** It needs the whole prompt. */
  readonly onlyAtStart?: true
  /** Its screen or service belongs to the web application, so the desktop doesn't offer it. */
  readonly onWeb?: true
}

/**
 * `as const` keeps each name as a literal type and `satisfies` checks the entries without widening
 * them; an ordinary type annotation would turn the names into plain strings and empty the derived
 * types of meaning. The order here doesn't settle the order of suggestions, as the search sorts by
 * score and then by label: with an empty query, 'ask' would precede 'plan' if both were offered.
 */
const commands = [
  {
    command: 'plan',
    description: 'Ask for a step-by-step plan before anything changes',
    usage: '/plan [task]',
  },
  {
    command: 'compact',
    description: 'Summarize and compact conversation context',
    usage: '/compact [focus]',
    onPage: 'picked',
  },
  {
    command: 'docs',
    description: 'Open or draft a living team doc alongside this conversation',
    usage: '/docs [prompt]',
    onWeb: true,
  },
  {
    command: 'side',
    description: 'Ask a side question; the answer comes above the message field',
    usage: '/side [question]',
    onPage: 'with words',
    onlyAtStart: true,
  },
  {
    command: 'btw',
    description: 'Ask a side question, as with /side',
    usage: '/btw [question]',
    onPage: 'with words',
    onlyAtStart: true,
  },
  {
    command: 'clear',
    description: 'Clear draft or start a fresh conversation',
    usage: '/clear [prompt]',
    onPage: 'picked',
    onlyAtStart: true,
  },
  {
    command: 'model',
    description: 'Switch the active model or pick a model for the next turn',
    usage: '/model [name]',
    onPage: 'picked',
  },
  {
    command: 'settings',
    description: 'Open the settings: approvals, notifications, models, tools, voice',
    usage: '/settings',
    onPage: 'picked',
  },
  {
    command: 'rsi',
    description: 'Recursively self-improve a repo, agent, operator, or workflow',
    usage: '/rsi [goal | status | pause | resume | run-shift | cap [$<amount> | <loopId> $<amount>]]',
  },
  {
    command: 'infer',
    description: 'Route Agent Tavik inference to a connected Tailscale GPU host or back to this computer',
    usage: '/infer [list | status | local | auto | <host> | qualify [host]]',
  },
  {
    command: 'exec',
    description: 'Choose which computer and directory Agent Tavik executes tools in',
    usage: '/exec [list | status | local | <host> [path]]',
  },
  {
    command: 'tbench',
    description: 'Load a Terminal-Bench container task for Agent Tavik practice with live status & verifier',
    usage: '/tbench [task | random | list | verify | status | reset | stop]',
    onlyAtStart: true,
  },
  {
    command: 'ask',
    description: 'Create a structured decision card from session context to unblock this thread',
    usage: '/ask [@teammate] [question]',
    onWeb: true,
  },
  {
    command: 'email',
    description: 'Send an [ASK] decision digest email with 1-click choices linked to this session',
    usage: '/email <recipient@domain> [question]',
    onWeb: true,
  },
  {
    command: 'slack',
    description: 'Post an [ASK] decision card to Slack and route replies back to this session',
    usage: '/slack <#channel|@handle> [question]',
    onWeb: true,
  },
  {
    command: 'remember',
    description: 'Save a standing instruction across sessions, projects, or team memory',
    usage: '/remember [--scope user|project|team] <instruction>',
  },
  {
    command: 'consult',
    description: "Consult a teammate's authorized agent context under DisclosurePolicy",
    usage: '/consult <@teammate> <question>',
    onWeb: true,
  },
  {
    command: 'surface',
    description: 'Publish an interactive MCP App decision surface into the Project Library',
    usage: '/surface <title> :: <prompt or options>',
    onWeb: true,
  },
] as const satisfies readonly Described[]

/**
 * Kept apart from the other commands because whether they are offered depends on the external
 * agents at hand. None has `onPage`, so the page itself carries out none of them.
 */
const delegations = [
  {
    command: 'claude',
    description: 'Delegate a coding task directly to local Claude Code (Agent SDK)',
    usage: '/claude [--worktree] [--model <id>] [--plan] <task>',
  },
  {
    command: 'agy',
    description: 'Delegate a coding task directly to Google Antigravity (ACP)',
    usage: '/agy [--worktree] [--model <id>] [--effort <level>] [--plan|--auto] <task>',
  },
  {
    command: 'delegate',
    description: 'Delegate a task to an enabled external agent (/delegate claude|agy <task>)',
    usage: '/delegate <claude|agy> [--worktree] [--model <id>] <task>',
  },
] as const satisfies readonly Described[]

/**
 * Indexing by `number` joins the names of all entries: 'claude', 'agy' or 'delegate'. A new entry
 * above widens the type by itself.
 */
export type DelegateCommandName = (typeof delegations)[number]['command']
export type SlashCommandName = (typeof commands)[number]['command'] | DelegateCommandName
/**
 * `Required` makes `onPage` a condition for the match, so `Extract` keeps the entries that carry
 * it: compact, side, btw, clear, model and settings. Giving another command `onPage` adds it here,
 * and code that must handle each page command may then need a new case.
 */
export type PageCommand = Extract<(typeof commands)[number], Pick<Required<Described>, 'onPage'>>['command']

/**
 * The wider type lets readers ask an entry for `onWeb` or `onlyAtStart` even where it isn't
 * written; the literal types would refuse that. Commands of the web application are still in this
 * table, so whoever lists it has to filter them out, as the search does.
 */
export const slashCommandTable: readonly SlashCommand[] = commands

/** They hand a task straight to another agent. */
export const delegateSlashCommands: readonly SlashCommand[] = delegations
