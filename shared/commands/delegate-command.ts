/** Commands that hand a task straight to another coding agent, `/claude fix the test`, and mentions that hint at one. */

export type DelegateId = 'claude' | 'antigravity'
export type DelegateEffort = (typeof efforts)[number]

export interface DelegateFlags {
  /** A name, or whether the agent works in a worktree of its own. */
  worktree?: boolean | string
  model?: string
  effort?: DelegateEffort
  permissionMode?: 'plan' | 'auto' | 'acceptEdits'
}

export type DirectDelegateRequest =
  | ({ kind: 'direct'; delegateId: DelegateId; task: string; description: string } & DelegateFlags)
  | { kind: 'direct_missing_task'; delegateId: DelegateId }

/** `inline_mention`: the agent may delegate what the prompt asks of the one mentioned. */
export type DelegateCommand = DirectDelegateRequest | { kind: 'inline_mention'; delegateId: DelegateId; prompt: string }

/** Null for an ordinary prompt. */
export function parseDelegateSlashCommand(text: string): DelegateCommand | null {
  const prompt = text.trim()
  for (const [delegateId, names] of delegateNames) {
    const command = new RegExp(`^(?:/(?:delegate\\s+)?|@)(?:${names})(?:\\s+|$)`, 'i').exec(prompt)
    if (command) return buildDirectDelegateRequest(delegateId, prompt.slice(command[0].length))
  }
  for (const [delegateId, names] of delegateNames.toReversed()) {
    const mention = new RegExp(`(?:^|[\\s(])@(?:${names})(?=$|[\\s.,:;!?)\\]])`, 'i')
    if (mention.test(prompt)) return { kind: 'inline_mention', delegateId, prompt }
  }
  return null
}

const delegateNames: readonly (readonly [DelegateId, names: string])[] = [
  ['claude', 'claude'],
  ['antigravity', 'agy|antigravity'],
]

/** `text` is what follows the command. */
export function buildDirectDelegateRequest(delegateId: DelegateId, text: string): DirectDelegateRequest {
  const { task, ...flags } = parseDelegateFlags(text)
  if (!task) return { kind: 'direct_missing_task', delegateId }
  return { kind: 'direct', delegateId, task, description: delegateTaskTitle(task, delegateId), ...flags }
}

/** Reads the flags before the task. Whatever looks like a flag and is none begins the task. */
export function parseDelegateFlags(text: string): DelegateFlags & { task: string } {
  const flags: DelegateFlags = {}
  let task = text.trim()
  for (;;) {
    const flag = readFlag(task)
    if (!flag) return { ...flags, task }
    Object.assign(flags, flag.says)
    task = task.slice(flag.length).trim()
  }
}

function readFlag(text: string): { says: DelegateFlags; length: number } | null {
  for (const [pattern, say] of flagTable) {
    const found = new RegExp(`^--${pattern.source}(?=\\s|$)`).exec(text)
    if (found) return { says: say(found[1] ?? ''), length: found[0].length }
  }
  return null
}

const flagTable: readonly (readonly [RegExp, (value: string) => DelegateFlags])[] = [
  [/worktree=(\S+)/, (worktree) => ({ worktree })],
  [/worktree/, () => ({ worktree: true })],
  [/no-worktree/, () => ({ worktree: false })],
  [/model(?:=|\s+)(\S+)/, (model) => ({ model })],
  [/effort(?:=|\s+)(\S+)/, (level) => effortFlag(level.toLowerCase())],
  [/plan/, () => ({ permissionMode: 'plan' })],
  [/auto/, () => ({ permissionMode: 'auto' })],
  [/accept-edits/, () => ({ permissionMode: 'acceptEdits' })],
]

const effortFlag = (effort: string) => (isDelegateEffort(effort) ? { effort } : {})

const efforts = ['low', 'medium', 'high', 'xhigh', 'max'] as const

export const isDelegateEffort = (word: string): word is DelegateEffort => (efforts as readonly string[]).includes(word)

const LONGEST_TITLE = 64

/** The first line of a task, shortened. */
export function delegateTaskTitle(task: string, delegateId: DelegateId): string {
  const [line = ''] = task.trim().split('\n')
  const title = line.trim()
  if (!title) return delegateId === 'claude' ? 'Claude Code delegate' : 'Antigravity delegate'
  return title.length <= LONGEST_TITLE ? title : `${title.slice(0, LONGEST_TITLE - 3).trimEnd()}…`
}
