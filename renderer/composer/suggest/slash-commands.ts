/** The commands that a prompt can begin with, as the composer offers them. */
export interface SlashCommand {
  readonly command: SlashCommandName
  readonly description: string
  readonly usage: string
}

export type SlashCommandName =
  | 'plan'
  | 'compact'
  | 'docs'
  | 'side'
  | 'btw'
  | 'clear'
  | 'model'
  | 'settings'
  | 'rsi'
  | 'infer'
  | 'exec'
  | 'tbench'
  | 'ask'
  | 'email'
  | 'slack'
  | 'remember'
  | 'consult'
  | 'surface'
  | DelegateCommandName

export type DelegateCommandName = 'claude' | 'agy' | 'delegate'

export const slashCommandTable: readonly SlashCommand[] = [
  {
    command: 'plan',
    description: 'Ask for a step-by-step plan before anything changes',
    usage: '/plan [task]',
  },
  { command: 'compact', description: 'Summarize and compact conversation context', usage: '/compact [focus]' },
  {
    command: 'docs',
    description: 'Open or draft a living team doc alongside this conversation',
    usage: '/docs [prompt]',
  },
  {
    command: 'side',
    description: 'Ask a side question in the right panel without interrupting this thread',
    usage: '/side [question]',
  },
  {
    command: 'btw',
    description: 'Quick side chat beside the current thread (alias for /side)',
    usage: '/btw [question]',
  },
  { command: 'clear', description: 'Clear draft or start a fresh conversation', usage: '/clear' },
  {
    command: 'model',
    description: 'Switch the active model or pick a model for the next turn',
    usage: '/model [name]',
  },
  {
    command: 'settings',
    description: 'Inspect or update settings in chat (approvals, activity, notifications, voice, model, host)',
    usage: '/settings [approvals|activity|notifications|voice|model|host] [value]',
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
  },
  {
    command: 'ask',
    description: 'Create a structured decision card from session context to unblock this thread',
    usage: '/ask [@teammate] [question]',
  },
  {
    command: 'email',
    description: 'Send an [ASK] decision digest email with 1-click choices linked to this session',
    usage: '/email <recipient@domain> [question]',
  },
  {
    command: 'slack',
    description: 'Post an [ASK] decision card to Slack and route replies back to this session',
    usage: '/slack <#channel|@handle> [question]',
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
  },
  {
    command: 'surface',
    description: 'Publish an interactive MCP App decision surface into the Project Library',
    usage: '/surface <title> :: <prompt or options>',
  },
]

/** They hand a task straight to another agent. */
export const delegateSlashCommands: readonly SlashCommand[] = [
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
]
