import type { TBenchSubcommand, TBenchSuiteChoice } from '#shared/commands/tbench-command.ts'
import type { PullRequestRef, ThreadRef, WorkspaceFileEntry } from '#shared/contracts/composer-payload.ts'
import type { TBenchTaskSummary } from '#shared/contracts/tbench.ts'
import type { DelegateCommandName, SlashCommandName } from './slash-commands.ts'

/** The last word of a prompt when it asks for suggestions: `/pl`, `#12`, `@notes`, or what stands behind `/tbench`. */
export interface ComposerTrigger {
  readonly kind: 'slash-command' | 'pull-request' | 'mention' | 'tbench-arg'
  /** Without the sign before it. */
  readonly query: string
  /** What a pick takes the place of: `[from, to)` in the prompt. */
  readonly from: number
  readonly to: number
  /** Only white space stands before it. */
  readonly atPromptStart: boolean
  /** For `/tbench`: the suite that the flags name, and whether only a task can follow. */
  readonly tbench?: { readonly suite: TBenchSuiteChoice; readonly taskOnly: boolean }
}

/** What can be suggested besides commands. */
export interface SuggestionSources {
  readonly models?: readonly MentionModel[]
  readonly mentionFiles?: readonly WorkspaceFileEntry[]
  readonly mentionPrs?: readonly PullRequestRef[]
  readonly mentionThreads?: readonly ThreadRef[]
  readonly externalDelegates?: readonly ExternalDelegateEntry[]
  /** The built-in ones when empty. */
  readonly tbenchTasks?: readonly TBenchTaskSummary[]
}

export interface MentionModel {
  readonly id: string
  readonly label: string
  readonly provider: string
  /** It can't answer at the moment. */
  readonly disabled?: boolean
  /** How many tokens it holds, if somebody has told. */
  readonly contextTokens?: number
}

/** Another agent that takes tasks. */
export interface ExternalDelegateEntry {
  readonly id: string
  readonly label: string
  readonly detail: string
  /** Its name in a prompt. */
  readonly mention: string
  /** Begins a prompt that is a task for it. */
  readonly slashCommand: Exclude<DelegateCommandName, 'delegate'>
}

export type SuggestionItem = {
  readonly id: string
  readonly label: string
  readonly detail: string
  /** Lower is better; from `LOOSE_MATCH` on, the letters are merely in order. */
  readonly score: number
} & (
  | { readonly kind: 'slash'; readonly command: SlashCommandName }
  | { readonly kind: 'pr'; readonly pr: PullRequestRef }
  | { readonly kind: 'file'; readonly path: string }
  | { readonly kind: 'thread' | 'session'; readonly refId: string }
  | { readonly kind: 'model'; readonly modelId: string }
  | { readonly kind: 'delegate'; readonly mention: string }
  | { readonly kind: 'tbench-task'; readonly slug: string }
  | { readonly kind: 'tbench-subcommand'; readonly subcommand: TBenchSubcommand }
)
